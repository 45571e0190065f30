/*
 * Hands out room for state and remembers which surfaces are already written. Room comes from a
 * heap block for each kind, or, for binding tables and surface states under relocations, from the
 * staging buffer, while batchArea_ counts out the offsets they will have in the batch. BindSurface
 * reuses a written surface as long as its stamp matches the generation of the surface pool and its
 * contents are equal. Initialize must run before anything is staged, and OnNewBatch at each new
 * batch, since it drops both the staging and the offsets.
 */
#include "dovr3d/runtime/state/streams/state_stream.h"

#include <algorithm>
#include <cstring>

#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {
namespace {

using V6HDL::StagedSurface;
using V6HDL::StagedTable;

constexpr uint32_t kStateAlignment = 64;
constexpr uint32_t kStateBlockSize = 4096;
constexpr uint32_t kConstantBlockSize = 8192;
constexpr uint32_t kSurfaceBlockSize = 7168;
// More bytes than the fullest tables of all stages need together.
constexpr uint32_t kStagingSize = 0x10000;
constexpr uint32_t kMostTableEntries = 256;

// BindSurface compares an encoded surface with these words byte by byte, and WriteSurfaceState
// copies it into them whole.
static_assert(sizeof(CSurfaceState::SWrittenSurface::words) == sizeof(V6HDL::EncodedSurface));

} // namespace

CStateProcessorStream::CStateProcessorStream(CVorn6PrivateStateProcessor& owner)
    : owner_(owner), memory_(owner.GetCache().GetMemoryManager()),
      usesRelocations_(owner.GetContext().UsesRelocations()),
      nullSurface_(owner.BuildSurfaceState(nullptr, false, EDrawMode::Ordinary)),
      batchArea_(CPrivateCommandTransport::kFirstStateAreaSize) {
    for (uint32_t index = 0; index < supplies_.size(); ++index) {
        const auto kind = static_cast<EKind>(index);
        // The comparisons rest on the order of EKind: the stages' surfaces come last and their
        // constants just before. Samplers fall into the smallest size.
        supplies_[index].blockSize = kind >= EKind::Surfaces    ? kSurfaceBlockSize
                                     : kind >= EKind::Constants ? kConstantBlockSize
                                                                : kStateBlockSize;
    }
}

CStateProcessorStream::~CStateProcessorStream() {
    for (SSupply& supply : supplies_)
        memory_.Free(supply.block);
}

uint32_t CStateProcessorStream::Initialize() {
    if (!usesRelocations_)
        return kSuccess;
    if (!staging_.Allocate(kStagingSize, V6HDL::SurfaceState::kAlignment))
        return kOutOfMemory;
    // The stage has no effect here, because staged surfaces do not come from the supply of a
    // stage.
    return WriteSurfaceState(EShaderStage::Vertex, nullSurface_, writtenNullSurface_);
}

void CStateProcessorStream::CopyStagingToBatch(uint8_t*& cursor) {
    // The caller must have GetStagedSize bytes free at the cursor. The batch area is not reset, so
    // what is staged later in the same batch gets offsets behind these.
    if (const uint32_t size = GetStagedSize()) {
        std::memcpy(cursor, staging_.GetData(), size);
        cursor += size;
        staging_.Clear();
    }
}

void CStateProcessorStream::OnNewBatch() {
    if (!usesRelocations_)
        return;
    // The pool is invalidated before the null surface is written, so that its stamp is of the
    // generation that holds from now on.
    memory_.InvalidatePool(EStatePool::Surfaces);
    batchArea_.Reset();
    staging_.Clear();
    // If this fails, whoever needs the null surface finds out.
    WriteSurfaceState(EShaderStage::Vertex, nullSurface_, writtenNullSurface_);
}

bool CStateProcessorStream::ReleaseUnusedStateBlocks() {
    bool hasReleased = false;
    for (SSupply& supply : supplies_) {
        // A kind is unused when BeginKind was called for it and no allocation has followed.
        if (supply.block && !supply.isUsed) {
            memory_.Free(supply.block);
            hasReleased = true;
        }
    }
    return hasReleased;
}

