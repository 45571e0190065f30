/*
 * Chooses the kernel for a codec, level and adapter, and prepares the buffers that hold it with
 * the fixed state. The choice goes through tables: the product code gives a variant, the variant a
 * row, and the level a column. Create copies the kernel's code once for the processor to read and
 * once into each buffer, behind the presets. Until it has done so, GetKernelWord returns 0.
 */
#include "media/decode/state_buffers.h"

#include <bit>

#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EAdapterFlag;
using SKernelRow = std::array<int8_t, 3>; // by level

// In these tables -1 marks a level that has no kernel for that row.
constexpr SKernelRow kMpeg2Kernels[] = {{11, 18, -1}, {12, 19, -1}, {13, 20, 43}, {14, 21, 44},
    {14, 21, 44}, {16, 23, 46}, {15, 22, 45}, {17, 24, 47}};
constexpr SKernelRow kVc1Kernels[] = {{30, -1, -1}, {30, -1, -1}, {31, 33, -1}, {31, 34, 34},
    {41, 36, 36}, {32, 35, 35}, {42, 38, 38}, {-1, 40, 40}, {-1, 39, 39}, {-1, 37, 37}};
constexpr SKernelRow kAvcKernels[] = {{7, 7, 7}, {8, 8, 8}, {10, 10, 10}, {9, 9, 9}};

// Returns a row number for the kernel tables, before the step to the next row that
// CodecHal_GetKernelIndex may add. Products beyond the arrays get 0, and so do those whose entries
// are left out at the end of an array.
uint32_t CodecHal_GetKernelVariant(const SDecoderSetup& setup) {
    // The variant of each codec's kernels, by the adapter's product code. Two products have an
    // early stepping with kernels of its own.
    constexpr uint8_t kMpeg2[15] = {0, 0, 0, 0, 0, 1, 2, 0, 4, 4, 6};
    constexpr uint8_t kVc1[15] = {0, 0, 0, 0, 0, 0, 1, 0, 3, 3, 5, 7, 8, 9, 8};
    constexpr uint8_t kAvc[15] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 2};
    constexpr uint32_t kEarlyGeneration = 4;
    const SAdapterInfo& adapter = setup.device.GetAdapterInfo();
    const uint32_t product = adapter.GetProductCode();
    const bool isMpeg2 = setup.standard == ECodecStandard::Mpeg2;
    if (product >= std::size(kMpeg2) || (isMpeg2 && setup.IsSet(FirstMpeg2Kernels)))
        return 0;
    // Subtracting 1 can't wrap, because products 8 and 9 have at least 1 in each array. For MPEG-2
    // the early stepping gets 3 instead of 4.
    const bool isEarly =
        (product == 8 || product == 9) && adapter.GetGeneration() == kEarlyGeneration;
    return (isMpeg2                                    ? kMpeg2
               : setup.standard == ECodecStandard::Vc1 ? kVc1
                                                       : kAvc)[product] -
           isEarly;
}

// What the MPEG-2 kernels transform with: cosines in 15 and in 14 bits.
constexpr uint32_t kCosines[] = {0x76415A82, 0x30FB5A82, 0x30FB5A82, 0x89BFA57E, 0x6A6D7D8A,
    0x18F8471C, 0xE7086A6D, 0xB8E48276, 0xCF055A82, 0x7641A57E, 0x89BF5A82, 0xCF055A82, 0x8276471C,
    0x6A6D18F8, 0xB8E418F8, 0x82766A6D, 0x2D412D41, 0x2D412D41, 0x2D412D41, 0x2D412D41, 0x35363EC5,
    0x0C7C238E, 0xDC72F384, 0xC13BCACA, 0x187D3B20, 0xC4E0E783, 0xE783C4E0, 0x3B20187D, 0xF3843536,
    0xDC72C13B, 0x3EC5238E, 0xCACA0C7C, 0xD2BF2D41, 0x2D41D2BF, 0xD2BF2D41, 0x2D41D2BF, 0xC13B238E,
    0x35360C7C, 0xF384CACA, 0xDC723EC5, 0xC4E0187D, 0xE7833B20, 0x3B20E783, 0x187DC4E0, 0xDC720C7C,
    0xC13B3536, 0xCACA3EC5, 0xF384238E};
// The linear and the non-linear scale of each quantiser code.
constexpr uint32_t kQuantiserScales[] = {0x06040200, 0x0E0C0A08, 0x16141210, 0x1E1C1A18, 0x26242220,
    0x2E2C2A28, 0x36343230, 0x3E3C3A38, 0x03020100, 0x07060504, 0x0E0C0A08, 0x16141210, 0x24201C18,
    0x34302C28, 0x50484038, 0x70686058};

// Writes 192 bytes of cosines, 64 of counts and 64 of scales, 320 in all. A set at offset 32
// therefore ends well before one at 544.
void WriteMpeg2Tables(V6HDL::CCommandWriter writer) {
    std::array<uint8_t, 64> codedBlockCounts;
    // Each index is a pattern with a bit for each of six blocks, and the entry is how many are
    // coded: 45, or 101101 in binary, gives 4.
    for (uint32_t pattern = 0; pattern < codedBlockCounts.size(); ++pattern)
        codedBlockCounts[pattern] = std::popcount(pattern);
    writer.Write(kCosines, codedBlockCounts, kQuantiserScales);
}

