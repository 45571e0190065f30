// After a partial write, whoever reads components that the write kept reads them from its result.
// The old value then ends there, and both can share a register.
//
// In SSA form, with the immediate dominators and passState.block of every instruction up to date.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// `written` holds the registers whose writers the walk has passed. One set, empty at first, serves
// all functions of the kernel, which are visited from the last to the first.
uint32_t RedirectReadersAfterPartialWrite(CVorn4LIRControlFlowGraph& graph, CRegisterSet& written);

} // namespace Dovr3D
