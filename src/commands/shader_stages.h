// What the commands of the shader stages have in common, and that of the vertex stage, which is the
// same on every generation.
#pragma once

#include "commands/field.h"

namespace V6HDL {

inline constexpr uint32_t kKernelAlignment = 64;
inline constexpr uint32_t kScratchAlignment = 1024;
// Before its kernel runs, a stage fetches sampler states in groups of kSamplersPerGroup, and at
// most kMostPrefetchedSurfaces entries of the binding table.
inline constexpr uint32_t kSamplersPerGroup = 4;
inline constexpr uint32_t kMostPrefetchedSurfaces = 16;

constexpr uint32_t SamplerGroups(uint32_t samplerCount) {
    return (samplerCount + kSamplersPerGroup - 1) / kSamplersPerGroup;
}

// Answers the value of the field kScratchSize for a size of the scratch memory. The field knows
// powers of two from 1 KiB to 2 MiB; any other size, 0 included, gives the code of 1 KiB.
constexpr uint32_t ScratchSizeCode(uint32_t bytesPerThread) {
    constexpr uint32_t kLargest = 2048 * kScratchAlignment;
    if (!std::has_single_bit(bytesPerThread) || bytesPerThread < kScratchAlignment ||
        bytesPerThread > kLargest)
        return 0;
    return static_cast<uint32_t>(std::countr_zero(bytesPerThread / kScratchAlignment));
}

// The command of a shader stage that begins with the kernel, how it runs, and its scratch space.
template <uint32_t Number, size_t WordCount, size_t SlotWords = WordCount>
struct KernelStage : PipelineCommand<Number, WordCount, SlotWords> {
    static constexpr Offset kKernel{1, 31, 6};
    static constexpr Flag kSingleFlow{2, 31};
    static constexpr Field<> kSamplerGroups{2, 29, 27};
    static constexpr Field<> kPrefetchedSurfaces{2, 25, 18};
    // Has the kernel compute with floats by the rules of shaders below model 3.
    static constexpr Flag kLegacyFloats{2, 16};
    static constexpr Offset kScratch{3, 31, 10};
    static constexpr Field<> kScratchSize{3, 3, 0};
};

struct ConfigureVertexStage : KernelStage<0x7810, 6> {
    static constexpr Field<> kFirstRegister{4, 24, 20};
    // Which part of a vertex in the URB the stage reads. Length and offset count pairs of rows of
    // 16 bytes.
    static constexpr Field<> kUrbReadLength{4, 16, 11};
    static constexpr Field<> kUrbReadOffset{4, 9, 4};
    static constexpr Field<> kLastThread{5, 31, 25};
    static constexpr Flag kStatistics{5, 10};
    static constexpr Flag kCacheOff{5, 1};
    static constexpr Flag kEnable{5, 0};

    constexpr ConfigureVertexStage() { Set(kLegacyFloats, true); }
};

} // namespace V6HDL
