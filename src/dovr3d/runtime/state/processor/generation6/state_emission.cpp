// The order in which generation 6 sends its state.
#include "commands/primitive.h"
#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/state/processor/generation6/vorn6_0_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using enum EBlock;

// Registers in whose value the upper half says which bits of the lower half count, and such bits.
constexpr uint32_t kTargetTilingRegister = 0x20D0;
constexpr uint32_t kTextureModeRegister = 0x208C;
constexpr uint32_t kMultisampledTextures = 0x200;
constexpr uint32_t kDepthModeRegister = 0x2124;
constexpr uint32_t kInterleavedStencil = 0x8;
constexpr uint32_t kSetupModeRegister = 0x2090;
constexpr uint32_t kFewAttributes = 0x1, kManyAttributes = 0x2;

constexpr uint32_t SetBits(uint32_t mask, uint32_t bits) {
    return mask << 16 | bits;
}

constexpr EBlock kVertexConstants = Nth(PushConstants, EShaderStage::Vertex);
constexpr EBlock kGeometryConstants = Nth(PushConstants, EShaderStage::Geometry);
constexpr EBlock kPixelConstants = Nth(PushConstants, EShaderStage::Pixel);

// The blocks that seldom change from draw to draw.
constexpr CBlockSet kFrameState = CBlockSet::Between(Pipeline, SampleMask) |
                                  CBlockSet{MultisampledTextureRegister, DepthFormatRegister};
constexpr CBlockSet kRegisters{
    TargetTiling, MultisampledTextureRegister, AttributeCountRegister, DepthFormatRegister};
constexpr CBlockSet kPointers{kVertexConstants, kGeometryConstants, kPixelConstants, MergePointers,
    SamplerPointers, ViewportPointers, ScissorPointer, BindingTablePointers};
constexpr CBlockSet kPointIntoHeaps = kPointers | CBlockSet{VertexStage, GeometryStage, PixelStage};

// A draw of one vertex of a triangle, which draws nothing.
constexpr V6HDL::S3DPrimitive kEmptyDraw = [] {
    constexpr V6HDL::SPrimitiveLayout kLayout = V6HDL::Vorn6::kPrimitiveLayout;
    V6HDL::S3DPrimitive draw{{{kLayout.header}}};
    draw.Set(kLayout.topology, GetHardwareTopology(EPrimitiveTopology::TriangleList));
    draw.Set(kLayout.vertexCount, 1);
    draw.Set(kLayout.instanceCount, 1);
    return draw;
}();

} // namespace

bool CVorn6_0StateProcessor::SetsRegisters() const {
    return (record_->dirty & record_->activeBlocks).HasAny(kRegisters);
}

void CVorn6_0StateProcessor::PrepareEmission(bool isFull) {
    // The GPU resolves pointers into the heaps when it reads them: the same offset in another heap
    // is another place.
    if (record_->dirty.Has(HeapBases))
        record_->dirty.Add(kPointers);
    if (isFull || SetsRegisters())
        RequestFlush(FlushFlags::kStall);
}

void CVorn6_0StateProcessor::SendState(CStateWriter& writer) {
    // Generation 6 has no cache of the data port.
    if (record_->flush.flags & ~FlushFlags::kDataPortCache)
        SendPendingFlush(writer);
    if (writer.IsAnyDue(kFrameState))
        SendFrame(writer);
    writer.Blocks(IndexBuffer);
    writer.VertexBuffers();
    writer.VertexLayout();
    SendStages(writer);
    writer.Blocks(MergePointers, SamplerPointers, ViewportPointers, ScissorPointer);
    if (writer.IsDue(BindingTablePointers)) {
        writer.Block(BindingTablePointers);
        SendStagedState(writer);
    }
    writer.Blocks(StencilBuffer, HierarchicalDepth);
    SendUrb(writer);

    if (SetsRegisters())
        SendClosingFlush(writer, FlushFlags::kStall);
    else if (writer.IsFull() || (writer.IsAnyDue(kPointIntoHeaps) && IsClosingFlushPeriodic()))
        SendClosingFlush(writer, 0);
}

void CVorn6_0StateProcessor::SendFrame(CStateWriter& writer) {
    const SHardwareStateImage& image = record_->image;
    writer.Blocks(Pipeline, HeapBases);
    if (writer.IsDue(TargetTiling))
        SendRegister(writer, kTargetTilingRegister, image.targetTiling);
    if (writer.IsDue(MultisampledTextureRegister))
        SendRegister(writer, kTextureModeRegister,
            SetBits(kMultisampledTextures,
                image.vorn6.samplesMultisampledTexture ? kMultisampledTextures : 0));
    writer.Blocks(SystemKernel);
    if (writer.IsDue(DepthClearValue, DepthBuffer))
        writer.Block(DepthClearValue);
    writer.Blocks(LineSmoothing);
    writer.SamplerTables();
    if (writer.IsDue(DepthFormatRegister))
        SendRegister(writer, kDepthModeRegister,
            SetBits(
                kInterleavedStencil, image.vorn6.InterleavesStencil() ? kInterleavedStencil : 0));
    writer.Blocks(DepthBuffer, DrawingRectangle, SamplePositions, MonochromeFilter, SampleMask);
}

void CVorn6_0StateProcessor::SendStages(CStateWriter& writer) {
    using V6HDL::Vorn6::ConfigureRasterizer;
    const SHardwareStateImage& image = record_->image;
    writer.Blocks(VertexFetchStatistics, VertexStage, kVertexConstants, GeometryStage,
        kGeometryConstants, Clipper);
    if (writer.IsDue(AttributeCountRegister))
        SendRegister(writer, kSetupModeRegister,
            SetBits(kFewAttributes | kManyAttributes,
                HasManyAttributes(image) ? kManyAttributes : kFewAttributes));
    if (writer.IsDue(Rasterizer, PixelInputs)) {
        writer.Command(ConfigureRasterizer(image.rasterizer, image.pixelInputs));
        writer.Remember(Rasterizer);
        writer.Remember(PixelInputs);
    }
    if (writer.IsDue(PixelStage) ||
        (writer.IsDue(kPixelConstants) && adapter_.IsSet(EAdapterFlag::PixelStageWithConstants)))
        writer.Block(PixelStage);
    writer.Blocks(kPixelConstants);
}

void CVorn6_0StateProcessor::SendUrb(CStateWriter& writer) {
    if (!writer.IsDue(Urb))
        return;
    if (adapter_.IsSet(EAdapterFlag::DrawBetweenUrbPartitions)) {
        V6HDL::Vorn6::PartitionUrb smallest;
        smallest.Set(smallest.kVertexEntries, limits_.vertexUrb.entries.least);
        writer.Command(smallest);
        writer.Command(kEmptyDraw);
    }
    writer.Block(Urb);
}

} // namespace Dovr3D
