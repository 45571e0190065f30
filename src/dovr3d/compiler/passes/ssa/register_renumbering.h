// Gives the registers of a whole function new numbers, in its instructions and in the register sets
// of its blocks.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/indexed_array.h"
#include "containers/sparse_set.h"
#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

using CRegisterList = Ktl::CArray<uint32_t, CAllocator>;

// Replaces each register by the value of its class; the blocks forget what they know of registers.
// The registers that messages send at the end of the thread are appended to the list.
uint32_t ApplyRegisterClasses(CVorn4LIRControlFlowGraph& graph, std::span<CRegisterClass> classes,
    CRegisterList& endOfThreadRegisters);
// Replaces the registers of one set by the values of their classes.
uint32_t ApplyRegisterClasses(CRegisterSet& registers, std::span<CRegisterClass> classes);

// Gives fresh numbers to the registers that an instruction writes for its own use alone, where one
// of them is in the set.
void RenameAuxiliaryResults(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols,
    const Ktl::CSparseSet<CAllocator>& registers);

// Register r becomes map[r], or 0 past the map's end. The blocks lose their register sets.
void RenumberRegisters(CVorn4LIRControlFlowGraph& graph, const CRegisterList& map);

} // namespace Dovr3D
