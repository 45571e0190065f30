// Finds the values that are the same in all channels of a thread, and how far that holds: in the
// whole function, or only where all channels went the same way.
//
// In SSA form, with the mapping table and the post-dominators up to date. Leaves its findings in
// each instruction's passState: `uniformRegion` is 0 for a value that is the same wherever the
// function uses it, the id of its block for one that is the same in that block alone, and kVarying;
// `uniformMark` is kUniformCandidate for those that ScalarizeUniformValues may compute once.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

uint32_t AnalyzeUniformValues(
    CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
