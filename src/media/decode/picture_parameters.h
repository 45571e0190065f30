// The picture parameters that MPEG-2 and VC-1 share.
#pragma once

#include <array>

#include "media/decode/decoder_setup.h"
#include "media/decode/picture.h"
#include "platform/dxva_decode.h"

namespace Media {

// What VC-1 remembers of a decoded picture for those that refer to it.
struct SVc1History {
    // How later pictures have compensated the intensity of its fields: once, and twice.
    static constexpr uint32_t kTopOnce = 1;
    static constexpr uint32_t kTopTwice = 2;
    static constexpr uint32_t kBottomOnce = 4;
    static constexpr uint32_t kBottomTwice = 8;

    // Its decoder clears this when the picture begins.
    uint32_t compensations = 0;
    bool isRangeReduced = false;
    bool isProgressive = false;
    // Whether the picture is a copy of its forward reference, and so has left no vectors.
    bool isSkipped = false;
    // What those compensations did to the intensity, in two sets: each has three values for the top
    // field and three for the bottom field.
    std::array<uint16_t, 12> compensationValues{};
};

struct SMpegPicture : SPicture {
    bool IsAdvancedProfile() const { return parameters.bBidirectionalAveragingMode >> 3 & 1; }
    bool HasIntensityCompensation() const {
        return parameters.bBidirectionalAveragingMode >> 4 & 1;
    }
    bool HasFastChromaMotion() const { return parameters.bMVprecisionAndChromaRelation & 1; }
    bool IsProgressive() const { return parameters.bPicExtrapolation & 1; }
    bool IsInterlacedFrame() const { return !IsProgressive() && !IsField(); }
    bool HasOverlap() const { return parameters.bPicDeblocked >> 6 & 1 && !IsBidirectional(); }
    // By how much the second output is scaled up.
    uint32_t GetUpsampling() const { return parameters.bPicBinPB & 3; }
    DXVA_Status_VC1 MakeStatus() const;
    void Forget(const D3d::D3DRESOURCE& resource);

    DXVA_PictureParameters parameters{};
    // The target stands in for a reference that the picture doesn't have.
    MediaOsSurface forward;
    MediaOsSurface backward;

    // For VC-1 alone: the mode of the motion vectors.
    uint32_t vectorMode = 0;
    // How the range of the samples is mapped: the application's byte in the advanced profile; in
    // the others 1 for range reduction.
    uint32_t rangeMapping = 0;
    bool hasSecondOutput = false;
    MediaOsSurface secondOutput;
    // What is remembered of this picture and of its references. The pointers lead into the parser,
    // and some of them may be the same.
    SVc1History* history = nullptr;
    SVc1History* forwardHistory = nullptr;
    SVc1History* backwardHistory = nullptr;
};

// Remembers which surface each picture index was last decoded into.
class CPictureParser {
public:
    static constexpr uint32_t kIndexCount = 64;

    explicit CPictureParser(const SDecoderSetup& setup) : setup_(setup) {}

    // Reads the parameters of a picture; `picture` holds what the last call has made. False, with
    // nothing changed, for parameters that are refused: an index out of range, a picture that is
    // empty or larger than the decoder or its surfaces, no target.
    bool Parse(const DXVA_PictureParameters& parameters, const MediaOsSurface& target,
        const MediaOsSurface& secondTarget, SMpegPicture& picture);
    void Forget(const D3d::D3DRESOURCE& resource);

private:
    struct SIndices {
        uint32_t decoded;
        uint32_t deblocked;
        uint32_t forward;
        uint32_t backward;
    };

    static SIndices ResolveIndices(const SMpegPicture& picture, uint32_t frameBefore);
    bool Fits(const SMpegPicture& picture) const;
    void ParseVc1(
        SMpegPicture& picture, const SIndices& indices, const MediaOsSurface& secondTarget);

    const SDecoderSetup& setup_;
    std::array<MediaOsSurface, kIndexCount> surfaces_;
    std::array<SVc1History, kIndexCount> histories_;
    // The indices of the last frame or second field that others may refer to, and of the one before
    // it.
    uint32_t lastCompleteIndex_ = 0;
    uint32_t earlierCompleteIndex_ = 0;
};

} // namespace Media
