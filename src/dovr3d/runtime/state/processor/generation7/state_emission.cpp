// The order in which generation 7 sends its state. The full and the incremental emission differ
// only in the blocks that are due.
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/primitive_processor.h"
#include "dovr3d/runtime/state/processor/generation7/l3_configurations.h"
#include "dovr3d/runtime/state/processor/generation7/urb_partition.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_blocks.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using enum EShaderStage;

constexpr uint32_t kTargetTilingRegister = 0x7008;
// The limit is inclusive: a last draw of 64 vertices counts as large, one of 63 does not.
constexpr uint32_t kLargeDraw = 64;

// If any of these blocks is due after a large draw, PrepareEmission asks for a flush on the
// adapters that need one.
constexpr CBlockSet kVertexStageState{EBlock::VertexStage, EBlock::Urb,
    Nth(EBlock::PushConstants, Vertex), Nth(EBlock::SamplerPointers, Vertex),
    Nth(EBlock::BindingTablePointers, Vertex)};

// The blocks that seldom change from draw to draw.
constexpr CBlockSet kFrameState =
    CBlockSet::Between(EBlock::HeapBases, EBlock::SampleMask) | CBlockSet{EBlock::SamplerRegister};

// When any of these blocks is due, SendPointers follows the pixel stage's pointers with a depth
// stall on the adapters that need it.
constexpr CBlockSet kPixelStageState{EBlock::PixelStage, Nth(EBlock::PushConstants, Pixel),
    Nth(EBlock::SamplerPointers, Pixel), Nth(EBlock::BindingTablePointers, Pixel),
    EBlock::ColorCalculatorPointer, EBlock::BlendPointer, EBlock::DepthStencilPointer,
    EBlock::DepthRangePointer};

} // namespace

// Runs before the state is sent, because it can add blocks and flushes that SendOpening then has
// to write.
void CVorn7StateProcessor::PrepareEmission(bool isFull) {
    SStateRecord& record = *record_;
    // The GPU resolves pointers into the heaps when it reads them: the same offset in another heap
    // is another place.
    if (record.dirty.Has(EBlock::HeapBases))
        record.dirty.Add(Vorn7Blocks::kPointers | Vorn7Blocks::kCompute);

    // This is computed after the heaps have added their dependents, so moved heaps count for the
    // tests below too. A full emission takes each active block, an incremental one only those that
    // are also dirty.
    const CBlockSet due = isFull ? record.activeBlocks : record.dirty & record.activeBlocks;
    if (adapter_.IsSet(EAdapterFlag::FlushAfterLargeDraws) && due.HasAny(kVertexStageState) &&
        context_.GetPrimitiveProcessor()->GetLastVertexCount() >= kLargeDraw) {
        // SendOpening looks at this flag as well as at the flush flags, so the flush is written
        // even if no cache has to be flushed.
        record.flush.storesSequence = true;
        record.dirty.Add(EBlock::Flush);
    }
    // The first group needs a stall on every adapter, the depth state only on those with the flag.
    if (due.HasAny(Vorn7Blocks::kStalling) ||
        (adapter_.IsSet(EAdapterFlag::StallOnDepthState) && due.HasAny(Vorn7Blocks::kDepthState)))
        RequestFlush(FlushFlags::kStall);
}

void CVorn7StateProcessor::SendState(CStateWriter& writer) {
    if (record_->pipelineMode == EPipelineMode::Compute)
        SendComputeState(writer);
    else
        Send3DState(writer);
}

void CVorn7StateProcessor::Send3DState(CStateWriter& writer) {
    // Decided once and passed on, so that the stalls in SendOpening and the resending of the depth
    // blocks in SendFrame agree.
    const bool stallsDepthTests = adapter_.IsSet(EAdapterFlag::DepthStallsAroundDepthState) &&
                                  writer.IsAnyDue(Vorn7Blocks::kDepthState);
    SendOpening(writer, stallsDepthTests);
    if (writer.IsAnyDue(kFrameState))
        SendFrame(writer, stallsDepthTests);
    writer.Blocks(EBlock::IndexBuffer);
    writer.VertexBuffers();
    writer.VertexLayout();

    // The pointers follow the stages they serve, and the state that was staged comes after both.
    SendStages(writer);
    SendPointers(writer);
    SendStagedState(writer);
    writer.Blocks(EBlock::Urb);
    // The offsets are loaded before the StreamOutput block goes out, so that streaming is
    // configured only once the registers hold the right positions.
    SendStreamOutputOffsets(writer);
    if (writer.IsAnyDue(Vorn7Blocks::kStreamOutputState))
        writer.Block(EBlock::StreamOutput);
    writer.Blocks(EBlock::TopologyFilter);
    SendClosing(writer);
}

