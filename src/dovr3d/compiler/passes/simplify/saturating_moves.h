// Lets the instruction that computes a value clamp it, where all that reads the value are moves
// that do so. Whoever reads such a move then reads the value itself.
//
// In SSA form, with the mapping table of the whole kernel up to date. The moves are left to
// dead-code removal.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

uint32_t FoldMoveModifiers(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
