// Channels that continue a loop wait at its last instructions and don't run what stands before
// them in the same block. A copy there would miss them.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

// Replaces the copies that begin a loop's last block by phis, and copies at the end of each
// predecessor instead.
uint32_t SplitLoopEndCopies(
    CVorn4LIRControlFlowGraph& graph, uint32_t copyWidth, CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
