// The binding tables and surface states of one pass.
//
// They are collected here and travel in the batch: the kernel-mode driver puts them into the tail
// of the command buffer, the tables first. The set keeps allocation handles and names them in
// whichever batch it is written to, so it can be written again after a submission.
#pragma once

#include <cstdint>

#include "commands/media_pipeline.h"
#include "media/hw/common/bound_plane.h"

namespace Media {

class MediaBindingTableSet {
public:
    struct SSizes {
        uint32_t tables = 16;
        uint32_t slots = 32;
        uint32_t entries = 16;

        // The sizes, brought within the renderers' limits.
        SSizes Clamped() const;
    };

    // False when memory ran out.
    bool Create(SSizes sizes);
    const SSizes& GetSizes() const { return sizes_; }

    // To be called before each pass.
    void Reset() { tablesUsed_ = slotsUsed_ = 0; }

    // Both functions answer -1 when all tables, or all slots for surface states, are taken. A new
    // table is empty.
    int32_t AllocateBindingTable();
    int32_t AllocateSurfaceStateSlot(const SBoundPlane& plane);
    // False for a table or slot that has not been allocated, and an entry beyond the table.
    bool SetBindingTableEntry(uint32_t table, uint32_t entry, uint32_t slot);

    // The table's offset as a descriptor names it.
    uint32_t GetTableOffset(uint32_t table) const;
    uint32_t GetSlotsUsed() const { return slotsUsed_; }
    // How much of the tail the tables and so many states of this size need, in whole pages.
    uint32_t GetAreaSize(uint32_t slots, uint32_t slotBytes) const;

    // Writes tables and states as records among the commands, in the form of the device's
    // generation.
    void Stage(CCommandBuffer& commands) const;
    // Writes tables and states straight into the reserved tail, with a patch entry for each state.
    void WriteIntoTail(CCommandBuffer& commands, uint32_t driverId) const;

private:
    std::span<V6HDL::StagedBinding> GetTable(uint32_t table) const;
    uint32_t GetSlotBase() const;
    const SBoundPlane& GetPlane(V6HDL::StagedBinding binding) const;

    SSizes sizes_{0, 0, 0};
    uint32_t tablesUsed_ = 0;
    uint32_t slotsUsed_ = 0;
    CHeapArray<V6HDL::StagedBinding> entries_;
    CHeapArray<SBoundPlane> slots_;
};

} // namespace Media
