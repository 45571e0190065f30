// Lets the instruction that computes a value clamp it, where all that reads the value is a move
// that does so. The readers of the move read the value itself.
//
// Each register has one writer, but the SSA mapping table is neither used nor kept up to date. The
// moves are left to dead-code removal.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

uint32_t FoldMoveModifiers(CVorn4LIRControlFlowGraph& graph, uint32_t registerCount);

} // namespace Dovr3D
