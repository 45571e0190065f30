// Instructions as the text that kernel.h describes. Each tells its width when that isn't the usual
// one.
#pragma once

#include <string>

#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace lir_text {

// One line, without its end.
std::string Print(const Dovr3D::CVorn4LIRInstruction& instruction, uint32_t usualWidth);
// The code alone, indented. Labels are left out where an if or a loop makes them.
std::string Print(const Dovr3D::CVorn4LIRControlFlowGraph& graph, uint32_t usualWidth);
// The same cut into blocks, each under its id, how deep it lies, and the ids of its successors:
//
//     1 (if 1, loop 1) -> 2 4
std::string PrintBlocks(const Dovr3D::CVorn4LIRControlFlowGraph& graph, uint32_t usualWidth);

} // namespace lir_text
