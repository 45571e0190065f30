#include "media/hw/common/binding_table_set.h"

#include <algorithm>

#include "commands/vorn5_media.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::StagedBinding;

constexpr uint32_t kUnit = V6HDL::StagedTable::kOffsetUnit;
constexpr uint32_t kPageSize = 4096;

// Before generation 6 the state itself tells the kernel-mode driver which plane it is.
SBoundPlane MarkPlane(SBoundPlane plane) {
    plane.state.Set(
        plane.isMediaForm ? Field<EPlaneKind>{0, 4, 3} : Field<EPlaneKind>{3, 2, 1}, plane.kind);
    return plane;
}

} // namespace

MediaBindingTableSet::SSizes MediaBindingTableSet::SSizes::Clamped() const {
    return {std::clamp(tables, 1u, 16u), std::clamp(slots, 16u, 64u), std::clamp(entries, 4u, 64u)};
}

bool MediaBindingTableSet::Create(SSizes sizes) {
    Reset();
    const bool isCreated =
        entries_.Allocate(sizes.tables * sizes.entries) && slots_.Allocate(sizes.slots);
    sizes_ = isCreated ? sizes : SSizes{0, 0, 0};
    return isCreated;
}

int32_t MediaBindingTableSet::AllocateBindingTable() {
    if (tablesUsed_ == sizes_.tables)
        return -1;
    std::ranges::fill(GetTable(tablesUsed_), StagedBinding{});
    return tablesUsed_++;
}

int32_t MediaBindingTableSet::AllocateSurfaceStateSlot(const SBoundPlane& plane) {
    if (slotsUsed_ == sizes_.slots)
        return -1;
    slots_[slotsUsed_] = plane;
    return slotsUsed_++;
}

bool MediaBindingTableSet::SetBindingTableEntry(uint32_t table, uint32_t entry, uint32_t slot) {
    if (table >= tablesUsed_ || entry >= sizes_.entries || slot >= slotsUsed_)
        return false;
    StagedBinding& binding = GetTable(table)[entry];
    binding.Set(binding.kValid, true);
    binding.Set(binding.kHasState, true);
    binding.Set(binding.kMediaForm, slots_[slot].isMediaForm);
    binding.Set(binding.kOffsetInUnits, GetSlotBase() + slot);
    return true;
}

uint32_t MediaBindingTableSet::GetTableOffset(uint32_t table) const {
    return table * ((sizes_.entries * sizeof(StagedBinding) + kUnit - 1) & ~(kUnit - 1));
}

uint32_t MediaBindingTableSet::GetAreaSize(uint32_t slots, uint32_t slotBytes) const {
    return (GetTableOffset(sizes_.tables) + slots * slotBytes + kPageSize - 1) & ~(kPageSize - 1);
}

void MediaBindingTableSet::Stage(CCommandBuffer& commands) const {
    const bool isVorn5 = commands.GetDevice().GetGeneration() < Dovr3D::kGeneration6;
    for (uint32_t table = 0; table < tablesUsed_; ++table) {
        if (isVorn5) {
            V6HDL::Vorn5::StagedTable record;
            record.Set(record.kEntryCount, sizes_.entries);
            record.Set(record.kOffset, GetTableOffset(table));
            commands.Write(record);
        } else {
            V6HDL::StagedMediaTable record;
            record.Set(record.kEntryCount, sizes_.entries);
            record.Set(record.kOffsetInUnits, GetTableOffset(table) / kUnit);
            commands.Write(record);
        }
        const std::span bindings = GetTable(table);
        commands.WriteBytes(bindings.data(), bindings.size_bytes());
        for (const StagedBinding binding : bindings) {
            if (!binding.Get(binding.kHasState))
                continue;
            if (isVorn5)
                StagePlaneOfVorn5(commands, MarkPlane(GetPlane(binding)));
            else
                StagePlane(
                    commands, GetPlane(binding), binding.Get(binding.kOffsetInUnits) * kUnit);
        }
    }
}

void MediaBindingTableSet::WriteIntoTail(CCommandBuffer& commands, uint32_t driverId) const {
    const std::span<uint8_t> tail = commands.GetTail();
    if (tail.size() < (GetSlotBase() + slotsUsed_) * kUnit)
        return commands.Fail();
    for (uint32_t table = 0; table < tablesUsed_; ++table)
        std::memcpy(
            &tail[GetTableOffset(table)], GetTable(table).data(), GetTable(table).size_bytes());
    for (uint32_t slot = 0; slot < slotsUsed_; ++slot)
        WritePlaneIntoTail(commands, slots_[slot], (GetSlotBase() + slot) * kUnit, driverId);
}

std::span<StagedBinding> MediaBindingTableSet::GetTable(uint32_t table) const {
    return {entries_.data() + table * sizes_.entries, sizes_.entries};
}

uint32_t MediaBindingTableSet::GetSlotBase() const {
    return GetTableOffset(sizes_.tables) / kUnit;
}

const SBoundPlane& MediaBindingTableSet::GetPlane(StagedBinding binding) const {
    return slots_[binding.Get(binding.kOffsetInUnits) - GetSlotBase()];
}

} // namespace Media