void WritePresets(const SDecoderSetup& setup, std::span<uint8_t> buffer) {
    using SCodecState = std::array<uint32_t, 8>;
    // The three states share one array type so that a single expression can choose between them.
    // Words that aren't listed are zero.
    constexpr SCodecState kMpeg2State = {0x00003000, 0x00000200, 0x67453120, 0x67453120};
    constexpr SCodecState kVc1State = {0, 0, 0x76543210, 0xFEDCBA98};
    constexpr SCodecState kAvcState = {
        0, 0, 0x44443210, 0x44444444, 0x000000FF, 0xFFF1F00F, 0xEFE1E01F};
    constexpr uint32_t kSampler[] = {0x20024001, 0x00000092, 0, 0x0007E000};
    const auto at = [&](uint32_t offset) { return V6HDL::CCommandWriter(buffer, offset); };

    // Clears the whole buffer, so it has to come before all other writes, the copy of the kernel
    // in Create included.
    std::ranges::fill(buffer, 0);
    at(CStateBuffers::kFrontEnd).Write(0u, 0x02000000u, CStateBuffers::kDescriptors);
    // The thread count starts at bit 25, above all bits of the constant. For 59 the word is
    // 0x76FE0204.
    at(CStateBuffers::kPassFrontEnd)
        .Write(0u, setup.caps.maxThreadsMinusOne << 25 | 0x00FE0204u, CStateBuffers::kDescriptors);
    at(CStateBuffers::kCodecState)
        .Write(setup.standard == ECodecStandard::Vc1   ? kVc1State
               : setup.standard == ECodecStandard::Avc ? kAvcState
                                                       : kMpeg2State);
    at(CStateBuffers::kSamplers).Write(kSampler, kSampler, kSampler, kSampler);
    if (setup.standard == ECodecStandard::Mpeg2) {
        // The first set of MPEG-2 tables is for intra blocks, the second for the other blocks.
        WriteMpeg2Tables(at(CStateBuffers::kConstants + 32));
        WriteMpeg2Tables(at(CStateBuffers::kConstants + 544));
    }
}

} // namespace

// For MPEG-2 and VC-1 the row after the variant's own is for interleaved chroma, for AVC it is for
// adapters without the hardware scoreboard. MPEG-2 on product 10 has variant 6, and with
// interleaved chroma takes row 7: kernels 17, 24 and 47.
SDecodeKernel CodecHal_GetKernelIndex(const SDecoderSetup& setup) {
    SDecodeKernel kernel{
        .hasInterleavedChroma = CanDecodeToNv12(setup.standard, setup.device.GetAdapterInfo())};
    std::span<const SKernelRow> rows = kVc1Kernels;
    bool takesNextRow = kernel.hasInterleavedChroma;
    if (setup.standard == ECodecStandard::Mpeg2) {
        rows = kMpeg2Kernels;
    } else if (setup.standard == ECodecStandard::Avc) {
        rows = kAvcKernels;
        takesNextRow = !setup.hasAvcHwScoreboard;
    }
    const uint32_t row = CodecHal_GetKernelVariant(setup) + takesNextRow;
    // Past the last row the index keeps its initial value. Levels count from 1, and must not
    // exceed 3, the width of a row.
    if (row < rows.size())
        kernel.index = rows[row][uint32_t(setup.level) - 1];
    return kernel;
}

bool CStateBuffers::Create(const SDecoderSetup& setup) {
    constexpr uint32_t kScratchSize = 8192;
    constexpr uint32_t kPipelinedStateSize = 64;
    kernel_ = CodecHal_GetKernelIndex(setup);
    CKernelTable table;
    if (!setup.caps.generation || !table.Open(setup.caps.kernelTable, EKernelTableKind::Plain))
        return false;
    const std::span<const uint8_t> code = table.GetKernel(kernel_.index);
    // Without code for the index, creation fails before any buffer is made.
    if (code.empty() || !kernels_.Allocate(code.size()))
        return false;
    std::ranges::copy(code, kernels_.begin());

    // Rounds up to a multiple of 64, so 20001 becomes 20032. The pipelined state is added after
    // the rounding and so begins on such a boundary.
    const uint32_t size = ((kKernels + kernels_.size() + kScratchSize + 63) & ~63u) +
                          (setup.IsSet(MediaNeedsPipelinedState) ? kPipelinedStateSize : 0);
    for (COwnedSurface& buffer : buffers_) {
        buffer.CreateBuffer(setup.device, size);
        // The lock lasts for one pass of the loop, so each buffer is released before the next is
        // created.
        const CResourceLock lock(buffer, D3d::kLockWriteOnly);
        if (!lock)
            return false;
        WritePresets(setup, lock.GetBytes());
        std::ranges::copy(code, lock.GetBytes().begin() + kKernels);
    }
    return true;
}

// The index counts words of 4 bytes, and an index past the end gives 0. Bytes that don't fill a
// last word are left out: 10 bytes hold 2 words.
uint32_t CStateBuffers::GetKernelWord(uint64_t index) const {
    uint32_t word = 0;
    if (index < kernels_.size() / sizeof word)
        std::memcpy(&word, kernels_.data() + index * sizeof word, sizeof word);
    return word;
}

} // namespace Media
