// Moves what a loop would compute anew in each pass, with the same result, in front of the loop.
//
// In SSA form, with the mapping table, the block summaries, the liveness and the register pressure
// up to date. A value that leaves a loop occupies its register all through it, so only as many
// leave as the budget allows.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

// Sets `changed` when something moved, and never clears it: the liveness is then stale.
uint32_t HoistLoopInvariantCode(CVorn4LIRControlFlowGraph& graph, uint32_t registerBudget,
    CVorn4ShaderSymbolTable& symbols, bool& changed);

} // namespace Dovr3D
