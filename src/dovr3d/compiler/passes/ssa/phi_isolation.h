// Gives each phi registers of its own, so that its result and its sources can share one register in
// the end whatever else is alive: the values come in through copies at the ends of the
// predecessors, and the result leaves through a copy behind the phi.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

// Inserts the copies around the phis. `simdWidth` is that of the dispatch. No later pass may
// replace these copies by the values that they copy. SplitLoopEndCopies must follow.
uint32_t IsolatePhis(
    CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth, CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
