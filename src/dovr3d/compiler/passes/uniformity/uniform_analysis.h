// Finds the values that are the same in all channels of a thread, and how far that holds: in the
// whole function, or only where all channels went the same way.
//
// In SSA form, with the mapping table up to date. Leaves its findings in each instruction's
// passState: `uniformRegion` is the id of the block from which on the value is uniform, 0 for all,
// or kVarying; `uniformMark` is kUniformCandidate for those that ScalarizeUniformValues may
// compute once.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

// The payload differs from channel to channel but for the registers that the symbol table names as
// uniform.
uint32_t AnalyzeUniformValues(
    CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
