// Takes a function out of SSA form: the result and the sources of each phi become one register.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/simplify/copy_widening.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

// Unites their classes and removes the phis. Nothing tests whether the registers are alive at the
// same time: phi isolation has seen to it.
//
// The value of a class is the register that stands for it, one below the first virtual register if
// the class has one. `values` holds those that are in use; a value that gives way is taken out.
uint32_t CoalescePhiWebs(CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols,
    std::span<CRegisterClass> classes, CRegisterSet& values);

// Calls hand the mask of living pixels over by copies, and a second call in another branch would
// begin with the mask from before the first. So if a subroutine discards, all forms of the mask
// become one register. After the phis have gone.
uint32_t CoalescePixelMasks(const CKernelFunctions& functions,
    const CVorn4ShaderSymbolTable& symbols, std::span<CRegisterClass> classes,
    CRegisterSet& values);

} // namespace Dovr3D
