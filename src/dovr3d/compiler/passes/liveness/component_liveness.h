// Which components of which registers are still needed, at each point of a function.
//
// The analysis walks the code backwards. It leaves the registers that are alive on entry to each
// block and behind it, and changes the instructions: those whose results nobody reads get the dead
// mark, and, if wanted, the masks of the others shrink to what is read.
//
// Functions that call each other are analysed together. All of them are visited again and again
// until `changed` stays false, and then once more with `isFinal`:
//
//     SLivenessWorkspace workspace;
//     uint32_t result = workspace.Initialize(registerCount);
//     ...
//     result = ComputeComponentLiveness(graph, workspace, options, changed);
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/liveness/live_components.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

struct SLivenessOptions {
    // Shrinks the masks of destinations, and reads of their old values, to the components needed.
    bool narrowsMasks = false;
    // Collects for each block what is alive in its dominator siblings.
    bool collectsSiblings = false;
    // Takes unused results out of samples, too.
    bool prunesSamples = false;
    // This is the last walk, and all that is alive is known: sources that nobody needs are removed
    // from their instructions.
    bool isFinal = false;
    // This walk is the first and the last: no earlier one has told samples and splits which of
    // their results are needed.
    bool isOnlyWalk = false;
};

// The registers that are alive where the walk has come to. One workspace serves all functions of a
// kernel.
struct SLivenessWorkspace {
    CLiveComponents general;
    CLiveComponents flags;

    // Answers a result word.
    uint32_t Initialize(uint32_t registerCount);
};

uint32_t ComputeComponentLiveness(CVorn4LIRControlFlowGraph& graph, SLivenessWorkspace& workspace,
    const SLivenessOptions& options, bool& changed);

} // namespace Dovr3D
