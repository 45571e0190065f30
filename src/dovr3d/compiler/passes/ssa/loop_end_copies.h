// Channels that continue a loop go to the labels in its last block and don't run what stands in
// front of them: copies there would miss these channels.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRBasicBlock;
class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

bool IsReachedByContinue(const CVorn4LIRBasicBlock& block);

// In blocks that channels reach by continuing a loop, replaces each copy that stands behind the
// phis by a phi, with copies at the ends of the predecessors.
uint32_t SplitLoopEndCopies(
    CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth, CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
