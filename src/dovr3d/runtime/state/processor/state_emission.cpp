// Sends the dirty blocks into the command buffer, in each generation's order.
#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/completion_record.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "dovr3d/runtime/state/streams/vorn6_state_stream.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

// Blocks that seldom change, and that the GPU keeps.
constexpr CBlockSet kSentOnce{EBlock::Pipeline, EBlock::LineSmoothing, EBlock::MonochromeFilter};

// The number of stores that some adapters want behind a flush of all caches.
constexpr uint32_t kStoresAfterFlush = 8;

// Blocks that take effect at once, also for the work that is under way.
constexpr CBlockSet kUnpipelined =
    CBlockSet::Range(EBlock::ChromaKey, kChromaKeyCount) |
    CBlockSet{EBlock::Pipeline, EBlock::HeapBases, EBlock::SystemKernel, EBlock::DepthClearValue,
        EBlock::LineSmoothing, EBlock::Palette0, EBlock::Palette1, EBlock::DepthBuffer,
        EBlock::DrawingRectangle, EBlock::SamplePositions, EBlock::MonochromeFilter,
        EBlock::StencilBuffer, EBlock::HierarchicalDepth};

// Notes that from now on the counters of the bound buffers say how full the buffers are.
void MarkStreamOutputTargets(SStreamOutputState& output) {
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer) {
        // A previous target is kept only to find the buffer that has left this slot. The pointer
        // is cleared once that buffer has lost its mark, so later emissions do not unmark it
        // again.
        CSurfaceState*& previous = output.previousTargets[buffer];
        if (previous && previous != output.targets[buffer]) {
            if (CBufferResource* left = GetViewedBuffer(previous))
                left->streamOutput.isCounterWritten = false;
            previous = nullptr;
        }
        if (CBufferResource* target = GetViewedBuffer(output.targets[buffer])) {
            target->streamOutput.isCounterWritten = true;
            target->streamOutput.isFilled = false;
        }
    }
}

} // namespace

// Takes back marks on blocks whose commands equal those last sent in this batch. Only blocks in
// sentInBatch_ are compared, because lastSent_ says nothing about this batch for the others.
void CVorn6PrivateStateProcessor::DropUnchangedDirtyBlocks() {
    SStateRecord& record = *record_;
    // At the beginning of a batch nothing counts as sent.
    if (!record.HasDirtyBlocks() || !context_.GetCommandTransport()->IsFullStateSent())
        return;
    (record.dirty & record.activeBlocks & blocks_.GetComparable() & sentInBatch_)
        .ForEach([&](EBlock block) {
            // The set being walked was computed beforehand, so removing marks here does not
            // disturb the walk.
            if (blocks_.AreEqual(block, record.image, lastSent_))
                record.dirty.Remove(block);
        });
    // This comes after the comparison, so that an unpipelined block that turned out unchanged does
    // not cost a stall.
    if ((record.dirty & record.activeBlocks).HasAny(kUnpipelined) &&
        adapter_.IsSet(EAdapterFlag::StallOnUnpipelinedState))
        RequestStall();
}

// Answers 0 when the batch has its full state and no active block is dirty. EmitState makes the
// same choice from the same marks, so the marks must not change between the two calls.
uint32_t CVorn6PrivateStateProcessor::GetStateSize() {
    const bool isFull = !context_.GetCommandTransport()->IsFullStateSent();
    return isFull || record_->HasDirtyBlocks() ? BeginEmission(isFull) : 0;
}

bool CVorn6PrivateStateProcessor::EmitState(uint8_t*& cursor) {
    const bool isFull = !context_.GetCommandTransport()->IsFullStateSent();
    // With nothing to send, success still depends on having a cursor, as it does in Emit.
    return isFull || record_->HasDirtyBlocks() ? Emit(cursor, isFull) : cursor != nullptr;
}

uint32_t CVorn6PrivateStateProcessor::GetFullStateSize() {
    return BeginEmission(true);
}

// Sends everything even if the batch already has its full state.
bool CVorn6PrivateStateProcessor::EmitFullState(uint8_t*& cursor) {
    return Emit(cursor, true);
}

CStateWriter::SEmission CVorn6PrivateStateProcessor::GetEmission(bool isFull) {
    const SStateRecord& record = *record_;
    // Dirty blocks that are not active are left out here.
    CBlockSet due = record.dirty & record.activeBlocks;
    if (isFull) {
        CBlockSet all = record.activeBlocks;
        // Only the repetition is suppressed. A block that was sent once and is dirty again is
        // already in due, and adding the rest does not remove it.
        all.Remove(record.sentOnce);
        due.Add(all);
    }
    uint64_t vertexBuffers = 0;
    // The mask stays 0 when the block is not due. Otherwise a full emission names all slots, and a
    // partial one just those that changed.
    if (due.Has(EBlock::VertexBuffers))
        vertexBuffers = isFull ? kAllVertexBuffers : record.dirtyVertexBuffers;
    return {record.image, lastSent_, sentInBatch_, blocks_, due, vertexBuffers, isFull,
        context_.UsesRelocations()};
}

