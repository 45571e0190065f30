/*
 * Keeps a stream of chunks and one reusable view for each pair of stage and slot. SetConstants
 * takes a new piece from the stream for each upload, points the view at it and passes the binding
 * on to the resource manager and the state processor. A view is made only after its stream, so a
 * slot with a view also has a stream, and the other methods test the view alone.
 */
#include "dovr3d/runtime/resources/constant_buffer_stream.h"

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "services/block_copy.h"

namespace Dovr3D {

namespace {

// Kernels push and read constants in pairs.
constexpr uint32_t kPieceAlignment = 2 * CConstantBufferState::kConstantSize;

} // namespace

CPrivateConstantBufferStream::~CPrivateConstantBufferStream() {
    // Does nothing more when ReleaseSlots has already run, since the slots are then empty and the
    // state processor is not touched.
    ReleaseSlots();
}

void CPrivateConstantBufferStream::ReleaseSlots() {
    for (auto& stage : slots_) {
        for (SSlot& slot : stage) {
            if (slot.view)
                context_.GetStateProcessor()->DestroySurfaceState(slot.view);
            SafeRelease(slot.stream);
            slot = {};
        }
    }
}

uint32_t CPrivateConstantBufferStream::Prepare(SSlot& slot) {
    // A stream may be left from an earlier try in which only the view failed; it is used again.
    if (!slot.stream) {
        const uint32_t result = CResourceStreamManager::Create(
            EPrivateBufferKind::Constants, kChunkSize, *context_.GetResourceManager(), slot.stream);
        if (!Succeeded(result))
            return result;
    }
    CConstantBufferState* view;
    if (Succeeded(CConstantBufferState::Create(0, 0, nullptr, view)) &&
        context_.GetStateProcessor()->CreateSurfaceState(*view))
        slot.view = view;
    // Gives up this method's own reference, whether or not the view was kept.
    SafeRelease(view);
    return slot.view ? kSuccess : kOutOfMemory;
}

uint32_t CPrivateConstantBufferStream::SetConstants(
    EShaderStage stage, uint32_t slotIndex, const void* data, uint32_t count, void** copy) {
    const auto stageIndex = static_cast<uint32_t>(stage);
    if (stageIndex >= CConstantBufferState::kStageCount || slotIndex >= kSlotCount)
        return kInvalidRequest;
    SSlot& slot = slots_[stageIndex][slotIndex];

    SStreamPiece piece;
    // A chunk holds 0x80000 / 16 = 32768 constants. With 0 or more than that, no piece is taken
    // and the code below unbinds the slot.
    if (count && count <= kChunkSize / CConstantBufferState::kConstantSize) {
        const uint32_t size = count * CConstantBufferState::kConstantSize;
        uint32_t result = slot.view ? kSuccess : Prepare(slot);
        if (Succeeded(result))
            result = slot.stream->Allocate(size, kPieceAlignment, piece);
        if (!Succeeded(result))
            return result;
        if (data)
            FastMemCopy(piece.data, data, size);

        // The view holds a reference to the chunk it points into, and lets go of the one before.
        SetReference(slot.view->resource, piece.chunk);
        slot.view->offset = piece.offset;
        slot.view->extent = slot.view->stageSize[stageIndex] = count;
        slot.view->changed = true;
    }
    if (copy)
        *copy = piece.data;

    slot.isBound = piece.chunk;
    context_.GetResourceManager()->SetConstantBufferBinding(slotIndex, piece.chunk);
    context_.GetStateProcessor()->SetStageConstantBuffer(
        slot.isBound ? slot.view : nullptr, stage, slotIndex);
    return kSuccess;
}

bool CPrivateConstantBufferStream::ReclaimUnboundChunks() {
    bool hasRetired = false;
    for (auto& stage : slots_) {
        for (SSlot& slot : stage) {
            // A bound slot keeps its chunk, as coming draws may still read it. The test of the
            // view also guards the use of the stream.
            if (slot.isBound || !slot.view || !slot.stream->RetireChunk())
                continue;
            // Otherwise the view's reference would keep the retired chunk alive.
            SafeRelease(slot.view->resource);
            hasRetired = true;
        }
    }
    return hasRetired;
}

} // namespace Dovr3D
