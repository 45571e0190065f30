// Gives registers that are copied from one another the same class, so that the copies vanish: those
// of copies, the parts of splits and joins, the old contents of what is written in part, and the
// sources that a message copies into its payload.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/passes/registers/interference_graph.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

struct SCoalescingOptions {
    bool coalescesCopies = true; // also those that partial writes need
    bool coalescesSplits = true;
    bool coalescesJoins = true;
    // The message that ends the thread must leave from the last registers. One such message can
    // have its sources there; several would want them in the same place.
    bool hasOneEndOfThread = true;
};

// Merges what doesn't interfere, in the classes and in the graph, and removes the copies that are
// none any more. Answers whether anything was merged: the graph then knows of more interference
// than there is, and is built again.
bool CoalesceCopies(CVorn4LIRControlFlowGraph& graph, CVorn4LIRInterferenceGraph& interference,
    std::span<CRegisterClass> classes, const CVorn4ShaderSymbolTable& symbols,
    const SCoalescingOptions& options);

} // namespace Dovr3D
