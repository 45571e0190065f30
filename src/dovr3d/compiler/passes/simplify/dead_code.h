// Removes the instructions whose results nobody reads, unless they have other effects.
//
// In SSA form, with the mapping table of the whole kernel up to date. A value that only keeps
// itself alive around a loop stays.
#pragma once

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

void EliminateDeadCode(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
