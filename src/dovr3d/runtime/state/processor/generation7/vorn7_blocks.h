// Sets of blocks that the validation and the emission of generation 7 ask for.
#pragma once

#include "dovr3d/runtime/state/processor/state_bits.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D::Vorn7Blocks {

constexpr CBlockSet OfDrawingStages(EBlock first) {
    return CBlockSet::Range(first, kRenderStageCount);
}

inline constexpr CBlockSet kDepthState{
    EBlock::DepthBuffer, EBlock::StencilBuffer, EBlock::HierarchicalDepth, EBlock::DepthClearValue};

// The blocks that name a place in a heap or in the batch's state area.
inline constexpr CBlockSet kPointers =
    OfDrawingStages(EBlock::PushConstants) | OfDrawingStages(EBlock::SamplerPointers) |
    OfDrawingStages(EBlock::BindingTablePointers) |
    CBlockSet{EBlock::ColorCalculatorPointer, EBlock::BlendPointer, EBlock::DepthStencilPointer,
        EBlock::ViewportPointers, EBlock::DepthRangePointer, EBlock::ScissorPointer};

inline constexpr CBlockSet kStages{EBlock::VertexStage, EBlock::HullStage, EBlock::DomainStage,
    EBlock::GeometryStage, EBlock::PixelStage};

inline constexpr CBlockSet kStreamOutputBuffers =
    CBlockSet::Range(EBlock::StreamOutputBuffer, kStreamOutputBufferCount);
// Operations on the offsets of stream output. They are no state: each block is active only from
// when it is asked for until it has been sent.
inline constexpr CBlockSet kOffsetLoads =
    CBlockSet::Range(EBlock::StreamOutputOffsetReset, kStreamOutputBufferCount) |
    CBlockSet::Range(EBlock::StreamOutputOffsetSet, kStreamOutputBufferCount) |
    CBlockSet::Range(EBlock::StreamOutputOffsetRestore, kStreamOutputBufferCount);
inline constexpr CBlockSet kOffsetOperations =
    kOffsetLoads | CBlockSet::Range(EBlock::StreamOutputOffsetSave, kStreamOutputBufferCount);
// The blocks of stream output that are sent again after an operation on the offsets.
inline constexpr CBlockSet kStreamOutputState =
    CBlockSet{EBlock::StreamOutput, EBlock::StreamOutputDeclarations} | kStreamOutputBuffers |
    kOffsetLoads;

// The blocks that must not take effect before all earlier work has ended.
inline constexpr CBlockSet kStalling =
    kOffsetOperations | CBlockSet{EBlock::TargetTiling, EBlock::SamplerRegister,
                            EBlock::L3Configuration, EBlock::L3Register};

// The blocks that only one of the two pipelines has.
inline constexpr CBlockSet kRender =
    kDepthState | kPointers | kStages | kStreamOutputBuffers |
    OfDrawingStages(EBlock::PushConstantSpace) |
    CBlockSet{EBlock::TargetTiling, EBlock::LineSmoothing, EBlock::DrawingRectangle,
        EBlock::SamplePositions, EBlock::MonochromeFilter, EBlock::SampleMask, EBlock::IndexBuffer,
        EBlock::VertexBuffers, EBlock::VertexLayout, EBlock::VertexFetchStatistics,
        EBlock::Tessellator, EBlock::Clipper, EBlock::Rasterizer, EBlock::PixelInputs,
        EBlock::PixelTests, EBlock::Urb, EBlock::StreamOutput, EBlock::StreamOutputDeclarations,
        EBlock::TopologyFilter};
inline constexpr CBlockSet kCompute{EBlock::ComputeFrontEnd, EBlock::ComputeDescriptorLoad};

} // namespace Dovr3D::Vorn7Blocks
