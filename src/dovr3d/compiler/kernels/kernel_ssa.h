// Brings all functions of a kernel into SSA form and out of it again. Registers that one function
// writes and another one uses keep a name on which callers and callee agree.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/ssa/register_renumbering.h"

namespace Dovr3D {

class CVorn4KernelFunctionList;
class CVorn4ShaderSymbolTable;

// Needs the dominance frontiers, the liveness and the register summaries. New registers come from
// the symbol table; the functions' register sets, which speak of the old ones, are empty
// afterwards.
uint32_t BuildSSAForm(CVorn4KernelFunctionList& kernel, uint32_t simdWidth, uint32_t registerCount,
    CVorn4ShaderSymbolTable& symbols);

// `classes` has one class for each register, at first each a group of its own; afterwards the
// registers that phis brought together are one group. The values number the groups that are in use
// without gaps: payload registers keep their numbers, and the symbol table's renumbering counter is
// the number of all. Needs the register summaries.
uint32_t LeaveSSAForm(CVorn4KernelFunctionList& kernel, CVorn4ShaderSymbolTable& symbols,
    std::span<CRegisterClass> classes);

// Replaces each register by the value of its class, in the code and in the functions' sets. The
// registers that messages send at the end of the thread are appended to the list.
uint32_t ApplyRegisterClasses(CVorn4KernelFunctionList& kernel, std::span<CRegisterClass> classes,
    CRegisterList& endOfThreadRegisters);

} // namespace Dovr3D
