// Puts phis where the values of a register meet: the first step into SSA form. The second one,
// RenameRegisters, gives them their values.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/ssa/phi_instruction.h"

namespace Dovr3D {

class CVorn4LIRBasicBlock;
class CVorn4LIRControlFlowGraph;

// Only registers that liveness found alive get a phi. A call writes all that the register map of
// the function called gives a name.
uint32_t PlacePhis(CVorn4LIRControlFlowGraph& graph, uint32_t registerCount);

// A phi at the function's entry for a register that its callers hand in, with one value for each
// call. The driver adds them before PlacePhis.
uint32_t AddEntryPhi(
    CVorn4LIRControlFlowGraph& graph, EPhiOpcode opcode, uint32_t reg, uint32_t callSiteCount);

// In front of the block's other instructions. Releases the phi when memory runs out.
uint32_t InsertPhi(CVorn4LIRBasicBlock& block, CVorn4PhiInstruction* phi);

} // namespace Dovr3D
