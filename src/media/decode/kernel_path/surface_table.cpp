/*
 * Collects the surfaces of a picture by number and writes them into a batch as binding tables and
 * surface states. The Set methods only fill the entries; WriteStates later adds the allocations,
 * which belong to one batch. An entry keeps a pointer to its resource, so the resource must live
 * until the states are written.
 */
#include "media/decode/kernel_path/surface_table.h"

#include "commands/hardware_formats.h"

namespace Media {

using namespace V6HDL::Vorn5;

void CSurfaceTable::SetPlane(
    uint32_t number, const MediaOsResource& surface, uint32_t plane, uint32_t boundaryMode) {
    if (plane >= planeCount_)
        return;
    // The state counts units of 4 bytes. At a width of 720, luma has 180 units; chroma has 90 as a
    // plane of its own, but 180 when interleaved.
    const uint32_t bytes = picture_.codedWidth / (plane && planeCount_ == 3 ? 2 : 1);
    // SetRows replaces the whole entry, so the other fields can only be set after it.
    SetRows(number, surface, (bytes + 3) / 4, picture_.codedHeight / (plane ? 2 : 1), false);
    SState& state = entries_[number].state;
    state.Set(state.kPlane, 1 + plane);
    state.Set(state.kBoundaryMode, boundaryMode);
    if (plane && planeCount_ == 2)
        state.Set(state.kFormat, V6HDL::HardwareFormat::kR16Uint);
}

void CSurfaceTable::SetTarget(uint32_t first, const MediaOsResource& surface, bool asFrame) {
    for (uint32_t plane = 0; plane < planeCount_; ++plane) {
        SetPlane(first + plane, surface, plane);
        entries_[first + plane].isWritten = true;
        SState& state = entries_[first + plane].state;
        state.Set(state.kIsWritten, true);
        if (picture_.IsField() && !asFrame) {
            state.Set(state.kIsField, true);
            state.Set(state.kIsBottomField, picture_.IsBottomField());
            // A field has every other row, and halving fits the stored form: 479 / 2 = 239, which
            // is 240 - 1.
            state.Set(state.kHeightMinusOne, state.Get(state.kHeightMinusOne) / 2);
        }
    }
}

void CSurfaceTable::SetRows(uint32_t number, const MediaOsResource& buffer, uint32_t width,
    uint32_t height, bool isWritten) {
    SState state;
    state.Set(state.kWidthMinusOne, width - 1);
    state.Set(state.kHeightMinusOne, height - 1);
    entries_[number] = {state, &buffer, isWritten};
}

void CSurfaceTable::SetWords(uint32_t number, const MediaOsResource& buffer, uint32_t count) {
    // The count must be at least 1, or this wraps around. For 1000 words the last is 999 = 7 * 128
    // + 103: width 103, height 7, depth 0.
    const uint32_t last = count - 1;
    SState state;
    state.Set(state.kType, state.kBuffer);
    state.Set(state.kFormat, V6HDL::HardwareFormat::kR32Uint);
    state.Set(state.kWidthMinusOne, last & 0x7F);
    state.Set(state.kHeightMinusOne, last >> 7);
    state.Set(state.kDepthMinusOne, last >> 20);
    entries_[number] = {state, &buffer, false};
}

void CSurfaceTable::WriteTable(CCommandBuffer& commands, const SBindingTable& table) {
    // The binding tables take the room before the states.
    constexpr uint32_t kFirstStateInUnits = 10;
    StagedDecodeTable header;
    header.Set(header.kOffsetInUnits, table.offsetInUnits);
    header.Set(header.kEntryCount, table.surfaces.size());
    commands.Write(header);
    for (uint32_t i = 0; i < table.surfaces.size(); ++i) {
        StagedEntry entry;
        // Each mask has one bit for an entry.
        entry.Set(entry.kIsPresent, table.present >> i & 1);
        entry.Set(entry.kIsUsed, table.used >> i & 1);
        entry.Set(entry.kStateInUnits, kFirstStateInUnits + table.surfaces[i]);
        commands.Write(entry);
    }
}

void CSurfaceTable::WriteStates(CCommandBuffer& commands, uint32_t first, uint32_t count) const {
    for (SEntry entry : std::span(entries_).subspan(first, count)) {
        // The entry is a copy, so the allocation isn't kept for other batches. Unset entries are
        // written as well, which keeps later states in their places.
        if (entry.resource)
            entry.state.Set(
                SState::kAllocation, commands.AddResource(*entry.resource, entry.isWritten));
        commands.Write(entry.state);
    }
}

} // namespace Media
