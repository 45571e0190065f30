// The three kinds of marks in a state record. A setter notes a change; the validation finds what
// must be derived from the changes and, deriving it, dirties blocks of commands; the emission sends
// the dirty blocks.
//
// An enumerator that stands for several is followed by a gap; Nth picks one of them.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/state/pipeline_types.h"
#include "dovr3d/runtime/state/processor/flag_set.h"

namespace Dovr3D {

enum class EShaderStage : uint32_t;

template <typename Enum>
constexpr Enum Nth(Enum first, uint32_t index) {
    return static_cast<Enum>(static_cast<uint32_t>(first) + index);
}
template <typename Enum>
constexpr Enum Nth(Enum first, EShaderStage stage) {
    return Nth(first, static_cast<uint32_t>(stage));
}

enum class EChange : uint32_t {
    // The changes that exist once for each shader stage.
    Shader = 0,
    Samplers = Shader + kShaderStageCount,
    Textures = Samplers + kShaderStageCount,
    ConstantBuffers = Textures + kShaderStageCount,
    Constants = ConstantBuffers + kShaderStageCount,
    // The changes that exist once for each buffer.
    StreamOutputOffset = Constants + kShaderStageCount,

    StreamOutputTargets = StreamOutputOffset + kStreamOutputBufferCount,
    StreamOutputDeclaration,
    PipelineMode,
    PixelUavs,
    ComputeUavs,
    RenderTargets,
    RenderTargetWrites,
    DepthView,
    VertexElements,
    VertexBuffers,
    IndexBuffer,
    Topology,
    FillMode,
    PointSizeRange,
    GuardBand,
    Viewports,
    Scissors,
    DrawingRectangle,
    Multisample,
    // Which output feeds which input of the pixel shader, and what inputs read that no output
    // feeds.
    AttributeSources,
    Interpolation,
    FogMode,
    FogConstants,
    AlphaReference,
    // The single values, or the state object that stands for them.
    Blend,
    DepthStencil,
    Count,

    VertexShader = Shader,
    GeometryShader,
    PixelShader,
    HullShader,
    DomainShader,
    ComputeShader,
};
using CChangeSet = CFlagSet<EChange>;

enum class EDerive : uint32_t {
    // What is derived for each shader stage and lies in the heaps.
    Kernel = 0,
    Samplers = Kernel + kShaderStageCount,
    PushConstants = Samplers + kShaderStageCount,
    BindingTable = PushConstants + kShaderStageCount,

    // What else lies in the heaps.
    Scissors = BindingTable + kShaderStageCount,
    ClipViewports,
    SetupViewports,
    DepthRanges,
    Blend,
    DepthStencil,
    ColorCalculator,

    // What goes into commands.
    VertexElements,
    VertexBuffers,
    IndexBuffer,
    DepthBuffer,
    Urb,
    Clipper,
    SetupAttributes,
    Multisample,
    StreamOutput,
    PixelStage,
    GeometryStage,
    DrawingRectangle,
    Count,

    VertexKernel = Kernel,
    GeometryKernel,
    PixelKernel,
    HullKernel,
    DomainKernel,
    ComputeKernel,
};
using CDeriveSet = CFlagSet<EDerive>;

constexpr CDeriveSet ForAllStages(EDerive first) {
    return CDeriveSet::Range(first, kShaderStageCount);
}
inline constexpr CDeriveSet kDeriveKernels = ForAllStages(EDerive::Kernel);
inline constexpr CDeriveSet kDeriveSamplers = ForAllStages(EDerive::Samplers);
inline constexpr CDeriveSet kDerivePushConstants = ForAllStages(EDerive::PushConstants);
inline constexpr CDeriveSet kDeriveBindingTables = ForAllStages(EDerive::BindingTable);
inline constexpr CDeriveSet kDeriveViewportStates{
    EDerive::Scissors, EDerive::ClipViewports, EDerive::SetupViewports, EDerive::DepthRanges};
inline constexpr CDeriveSet kDeriveUnitStates{
    EDerive::Blend, EDerive::DepthStencil, EDerive::ColorCalculator};

// The stages that draw: all but the last of EShaderStage.
inline constexpr uint32_t kRenderStageCount = kShaderStageCount - 1;

enum class EBlock : uint32_t {
    // ---- Of every generation
    Flush,
    Pipeline,
    HeapBases,
    SystemKernel,
    TargetTiling,
    LineSmoothing,
    ChromaKey, // for each key
    Palette0 = ChromaKey + kChromaKeyCount,
    Palette1,
    DepthBuffer,
    StencilBuffer,
    HierarchicalDepth,
    DepthClearValue,
    DrawingRectangle,
    SamplePositions,
    MonochromeFilter,
    SampleMask,
    IndexBuffer,
    // The buffers that the record's dirtyVertexBuffers names.
    VertexBuffers,
    VertexLayout,
    VertexFetchStatistics,
    VertexStage,
    GeometryStage,
    Clipper,
    Rasterizer,
    PixelInputs,
    PixelStage,
    ScissorPointer,
    Urb,
    PushConstants, // for each stage that draws
    // On generation 6 the first block of SamplerPointers and of BindingTablePointers stands for all
    // stages.
    SamplerPointers = PushConstants + kRenderStageCount,
    BindingTablePointers = SamplerPointers + kRenderStageCount,
    ViewportPointers = BindingTablePointers + kRenderStageCount,

    // ---- Of generation 6
    MergePointers,
    MultisampledTextureRegister,
    AttributeCountRegister,
    DepthFormatRegister,

    // ---- From generation 7 on
    PixelTests,
    HullStage,
    Tessellator,
    DomainStage,
    ColorCalculatorPointer,
    BlendPointer,
    DepthStencilPointer,
    DepthRangePointer,
    TopologyFilter,
    L3Configuration,
    SamplerRegister,
    L3Register,
    StreamOutput,
    StreamOutputDeclarations,
    ComputeFrontEnd,
    ComputeDescriptorLoad,
    PushConstantSpace, // for each stage that draws
    // The blocks from StreamOutputBuffer on exist once for each buffer of stream output.
    StreamOutputBuffer = PushConstantSpace + kRenderStageCount,
    StreamOutputOffsetReset = StreamOutputBuffer + kStreamOutputBufferCount,
    StreamOutputOffsetSet = StreamOutputOffsetReset + kStreamOutputBufferCount,
    StreamOutputOffsetRestore = StreamOutputOffsetSet + kStreamOutputBufferCount,
    StreamOutputOffsetSave = StreamOutputOffsetRestore + kStreamOutputBufferCount,
    Count = StreamOutputOffsetSave + kStreamOutputBufferCount,
};
using CBlockSet = CFlagSet<EBlock>;

} // namespace Dovr3D