// The most bytes that the emission can take. All that can be sent lies in the image or in the
// staging, but for a few flushes and registers. Large blocks that are seldom sent count only where
// they may be sent, as each batch ends that much earlier.
uint32_t CVorn6PrivateStateProcessor::BeginEmission(bool isFull) {
    constexpr uint32_t kMostFlushes = 6;
    constexpr uint32_t kRegisterBytes = 128;
    constexpr uint32_t kPaletteBytes = sizeof(V6HDL::LoadPalette0) + sizeof(V6HDL::LoadPalette1);
    constexpr uint32_t kDeclarationBytes = sizeof(SStreamOutputDeclarationList);
    // Comes first, so that the size is taken from the record and the staging as this call leaves
    // them.
    PrepareEmission(isFull);
    const SStateRecord& record = *record_;
    const CCommandProcessor& commands = GetCommandProcessor();
    // The bound is the same for a partial emission as for a full one. Palettes and declarations
    // are part of the image's size, so they are subtracted here and added back below where they
    // can occur.
    uint32_t size = sizeof(SHardwareStateImage) - kPaletteBytes - kDeclarationBytes +
                    kRegisterBytes + kMostFlushes * commands.GetFlushSize() +
                    stream_->GetStagedSize();
    if (record.activeBlocks.HasAny(EBlock::Palette0, EBlock::Palette1)) [[unlikely]]
        size += kPaletteBytes;
    if (record.streamOutput.declaration) [[unlikely]]
        size += kDeclarationBytes;
    // Space for the stores is kept even when no complete flush is pending.
    if (adapter_.IsSet(EAdapterFlag::StoresAfterCompleteFlush))
        size += kStoresAfterFlush * commands.GetStoreDataSize();
    return size;
}

bool CVorn6PrivateStateProcessor::Emit(uint8_t*& cursor, bool isFull) {
    // Returns before any mark is touched, so without a cursor the dirty blocks stay due for a
    // later emission.
    if (!cursor)
        return false;
    SStateRecord& record = *record_;
    if (isFull) {
        // Must be cleared before GetEmission passes the set on, or blocks of the last batch would
        // count as sent in this one.
        sentInBatch_.Clear();
        // The last batch may have had other surface states at the same addresses.
        if (context_.UsesRelocations())
            RequestStateCacheFlush();
    }
    const CStateWriter::SEmission emission = GetEmission(isFull);
    CStateWriter writer(emission, cursor);
    SendState(writer);
    cursor = writer.GetCursor();

    // The emission holds its own copy of what was due, so the marks can now be cleared.
    record.sentOnce.Add(emission.due & kSentOnce);
    // Only active blocks lose their marks. A dirty block that belongs to the other pipeline mode
    // stays dirty until it becomes active.
    record.dirty.Remove(record.activeBlocks);
    // Only the slots that were due are cleared. If the block was not due the mask is 0, and all
    // bits stay for later.
    record.dirtyVertexBuffers &= ~emission.dueVertexBuffers;
    if (record.streamOutput.isInUse && record.pipelineMode == EPipelineMode::Render)
        MarkStreamOutputTargets(record.streamOutput);
    // From here on, emissions into this batch send only what is dirty.
    if (isFull)
        context_.GetCommandTransport()->SetFullStateSent();
    return true;
}

void CVorn6PrivateStateProcessor::SendPendingFlush(CStateWriter& writer) {
    const SFlushRequest& request = record_->flush;
    CCommandProcessor& commands = GetCommandProcessor();
    CPrivateResourceManager& manager = GetResourceManager();
    // A reference, so that each command written below moves the writer's own position.
    uint8_t*& cursor = writer.GetCursor();
    // The sequence number is stored along with the flush only while rendering; in compute mode the
    // same flags go out in a plain flush.
    if (request.storesSequence && record_->pipelineMode == EPipelineMode::Render)
        manager.WriteSecondarySequence(cursor, request.flags);
    else
        commands.WriteFlushDefault(cursor, request.flags);

    const uint32_t storeCount =
        request.isComplete && adapter_.IsSet(EAdapterFlag::StoresAfterCompleteFlush)
            ? kStoresAfterFlush
            : 0;
    constexpr uint32_t kOffset = offsetof(SCompletionRecord, secondarySequence);
    // The stores all write the current sequence number to the same place, so together they leave
    // what a single one would. With relocations the place is named by index and offset instead of
    // by address.
    for (uint32_t store = 0; store < storeCount; ++store) {
        if (context_.UsesRelocations())
            commands.WriteStoreDataRelocated(
                cursor, manager.kCompletionRecordIndex, kOffset, manager.GetCurrentSequence());
        else
            commands.WriteStoreData(cursor, manager.GetCompletionRecordAddress() + kOffset,
                manager.GetCurrentSequence());
    }
    // Resets the request to its defaults, so that the next emission does not repeat this flush.
    record_->flush = {};
}

void CVorn6PrivateStateProcessor::SendFlush(CStateWriter& writer, uint32_t flags) {
    GetCommandProcessor().WriteFlushDefault(writer.GetCursor(), flags);
}

void CVorn6PrivateStateProcessor::SendClosingFlush(CStateWriter& writer, uint32_t flags) {
    GetResourceManager().WriteEmissionSequenceFlush(writer.GetCursor(), flags);
}

bool CVorn6PrivateStateProcessor::IsClosingFlushPeriodic() const {
    constexpr uint32_t kPeriod = 16;
    // True for every sixteenth sequence number: for 32 and 48, but not for 33.
    return GetResourceManager().GetCurrentSequence() % kPeriod == 0;
}

void CVorn6PrivateStateProcessor::SendRegister(CStateWriter& writer, uint32_t reg, uint32_t value) {
    writer.Command(V6HDL::SetRegister(reg, value));
}

void CVorn6PrivateStateProcessor::SendStagedState(CStateWriter& writer) {
    // BeginEmission has counted these bytes through GetStagedSize.
    stream_->CopyStagingToBatch(writer.GetCursor());
}

} // namespace Dovr3D
