// Gives each write of a register a number of its own and redirects the reads: with the phis in
// place, this brings a function into SSA form.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CValueChannels;
class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

// `registerCount` is the number of old registers; new ones come from the symbol table. Copies
// vanish: their readers read the copied register. The blocks lose their register sets, which hold
// old numbers.
//
// Functions hand registers to each other under fixed names. A call gives the phis at the entry of
// the function called their value for this call. From there on the caller finds what the function
// left behind under the names of its register map; in the function itself the last write before the
// exit gets that name. Each register is handed over in its own `channels`.
uint32_t RenameRegisters(CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth,
    uint32_t registerCount, const CValueChannels& channels, CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
