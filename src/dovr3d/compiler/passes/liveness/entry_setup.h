// What the passes put in front of a function's code.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

// Defines each register that is read before it is written, so that every value has a beginning. The
// payload's registers are the first ones of each kind and have their values already.
uint32_t InitializeUndefinedRegisters(
    CVorn4LIRControlFlowGraph& graph, uint32_t payloadRegisterCount, uint32_t payloadFlagCount);

// Computes where the thread's scratch memory begins, into the symbol table's register for it.
uint32_t InsertScratchPointerRecalculation(
    CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
