// Sorts the slices of an MPEG-2 call into those that can be decoded and those that are passed over.
#pragma once

#include "media/decode/compressed_buffers.h"
#include "media/decode/decoder_setup.h"
#include "media/decode/picture.h"
#include "platform/dxva_decode.h"

namespace Media {

// A slice that lies within the picture and the bitstream.
struct SMpeg2Slice {
    uint32_t GetEnd() const { return address + macroblockCount; }

    uint32_t address;
    uint32_t macroblockCount;
    // The data from the byte in which the slice's first macroblock begins.
    uint32_t start;
    uint32_t size;
    uint32_t firstBit;
    uint32_t quantiserScaleCode;
};

class CMpeg2Slices {
public:
    bool Allocate(const SDecoderSetup& setup) {
        return slices_.Allocate(setup.GetMaxMacroblocks());
    }

    // E_INVALIDARG for more slices than macroblocks. Marks the last good slice in the application's
    // records.
    HRESULT Read(
        const SDecoderSetup& setup, const SPicture& picture, const SCompressedBuffers& buffers);

    std::span<const SMpeg2Slice> GetGoodSlices() const { return {slices_.data(), count_}; }

private:
    CHeapArray<SMpeg2Slice> slices_;
    uint32_t count_ = 0;
};

} // namespace Media
