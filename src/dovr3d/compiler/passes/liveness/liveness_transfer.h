// One step of component liveness: from what is alive behind an instruction to what is alive in
// front of it. On the way the instruction learns what of it is needed.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/liveness/component_liveness.h"

namespace Dovr3D {

class CVorn4LIRBasicBlock;
class CVorn4LIRControlFlowGraph;

class CLivenessTransfer {
public:
    // `changed` is set when a function called learns something new of its callers.
    CLivenessTransfer(CVorn4LIRControlFlowGraph& graph, SLivenessWorkspace& alive,
        const SLivenessOptions& options, bool& changed)
        : graph_(graph), alive_(alive), options_(options), changed_(changed) {}

    // `previous` is the instruction in front of this one in the block, or null. Phis don't come
    // here: all those of a block take effect together.
    uint32_t Apply(CVorn4LIRBasicBlock& block, CVorn4LIRInstruction& instruction,
        const CVorn4LIRInstruction* previous);

private:
    bool CanNarrow(const CVorn4LIRInstruction& instruction) const;
    uint8_t NarrowMasks(CVorn4LIRInstruction& instruction) const;
    bool IsNeeded(CVorn4LIRInstruction& instruction) const;
    uint32_t DropUnusedSources(
        CVorn4LIRInstruction& instruction, const CVorn4LIRInstruction* previous) const;
    uint32_t FollowCall(const CVorn4LIRInstruction& call);
    bool AddSources(const CVorn4LIRInstruction& instruction, uint8_t components);
    uint32_t AddFlagSources(CVorn4LIRInstruction& instruction, uint8_t components);

    CVorn4LIRControlFlowGraph& graph_;
    SLivenessWorkspace& alive_;
    const SLivenessOptions& options_;
    bool& changed_;
};

} // namespace Dovr3D