void CVorn7StateProcessor::SendFrame(CStateWriter& writer, bool stallsDepthTests) {
    if (writer.IsDue(EBlock::TargetTiling)) {
        // The register is written directly and not through Block, so the writer has to be told
        // afterwards that the block was sent.
        SendRegister(writer, kTargetTilingRegister, record_->image.targetTiling);
        writer.Remember(EBlock::TargetTiling);
    }
    writer.Blocks(
        EBlock::SamplerRegister, EBlock::HeapBases, EBlock::SystemKernel, EBlock::LineSmoothing);
    writer.SamplerTables();

    for (const EBlock block :
        {EBlock::StencilBuffer, EBlock::HierarchicalDepth, EBlock::DepthBuffer}) {
        // With depth stalls the three depth blocks go out together even if only one of them has
        // changed. Otherwise each is sent only when it is due.
        if (stallsDepthTests || writer.IsDue(block))
            writer.Block(block);
    }
    // The clear value is also repeated whenever the depth buffer is sent, even if the value itself
    // is unchanged.
    if (stallsDepthTests || writer.IsDue(EBlock::DepthClearValue, EBlock::DepthBuffer))
        writer.Block(EBlock::DepthClearValue);
    writer.Blocks(EBlock::DrawingRectangle, EBlock::SamplePositions, EBlock::MonochromeFilter,
        EBlock::SampleMask);
}

// With depth stalls the order is stall, pending flush, stall: the flush is enclosed on both sides.
// All this comes before the pipeline and the L3 cache are set up.
void CVorn7StateProcessor::SendOpening(CStateWriter& writer, bool stallsDepthTests) {
    if (stallsDepthTests)
        SendFlush(writer, FlushFlags::kDepthStall);
    // A full emission sends the flush even if nothing has asked for one.
    if (writer.IsFull() || record_->flush.flags || record_->flush.storesSequence)
        SendPendingFlush(writer);
    if (stallsDepthTests)
        SendFlush(writer, FlushFlags::kDepthStall);
    writer.Blocks(EBlock::Pipeline);
    if (writer.IsDue(EBlock::L3Configuration))
        SendL3Configuration(writer);
    if (writer.IsDue(EBlock::L3Register))
        writer.Remember(EBlock::L3Register);
}

// The configuration is written before the clear, as it decides how large the URB is and therefore
// where its tail lies.
void CVorn7StateProcessor::SendL3Configuration(CStateWriter& writer) {
    const auto& commands = static_cast<CVorn7CommandProcessor&>(GetCommandProcessor());
    const SL3Use& l3 = Image().l3;
    commands.WriteL3Configuration(writer.GetCursor(), GetL3Configuration(l3.row));
    if (l3.urbTailRows != 0) {
        const uint32_t unit = limits_.shaders.urbUnitSize;
        const uint32_t tail = l3.urbTailRows * kUrbRowSize;
        // The start and the length are given in allocation units. With a URB of 8192 bytes, a tail
        // of 1024 and units of 64, the clear starts at (8192 - 1024) / 64 = 112 and covers 16
        // units, up to the end at 128.
        commands.WriteUrbClear(
            writer.GetCursor(), (GetUrbSize(l3.row, adapter_) - tail) / unit, tail / unit);
    }
    writer.Remember(EBlock::L3Configuration);
}

// Each stage is followed by its own constants, in the order of the pipeline. Stream output stands
// between the geometry stage and the clipper.
void CVorn7StateProcessor::SendStages(CStateWriter& writer) {
    writer.Blocks(EBlock::VertexFetchStatistics, EBlock::VertexStage);
    SendStageConstants(writer, Vertex);
    writer.Blocks(EBlock::Tessellator, EBlock::HullStage);
    SendStageConstants(writer, Hull);
    writer.Blocks(EBlock::DomainStage);
    SendStageConstants(writer, Domain);
    writer.Blocks(EBlock::GeometryStage);
    SendStageConstants(writer, Geometry);

    SendStreamOutputDeclarations(writer);
    if (writer.IsAnyDue(Vorn7Blocks::kStreamOutputBuffers)) {
        for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer)
            writer.Blocks(Nth(EBlock::StreamOutputBuffer, buffer));
    }
    writer.Blocks(EBlock::Clipper, EBlock::Rasterizer, EBlock::PixelInputs, EBlock::PixelTests);

    constexpr EBlock kPixelSpace = Nth(EBlock::PushConstantSpace, Pixel);
    constexpr EBlock kPixelConstants = Nth(EBlock::PushConstants, Pixel);
    // The pixel stage does not use SendStageConstants, because a new push space needs a stall
    // before the stage command and the constants are sent after that command.
    if (writer.IsDue(kPixelSpace)) {
        writer.Block(kPixelSpace);
        SendFlush(writer, FlushFlags::kStall);
    }
    writer.Blocks(EBlock::PixelStage);
    if (writer.IsDue(kPixelConstants, kPixelSpace))
        writer.Block(kPixelConstants);
}

// Constants must be pushed again when their push space has moved.
void CVorn7StateProcessor::SendStageConstants(CStateWriter& writer, EShaderStage stage) {
    const EBlock space = Nth(EBlock::PushConstantSpace, stage);
    const EBlock constants = Nth(EBlock::PushConstants, stage);
    writer.Blocks(space);
    if (writer.IsDue(constants, space))
        writer.Block(constants);
}

