// Takes a function out of SSA form: the result and the sources of each phi become one register.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/simplify/copy_widening.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

// Unites the classes of each phi's registers and removes the phis. Nothing tests whether the
// registers are alive at the same time: phi isolation has seen to it.
//
// The value of a class is the register that stands for it; it is one below the first virtual
// register if the class has such a register. `values` holds the values that are in use; one that
// gives way is taken out.
uint32_t CoalescePhiWebs(CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols,
    std::span<CRegisterClass> classes, CRegisterSet& values);

// Makes all forms of the mask of living pixels one register if a subroutine discards. Calls hand
// the mask over by copies, and a second call in another branch would begin with the mask from
// before the first. To be called when the phis have gone.
uint32_t CoalescePixelMasks(const CKernelFunctions& functions,
    const CVorn4ShaderSymbolTable& symbols, std::span<CRegisterClass> classes,
    CRegisterSet& values);

} // namespace Dovr3D
