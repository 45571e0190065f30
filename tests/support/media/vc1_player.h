// A player of VC-1 streams: it parses the headers, keeps the references, and hands each picture to
// a decoder in the buffers of the public interface.
#pragma once

#include <functional>

#include "platform/dxva_decode.h"
#include "support/media/vc1_stream.h"

// What a picture's call brings.
struct SVc1Call {
    DXVA_PictureParameters parameters;
    std::vector<DXVA_SliceInfo> slices;
    std::vector<uint8_t> data;
    sim::vc1::SPicture header;
};

class CVc1Player {
public:
    static constexpr uint32_t kSurfaceCount = 5;

    explicit CVc1Player(const sim::vc1::SSequence& sequence) : sequence_(sequence) {}

    // Gives `decode` the surface and the frame, or its two fields. Answers the surface.
    uint32_t Play(const SVc1Frame& frame,
        const std::function<void(uint32_t surface, const SVc1Call& call)>& decode);

    // What comes behind it doesn't follow what was played before.
    void Jump();
    // Players leave those out that lie between references that they don't have.
    bool CanPlay(const SVc1Frame& frame) const;

private:
    SVc1Call ReadMainFrame(const SVc1Frame& frame);
    DXVA_PictureParameters Describe(const sim::vc1::SPicture& header, uint32_t surface);
    void DescribeTools(DXVA_PictureParameters& parameters, const sim::vc1::SPicture& header);

    const sim::vc1::SSequence sequence_;
    // The last two that others may refer to, the later one last.
    std::array<uint16_t, 2> references_{0xFFFF, 0xFFFF};
    uint32_t pictureCount_ = 0;
    bool isBilinear_ = false; // the last picture that says so
    bool roundsDown_ = false; // the last picture of the main profile
};
