// Keeps values in memory between their uses: a store behind each write, a fill into fresh registers
// in front of each read. Flags go to general registers instead.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/ssa/register_renumbering.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4LIRInterferenceGraph;
class CVorn4ShaderSymbolTable;
class IShaderDecomposer;

// By register number.
struct SSpillPlan {
    CRegisterSet spilled;
    // Spilled registers that nobody reads need no store.
    CRegisterSet read;
    // The slot of the thread's scratch memory for a general register; the first of the registers
    // that keep a flag.
    CRegisterList homes;
    // Fills must not touch what lives in the dominator siblings of their block.
    bool separatesSiblings = false;
};

uint32_t InsertSpillCode(CVorn4LIRControlFlowGraph& graph, const SSpillPlan& plan,
    const CVorn4LIRInterferenceGraph& interference, IShaderDecomposer& decomposer,
    CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
