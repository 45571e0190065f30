// A player's side of H.264: cuts a stream into what a decoder is given, and keeps account of the
// pictures that later ones refer to. It knows the standard and the public interface between players
// and decoders, and nothing of the driver.
#pragma once

#include <optional>

#include "platform/dxva_decode.h"
#include "simulator/media/codecs/avc_lists.h"

// One frame or field: its units without start codes, behind the parameter sets that come with it.
using SAvcUnits = std::vector<std::vector<uint8_t>>;

struct SAvcPlayedPicture {
    std::vector<DXVA_Slice_H264_Short> ShortSlices() const;

    uint32_t surface = 0;
    DXVA_PicParams_H264 parameters{};
    DXVA_Qmatrix_H264 matrices{};
    std::vector<DXVA_Slice_H264_Long> slices;
    std::vector<uint8_t> bitstream;
};

class CAvcPlayer {
public:
    explicit CAvcPlayer(uint32_t surfaceCount) : surfaceCount_(surfaceCount) {}

    SAvcPlayedPicture Play(const SAvcUnits& units);
    // The next picture comes from another place of the stream.
    void Jump();

    // What stands in for frames that are missing: surfaces that nobody has written, or the frame
    // before them once more.
    bool repeatsLostFrames = false;

private:
    struct SFrame : sim::SAvcStoredFrame {
        uint32_t surface = 0;
    };

    void BeginPicture(const sim::SAvcSliceHeader& header);
    void FillGap(uint32_t frameNum);
    uint32_t FindFreeSurface();
    void CountOrder(const sim::SAvcSliceHeader& header);
    void MarkReferences(const sim::SAvcSliceHeader& header);
    void Apply(const sim::SAvcSliceHeader::SStep& step, const sim::SAvcSliceHeader& header);
    void SlideWindow();
    void DescribePicture(const sim::SAvcSliceHeader& header, SAvcPlayedPicture& picture) const;
    void AddSlice(const std::vector<uint8_t>& unit, const sim::SAvcSliceHeader& header,
        uint32_t headerBits, SAvcPlayedPicture& picture) const;

    const uint32_t surfaceCount_;
    uint32_t lastSurface_ = 0;
    sim::SAvcSequence sequence_;
    std::vector<sim::SAvcPictureSet> sets_;
    const sim::SAvcPictureSet* set_ = nullptr; // the current picture's

    std::vector<SFrame> references_; // the newest first
    SFrame current_;
    std::optional<bool> awaitsBottom_; // the other field of the current frame, if any
    uint32_t pictureCount_ = 0;
    std::optional<uint32_t> lastFrameNum_; // of a reference
    // Of order counts: what the next one goes on from.
    int32_t lastUpperCount_ = 0;
    int32_t lastLowerCount_ = 0;
    int64_t frameNumOffset_ = 0;
    uint32_t frameNumBefore_ = 0;
};
