// What the parts of the pipeline share during one draw.
#pragma once

#include <vector>

#include "simulator/gpu/bits.h"
#include "simulator/gpu/memory.h"
#include "simulator/gpu/pipeline_state.h"
#include "simulator/gpu/statistics.h"

namespace sim {

class CKernelCache;

// A vertex has rows of 16 bytes: the header, the position, then what else a stage gives.
using Vertex = std::vector<Vector4>;

// The counters that queries read, in the order of their registers.
struct SCounters {
    uint64_t vertices = 0;
    uint64_t primitives = 0;
    uint64_t vertexRuns = 0;
    uint64_t geometryRuns = 0;
    uint64_t geometryPrimitives = 0;
    uint64_t clipperRuns = 0;
    uint64_t clipperPrimitives = 0;
    uint64_t pixelRuns = 0;
    uint64_t passedSamples = 0;
};

struct SDrawContext {
    using Words = CPipelineState::Words;

    const CPipelineState& state;
    const CMemory& memory;
    CKernelCache& kernels;
    SCounters& counters;
    SStatistics& statistics;
    // Whether a cache may still hold surfaces of the last batch, in whose place this batch's own
    // memory lies.
    const bool mayMeetOldSurfaces;

    uint32_t Generation() const { return state.Generation(); }
    bool IsSixth() const { return Generation() == kGeneration6; }
    const Words& Get(ECommand kind, uint32_t index = 0) const { return state.Get(kind, index); }

    uint32_t GeneralBase() const { return HeapBase(Get(ECommand::SetHeapBases)[1]); }
    uint32_t SurfaceBase() const { return HeapBase(Get(ECommand::SetHeapBases)[2]); }
    uint32_t DynamicBase() const { return HeapBase(Get(ECommand::SetHeapBases)[3]); }
    uint32_t KernelBase() const { return HeapBase(Get(ECommand::SetHeapBases)[5]); }

    // Reads a record of state from memory: number `index` of those that begin where a pointer
    // leads.
    template <size_t kWords>
    std::array<uint32_t, kWords> DynamicState(
        uint32_t pointer, uint32_t index, const char* name) const {
        if (!Above(pointer, 5))
            Refuse("nothing points to ", name);
        return memory.Words<kWords>(DynamicBase() + Above(pointer, 5) + 4 * kWords * index, name);
    }

    // Generation 6 has the pointers to blend, depth-stencil and colour state in one command.
    uint32_t MergePointer(uint32_t word, ECommand later) const {
        return IsSixth() ? Get(ECommand::PointToMergeStates)[word] : Get(later)[1];
    }
    std::array<uint32_t, 2> BlendState(uint32_t target) const {
        return DynamicState<2>(
            MergePointer(1, ECommand::PointToBlendStates), target, "the blend state");
    }
    std::array<uint32_t, 3> DepthStencilState() const {
        return DynamicState<3>(
            MergePointer(2, ECommand::PointToDepthStencil), 0, "the depth-stencil state");
    }
    std::array<uint32_t, 6> ColourState() const {
        return DynamicState<6>(MergePointer(3, ECommand::PointToColorState), 0, "the colour state");
    }

    uint32_t Samples() const { return 1 << Bits(Get(ECommand::SetSamplePositions)[1], 3, 1); }
};

} // namespace sim
