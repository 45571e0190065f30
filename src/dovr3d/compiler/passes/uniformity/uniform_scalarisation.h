// Computes values that are the same in all channels once instead of for each, and has their readers
// read the one element.
//
// For pixel and compute kernels without subroutines, right after AnalyzeUniformValues.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

uint32_t ScalarizeUniformValues(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
