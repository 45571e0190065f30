// The bases of the instructions that steer control flow. Through them the control-flow graph finds
// branches, loops and calls without knowing the classes of a generation.
//
// Jumps name labels, never distances: the code generator context turns label numbers into distances
// when the kernel is complete.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CVorn4LIRFlowControlInstruction : public CVorn4LIRInstruction {
public:
    bool IsFlowControl() const override { return true; }

    virtual bool IsIf() const = 0;
    virtual bool IsElse() const = 0;
    virtual bool IsEndIf() const = 0;
    virtual bool IsLoopStart() const = 0;
    virtual bool IsLoopEnd() const = 0;
    virtual bool IsBreak() const = 0;
    virtual bool IsContinue() const = 0;
    virtual bool IsJump() const = 0;
    // Whether the instruction starts a loop that may be left before its first pass.
    virtual bool IsConditionalLoopStart() const = 0;
    virtual bool IsCase() const = 0;
    // Whether execution may reach the instruction behind this one.
    virtual bool CanFallThrough() const = 0;
    // Counts the labels that end an edge of the graph: one or none, whatever else the instruction
    // may name.
    virtual uint32_t GetJumpTargetCount() const { return 0; }
    virtual uint32_t GetJumpTarget() const { return 0; }

protected:
    using CVorn4LIRInstruction::CVorn4LIRInstruction;
};

// Answers null for any other instruction, and for a null pointer.
inline const CVorn4LIRFlowControlInstruction* AsFlowControl(
    const CVorn4LIRInstruction* instruction) {
    return instruction && instruction->IsFlowControl()
               ? static_cast<const CVorn4LIRFlowControlInstruction*>(instruction)
               : nullptr;
}

class CVorn4LIRFunctionInstruction : public CVorn4LIRInstruction {
public:
    bool IsFunction() const override { return true; }
    bool IsCall() const override = 0;

    // The label of the function that is called or begins here.
    virtual uint32_t GetFunctionId() const = 0;
    virtual bool IsFunctionEntry() const = 0; // No caller reaches this.
    virtual bool IsReturn() const = 0;

protected:
    using CVorn4LIRInstruction::CVorn4LIRInstruction;
};

} // namespace Dovr3D
