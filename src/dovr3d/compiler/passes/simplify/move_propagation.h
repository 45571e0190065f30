// Removes float moves: their readers read what was moved, with its modifiers and swizzle, or the
// value is computed in the place to which it was moved.
//
// In SSA form. The caller removes dead code when `changed` was set, which is never cleared here.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

// `isChannelParallel` leaves alone what computes on single channels: a kernel of vectors has such
// instructions only for addresses and the like.
uint32_t PropagateMoves(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols,
    bool isChannelParallel, bool& changed);

} // namespace Dovr3D
