// The decode kernels of a codec, and the three buffers from which the render engine takes them with
// their descriptors and constants. A frame uses one of the buffers, the next frame the next.
#pragma once

#include <array>

#include "media/decode/decoder_setup.h"

namespace Media {

struct SDecodeKernel {
    static constexpr uint32_t kNone = ~0u;

    uint32_t index = kNone; // in the generation's table
    bool hasInterleavedChroma = false;
};

SDecodeKernel CodecHal_GetKernelIndex(const SDecoderSetup& setup);

class CStateBuffers {
public:
    // Offsets of what lies in each buffer.
    static constexpr uint32_t kFrontEnd = 0;
    static constexpr uint32_t kPassFrontEnd = 32;
    static constexpr uint32_t kCodecState = 64;
    static constexpr uint32_t kDescriptors = 96;
    static constexpr uint32_t kConstants = 1216;
    static constexpr uint32_t kSamplers = 2240;
    static constexpr uint32_t kKernels = 2688;
    // How many bytes a batch that uses the buffers keeps free at its end, for binding tables and
    // surface states.
    static constexpr uint32_t kTailSize = 4096;

    // Makes the buffers, with the codec's kernels. False where the codec has no kernel, its table
    // is missing or refused, or memory ran out.
    bool Create(const SDecoderSetup& setup);

    const COwnedSurface& operator[](uint32_t frameIndex) const { return buffers_[frameIndex]; }
    bool HasInterleavedChroma() const { return kernel_.hasInterleavedChroma; }
    // A word of the table with which the kernels begin. 0 for a word behind their end.
    uint32_t GetKernelWord(uint64_t index) const;

private:
    SDecodeKernel kernel_;
    CHeapBlock kernels_;
    std::array<COwnedSurface, 3> buffers_;
};

} // namespace Media
