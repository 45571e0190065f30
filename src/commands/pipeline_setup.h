// The commands that come before all other state: which pipeline runs, and where its heaps lie.
#pragma once

#include "commands/field.h"

namespace V6HDL {

enum class EPipeline : uint32_t { Render = 0, Compute = 2 };

struct SelectPipeline : PipelineCommand<0x6904, 1> {
    static constexpr Field<EPipeline> kPipeline{0, 1, 0};
};

// Every offset of a kernel or of indirect state counts from one of these bases.
struct SetHeapBases : PipelineCommand<0x6101, 10> {
    static constexpr Offset kGeneralBase{1, 31, 12};
    static constexpr Offset kSurfaceBase{2, 31, 12};
    static constexpr Offset kDynamicBase{3, 31, 12};
    static constexpr Offset kKernelBase{5, 31, 12};
    static constexpr Offset kGeneralEnd{6, 31, 12};
    static constexpr Offset kDynamicEnd{7, 31, 12};
    static constexpr Offset kKernelEnd{9, 31, 12};

    // The low bits of each word say whether it counts and how the heap is cached.
    constexpr SetHeapBases() {
        words[1] = 0x331;
        for (uint32_t word = 3; word < kWordCount; ++word)
            words[word] = 1;
    }
};

struct SetSystemKernel : PipelineCommand<0x6102, 2> {
    static constexpr Offset kKernel{1, 31, 4};
};

} // namespace V6HDL
