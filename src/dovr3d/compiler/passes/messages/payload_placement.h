// Gives the messages of generation 6 their registers, which are none of the general ones, and has
// the instructions that compute a payload write it there themselves, where nobody else needs it.
//
// In SSA form, with the mapping table, the liveness and the post-dominators up to date.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4EURegisterAllocator;
class CVorn4LIRControlFlowGraph;

struct SPayloadPlacementOptions {
    uint32_t registerCount = 0;
    uint32_t simdWidth = 8;
    uint32_t messageRegisterCount = 0;
    // Values may have to be spilled, which takes messages of its own: the kernel must be finished
    // whatever it takes, and no rebuild has been asked for.
    bool leavesRoomForSpills = false;
};

uint32_t PlaceMessagePayloads(CVorn4LIRControlFlowGraph& graph,
    const SPayloadPlacementOptions& options, CVorn4EURegisterAllocator& messageRegisters);

} // namespace Dovr3D
