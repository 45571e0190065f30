// A plane that is bound for a media kernel, and its surface state on the way to the GPU.
#pragma once

#include <cstdint>

#include "media/hw/common/surface_format.h"
#include "media/hw/common/surface_state.h"
#include "media/os/command_buffer.h"

namespace Media {

// A plane names its allocation by handle, so that it can go into one batch after another.
struct SBoundPlane {
    SurfaceState state{};
    D3DKMT_HANDLE allocation = 0;
    uint32_t offset = 0;
    EPlaneKind kind = EPlaneKind::Whole;
    bool isMediaForm = false;
    bool isWritten = false;
};

// ---- From generation 6 on tables and states travel as records, which the kernel-mode driver puts
// into the tail of the command buffer. Places in the tail are in bytes, and multiples of the
// records' unit.

// Writes a table whose entries have states that stand in a row.
void StageTableOfStates(
    CCommandBuffer& commands, uint32_t table, uint32_t entryCount, uint32_t firstState);
// The two words that generation 6 has no use for run as idle commands.
void StagePlane(CCommandBuffer& commands, const SBoundPlane& plane, uint32_t place);

// Writes a plane before generation 6, where the state itself names its allocation.
void StagePlaneOfVorn5(CCommandBuffer& commands, const SBoundPlane& plane);

// Writes a plane on generation 7.5 straight into the reserved tail, which has room for it, with a
// patch entry.
void WritePlaneIntoTail(
    CCommandBuffer& commands, const SBoundPlane& plane, uint32_t place, uint32_t driverId);

} // namespace Media