// The pixel stage's pointers go first, so that one depth stall can follow them all. The pointers
// of the other stages come after the stall.
void CVorn7StateProcessor::SendPointers(CStateWriter& writer) {
    constexpr EBlock kSamplers = EBlock::SamplerPointers;
    constexpr EBlock kTables = EBlock::BindingTablePointers;
    writer.Blocks(EBlock::ColorCalculatorPointer, EBlock::BlendPointer, EBlock::DepthStencilPointer,
        Nth(kSamplers, Pixel), EBlock::DepthRangePointer, Nth(kTables, Pixel));
    if (adapter_.IsSet(EAdapterFlag::DepthStallAfterPixelState) &&
        writer.IsAnyDue(kPixelStageState))
        SendFlush(writer, FlushFlags::kDepthStall);
    writer.Blocks(Nth(kSamplers, Vertex), Nth(kSamplers, Hull), Nth(kSamplers, Domain),
        Nth(kSamplers, Geometry), EBlock::ViewportPointers, EBlock::ScissorPointer,
        Nth(kTables, Vertex), Nth(kTables, Hull), Nth(kTables, Domain), Nth(kTables, Geometry));
}

void CVorn7StateProcessor::SendStreamOutputDeclarations(CStateWriter& writer) {
    // Without a declaration the method returns before Remember, so the block is not recorded as
    // sent.
    if (!writer.IsDue(EBlock::StreamOutputDeclarations) || !record_->streamOutput.declaration)
        return;
    const SStreamOutputDeclarationList& list = Image().streamOutputDeclarations;
    writer.Command(list.command);
    // The entries belong to the command just written and must follow it without a gap. Only
    // entryCount of them are valid.
    for (uint32_t entry = 0; entry < list.entryCount; ++entry)
        writer.Command(list.entries[entry]);
    writer.Remember(EBlock::StreamOutputDeclarations);
}

void CVorn7StateProcessor::SendStreamOutputOffsets(CStateWriter& writer) {
    if (!writer.IsAnyDue(Vorn7Blocks::kOffsetOperations))
        return;
    // Each kind is sent for all slots before the next kind begins. A reset gives the register the
    // value that the save then stores, and all saves precede the loads, so a buffer that changes
    // slots is saved before its counter is read again.
    for (const EBlock first : {EBlock::StreamOutputOffsetReset, EBlock::StreamOutputOffsetSave,
             EBlock::StreamOutputOffsetRestore, EBlock::StreamOutputOffsetSet}) {
        for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer)
            writer.Blocks(Nth(first, buffer));
    }
    // From now on the hardware's registers hold the offsets that were sent: a later batch goes on
    // where this one ends.
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer) {
        // Only slots that were given an explicit offset fall back to appending. Otherwise the next
        // build would load the same offset again and overwrite what has been streamed since.
        if (writer.IsDue(Nth(EBlock::StreamOutputOffsetSet, buffer)))
            record_->streamOutput.offsets[buffer] = kAppend;
    }
    // These are one-time operations. If they stayed active, a full emission would repeat them and
    // set the registers back. AskFor makes them active again.
    record_->activeBlocks.Remove(Vorn7Blocks::kOffsetOperations);
}

void CVorn7StateProcessor::SendClosing(CStateWriter& writer) {
    const bool stalls = writer.IsAnyDue(Vorn7Blocks::kStalling);
    const bool filtersPatches = Image().topologyFilter.Get(V6HDL::FilterTopology::kTopology) != 0;
    const bool changesShading =
        writer.IsAnyDue(Vorn7Blocks::kStages | Vorn7Blocks::kPointers | Vorn7Blocks::kCompute);
    // The periodic flush is consulted last, and only if shading state has changed and neither of
    // the other reasons applies. Whatever the reason, at most one closing flush is sent, and it
    // stalls only for the first.
    if (stalls || (filtersPatches && adapter_.IsSet(EAdapterFlag::FlushWithTopologyFilter)) ||
        (changesShading && IsClosingFlushPeriodic()))
        SendClosingFlush(writer, stalls ? FlushFlags::kStall : 0);
}

void CVorn7StateProcessor::SendComputeState(CStateWriter& writer) {
    // Compute uses no depth tests, so the opening goes without depth stalls.
    SendOpening(writer, false);
    writer.Blocks(EBlock::HeapBases);
    // The compute-group processor ends each of its dispatches with this flush.
    if (writer.IsFull() ||
        (writer.IsAnyDue(Vorn7Blocks::kCompute) && !context_.GetComputeGroupProcessor()))
        writer.Command(V6HDL::Vorn7::FlushComputeState{});
    // The front end is sent again after a change of pipeline, heap bases or L3 configuration, even
    // if its own fields are the same.
    if (writer.IsDue(
            EBlock::ComputeFrontEnd, EBlock::Pipeline, EBlock::HeapBases, EBlock::L3Configuration))
        writer.Block(EBlock::ComputeFrontEnd);
    // The staged state goes out before the command that loads the compute descriptor.
    SendStagedState(writer);
    writer.Blocks(EBlock::ComputeDescriptorLoad);
    SendClosing(writer);
}

} // namespace Dovr3D
