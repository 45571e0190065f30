// Keeps values in memory between their uses: behind each write they go there, in front of each read
// they come back into fresh registers. Flags go to general registers instead.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/ssa/register_renumbering.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4LIRInterferenceGraph;
class CVorn4ShaderSymbolTable;
class IShaderDecomposer;

// Which registers are spilled, and where to.
struct SSpillPlan {
    CRegisterSet spilled;
    // The spilled registers that somebody reads. The others are not kept at all.
    CRegisterSet read;
    // For a general register, its slot in the thread's scratch memory; for a flag, the first of the
    // general registers that keep it.
    CRegisterList homes;
    // Whether the blocks know what lives in their dominator siblings.
    bool knowsSiblings = false;
};

// Fresh registers come from the renumbering counter of the symbols.
uint32_t InsertSpillCode(CVorn4LIRControlFlowGraph& graph, const SSpillPlan& plan,
    const CVorn4LIRInterferenceGraph& interference, IShaderDecomposer& decomposer,
    CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
