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

// By register.
struct SSpillPlan {
    CRegisterSet spilled;
    // Those of them that somebody reads. What nobody reads is not kept.
    CRegisterSet read;
    // Of a general register: its slot in the thread's scratch memory. Of a flag: the first of the
    // general registers that keep it.
    CRegisterList homes;
    // The blocks know what lives in their dominator siblings.
    bool knowsSiblings = false;
};

// Fresh registers come from the renumbering counter of the symbols.
uint32_t InsertSpillCode(CVorn4LIRControlFlowGraph& graph, const SSpillPlan& plan,
    const CVorn4LIRInterferenceGraph& interference, IShaderDecomposer& decomposer,
    CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
