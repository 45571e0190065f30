// Puts phis where the values of a register meet: the first step into SSA form. The second one,
// RenameRegisters, gives them their values.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/ssa/phi_instruction.h"

namespace Dovr3D {

class CVorn4LIRBasicBlock;
class CVorn4LIRControlFlowGraph;

// Only registers that liveness found alive get a phi. A call counts as a write of each register
// that has a name in the register map of the function called.
uint32_t PlacePhis(CVorn4LIRControlFlowGraph& graph, uint32_t registerCount);

// Adds a phi at the function's entry for a register that its callers hand in, with one value for
// each call. The driver adds these phis before PlacePhis.
uint32_t AddEntryPhi(
    CVorn4LIRControlFlowGraph& graph, EPhiOpcode opcode, uint32_t reg, uint32_t callSiteCount);

// Puts the phi in front of the block's other instructions. Releases it when memory runs out.
uint32_t InsertPhi(CVorn4LIRBasicBlock& block, CVorn4PhiInstruction* phi);

} // namespace Dovr3D
