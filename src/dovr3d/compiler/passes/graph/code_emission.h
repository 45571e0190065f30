// Has the instructions of a graph emit their native code, block after block.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4CodeGeneratorContext;
class CVorn4LIRControlFlowGraph;

uint32_t EmitGraph(const CVorn4LIRControlFlowGraph& graph, CVorn4CodeGeneratorContext& context);

} // namespace Dovr3D
