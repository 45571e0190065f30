// Puts phis where the values of a register meet: the first step into SSA form. The second one,
// RenameRegisters, gives them their values.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/ssa/phi_instruction.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// A call writes whatever the function called may write. Only registers that liveness found alive
// get a phi.
uint32_t PlacePhis(CVorn4LIRControlFlowGraph& graph, uint32_t registerCount);

// A phi at the function's entry for a register that its callers hand in, with one value for each
// call. The driver adds them before PlacePhis.
uint32_t AddEntryPhi(
    CVorn4LIRControlFlowGraph& graph, EPhiOpcode opcode, uint32_t reg, uint32_t callSiteCount);

} // namespace Dovr3D
