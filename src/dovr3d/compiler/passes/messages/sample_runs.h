// Flags the samples of one instruction of the shader that stand next to each other and write
// different registers: the thread sends them without a break. The registers are those of the
// hardware.
#pragma once

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

void MarkSampleRuns(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