uint32_t CStateProcessorStream::AllocateIndirectState(
    EKind kind, uint32_t size, SStateSpace& space) {
    SSupply& supply = GetSupply(kind);
    space.data = supply.block ? supply.block->AllocateAligned(size, kStateAlignment) : nullptr;
    if (!space.data) {
        // What the old block holds stays where it is for as long as the heap lives.
        memory_.Free(supply.block);
        // A request of 5000 bytes raises a size of 4096 to 5056, the next multiple of 64. Later
        // blocks of this kind keep the larger size.
        supply.blockSize = std::max(supply.blockSize, Ktl::Align(size, kStateAlignment));
        const EStatePool pool =
            kind >= EKind::Surfaces ? EStatePool::Surfaces : EStatePool::Dynamic;
        const uint32_t result =
            memory_.Allocate(pool, supply.blockSize, kStateAlignment, supply.block);
        if (!Succeeded(result))
            return result;
        space.data = supply.block->AllocateAligned(size, kStateAlignment);
        if (!space.data)
            return kInvalidRequest;
    }
    // A state 128 bytes into a block that lies at 8192 in the heap gets the offset 8320.
    space.offset = supply.block->GetHeapOffset() +
                   static_cast<uint32_t>(space.data - supply.block->GetCpuAddress());
    // Undoes BeginKind, so that ReleaseUnusedStateBlocks leaves this block alone.
    supply.isUsed = true;
    return kSuccess;
}

// The data begins with room for a record only where records are staged.
uint32_t CStateProcessorStream::AllocateSurfaceState(
    EShaderStage stage, uint32_t recordSize, uint32_t size, SStateSpace& space) {
    if (!usesRelocations_)
        return AllocateIndirectState(Nth(EKind::Surfaces, stage), size, space);
    // The staging is checked first, so that a lack of room there takes nothing from the batch
    // area. The area is charged for the state alone, the staging for the record as well.
    if (recordSize + size > staging_.GetAvailableSize() ||
        !batchArea_.Allocate(size, V6HDL::SurfaceState::kAlignment, space.offset))
        return kHeapFull | kOutOfBatchSpace;
    space.data = static_cast<uint8_t*>(staging_.Allocate(recordSize + size));
    return kSuccess;
}

uint32_t CStateProcessorStream::AllocateBindingTable(
    EShaderStage stage, uint32_t entryCount, SBindingTableSpace& table) {
    if (entryCount > kMostTableEntries)
        return kInvalidRequest;
    const uint32_t size = entryCount * sizeof(uint32_t);
    const uint32_t result = AllocateSurfaceState(stage, StagedTable::kBytes, size, table);
    if (!Succeeded(result))
        return result;
    if (usesRelocations_) {
        StagedTable record;
        record.Set(StagedTable::kOffsetInUnits, table.offset / StagedTable::kOffsetUnit);
        record.Set(StagedTable::kEntryCount, entryCount);
        // The data moves on behind the record, so that BindSurface can count entries from its
        // start in both modes.
        table.data = V6HDL::Emit(table.data, record);
    }
    // The room may hold old contents, and an entry that nobody sets must read as 0.
    std::memset(table.data, 0, size);
    table.stage = stage;
    table.entryCount = entryCount;
    return kSuccess;
}

uint32_t CStateProcessorStream::WriteSurfaceState(EShaderStage stage,
    const V6HDL::EncodedSurface& surface, CSurfaceState::SWrittenSurface& written) {
    SStateSpace space;
    const uint32_t result =
        AllocateSurfaceState(stage, StagedSurface::kBytes, V6HDL::SurfaceState::kBytes, space);
    if (!Succeeded(result))
        return result;
    if (usesRelocations_) {
        // The offset goes into a copy of the header. The surface that was passed in stays as it
        // was, so that a later comparison does not depend on where it was written.
        StagedSurface record = surface.header;
        record.Set(StagedSurface::kOffsetInUnits, space.offset / StagedSurface::kOffsetUnit);
        space.data = V6HDL::Emit(space.data, record);
    }
    V6HDL::Emit(space.data, surface.state);
    written.stamp = memory_.GetGeneration(EStatePool::Surfaces);
    written.offset = space.offset;
    std::memcpy(written.words, &surface, sizeof surface);
    return kSuccess;
}

uint32_t CStateProcessorStream::BindSurface(const SBindingTableSpace& table, uint32_t entry,
    const V6HDL::EncodedSurface& surface, CSurfaceState::SWrittenSurface& written) {
    if (entry >= table.entryCount)
        return kInvalidRequest;
    // Equal contents alone are not enough: after the pool's generation has changed, the stored
    // offset no longer counts.
    if (written.stamp != memory_.GetGeneration(EStatePool::Surfaces) ||
        std::memcmp(written.words, &surface, sizeof surface) != 0) {
        const uint32_t result = WriteSurfaceState(table.stage, surface, written);
        if (!Succeeded(result))
            return result;
    }
    // The table is held as bytes; entry 3 begins at byte 12.
    std::memcpy(table.data + entry * sizeof(uint32_t), &written.offset, sizeof(uint32_t));
    return kSuccess;
}

} // namespace Dovr3D
