// Orders the instructions of each block around its messages: those that take long to answer go up,
// to be sent as soon as their operands are known, and what is computed for a write to a render
// target goes down to it, so that registers are free until then.
//
// In SSA form, with the liveness up to date; the order alone changes.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

struct SMessageSchedulingOptions {
    uint32_t registerCount = 0;
    // Messages go up while their operands fill less than half of this number of registers.
    uint32_t registerBudget = 0;
    // Samples that belong to one instruction of the shader stay together.
    bool groupsSamples = false;
};

// Sets `changed` when something moved, and never clears it.
uint32_t ScheduleBlockInstructions(
    CVorn4LIRControlFlowGraph& graph, const SMessageSchedulingOptions& options, bool& changed);

} // namespace Dovr3D
