// Sorts the slices of a VC-1 call into those that can be decoded and those that are passed over.
#pragma once

#include "media/decode/compressed_buffers.h"
#include "media/decode/picture_parameters.h"

namespace Media {

// A slice that lies within the bitstream. Together the slices cover the picture's rows.
struct SVc1Slice {
    // The data from the byte in which the slice's first macroblock begins.
    uint32_t start;
    uint32_t size;
    uint32_t firstBit;
    uint32_t firstRow;
    uint32_t endRow;
};

class CVc1Slices {
public:
    bool Allocate(const SDecoderSetup& setup) {
        return slices_.Allocate(setup.GetMaxHeightInMbs());
    }

    // Reads the slices of a call. False when there are more slices than the decoder has rows.
    bool Read(const SPicture& picture, const SCompressedBuffers& buffers);
    std::span<const SVc1Slice> GetGoodSlices() const { return {slices_.data(), count_}; }

private:
    CHeapArray<SVc1Slice> slices_;
    uint32_t count_ = 0;
};

// How much of its forward reference a skipped picture copies; never more than either surface has.
uint32_t GetSkippedPictureSize(
    const SDecoderSetup& setup, const SMpegPicture& picture, bool hasInterleavedChroma);

} // namespace Media
