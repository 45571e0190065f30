// Serves loads of neighbouring constants with one load that fetches them together.
//
// In SSA form, with the mapping table up to date. The merging only notes where each value is to be
// found from now on. Once it has run over all functions of a kernel, ApplyRegisterReplacements
// (graph/register_collection.h) redirects the readers, and the old loads are dead code.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/graph/register_collection.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

struct SConstantMergingOptions {
    // Which loads take part: LOADBLOCKCONSTANT_I, and those with an index.
    bool mergesDirectLoads = false;
    bool mergesIndexedLoads = false;
    // How many constants one load of each kind can fetch.
    uint32_t directBlockSize = 8;
    uint32_t indexedBlockSize = 4;
    // How many instructions the shader had when it came to the compiler. Very long shaders don't
    // read vectors of constants through the sampler, which takes many native instructions.
    uint32_t shaderInstructionCount = 0;
};

// `replacements` is indexed by register and grows as needed.
uint32_t MergeConstantBufferLoads(CVorn4LIRControlFlowGraph& graph,
    const SConstantMergingOptions& options, CVorn4ShaderSymbolTable& symbols,
    CRegisterReplacements& replacements);

} // namespace Dovr3D
