// Turns instructions into copies of which nothing is needed but the old value that they pass on.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4LIRInstruction;

bool IsEmptyWrite(CVorn4LIRInstruction& instruction);

// Puts a copy behind each instruction of which only the old value is needed, and gives that
// instruction the dead mark. Liveness has marked the blocks that hold some.
uint32_t ReplaceEmptyWrites(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
