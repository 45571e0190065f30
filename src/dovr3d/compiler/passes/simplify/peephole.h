// Looks at each instruction together with those that compute its operands and replaces what can be
// had for less: comparisons that only feed a branch, a discard or a select, powers, roots and
// multiply-adds written out in steps, vectors computed in parts.
//
// In SSA form. Instructions that lose their last reader stay: the caller removes dead code when
// `changed` was set; it is never cleared here.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

struct SPeepholeOptions {
    // Joins products and sums, which then are rounded once instead of twice.
    bool fusesMultiplyAdd = false;
    // The adapter wants powers in steps (EAdapterFlag::ExpandPower): they stay as they are.
    bool expandsPowers = false;
};

// New registers come from the symbol table.
uint32_t CombineInstructions(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols,
    const SPeepholeOptions& options, bool& changed);

} // namespace Dovr3D
