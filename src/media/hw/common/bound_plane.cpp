#include "media/hw/common/bound_plane.h"

#include "commands/media_pipeline.h"

namespace Media {

using namespace V6HDL;

namespace {

uint32_t GetAddressWord(const SBoundPlane& plane) {
    return plane.isMediaForm ? 0 : 1;
}

} // namespace

void StageTableOfStates(
    CCommandBuffer& commands, uint32_t table, uint32_t entryCount, uint32_t firstState) {
    StagedMediaTable record;
    record.Set(record.kOffsetInUnits, table / record.kOffsetUnit);
    record.Set(record.kEntryCount, entryCount);
    commands.Write(record);
    for (uint32_t entry = 0; entry < entryCount; ++entry)
        commands.Write(firstState + entry * record.kOffsetUnit);
}

void StagePlane(CCommandBuffer& commands, const SBoundPlane& plane, uint32_t place) {
    StagedMediaSurface record;
    record.Set(record.kOffsetInUnits, place / StagedTable::kOffsetUnit);
    record.Set(record.kAllocation, commands.AddAllocation(plane.allocation, plane.isWritten));
    record.Set(record.kOffsetInAllocation, plane.offset);
    record.Set(record.kWritten, plane.isWritten);
    record.Set(record.kPlane, EPlane{uint32_t(plane.kind)});
    record.Set(record.kMediaForm, plane.isMediaForm);
    commands.Write(record, plane.state);
}

void StagePlaneOfVorn5(CCommandBuffer& commands, const SBoundPlane& plane) {
    constexpr uint32_t kStateBytes = 24;
    SurfaceState state = plane.state;
    state.Set(Field<>{GetAddressWord(plane), 31, 16},
        commands.AddAllocation(plane.allocation, plane.isWritten));
    commands.WriteBytes(&state, kStateBytes);
}

void WritePlaneIntoTail(
    CCommandBuffer& commands, const SBoundPlane& plane, uint32_t place, uint32_t driverId) {
    Emit(&commands.GetTail()[place], plane.state);
    commands.AddPatchLocation(commands.AddAllocation(plane.allocation, plane.isWritten),
        plane.offset, commands.GetTailOffset() + place + 4 * GetAddressWord(plane), driverId);
}

} // namespace Media
