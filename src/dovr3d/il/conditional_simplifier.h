// Finds flow control whose outcome is known before the shader runs.
//
// A pass that copies the instructions of a function shows each of them to the simplifier and leaves
// out those that it says to drop. The simplifier remembers what holds where an `if` or a `case` was
// entered: "r0.x equals 3". A condition that this decides needs no test, and the branch that can't
// run isn't copied. One simplifier serves one compile; it owns all that it remembers.
#pragma once

#include <cstdint>
#include <optional>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

class CShaderConditionalExpressionSimplifier {
public:
    // Called before each function.
    void Reset();

    // Sets `drop` when the instruction is to be left out. Refuses an `else` or an end that belongs
    // to no open block.
    uint32_t ProcessInstruction(const CShaderInstruction& instruction, bool& drop);

private:
    // One component of a temporary register.
    struct SValue {
        uint32_t reg;
        uint32_t component;

        bool operator==(const SValue&) const = default;
    };
    struct SFact {
        SValue value;
        bool isEqual; // or else the value differs from the constant
        uint32_t constant;
        uint32_t depth = 0; // of the block in which it holds
    };

    enum class EBlockKind { If, Loop, Switch };
    struct SBlock {
        EBlockKind kind;
        // For an `if`: its outcome is known, and only the branch that runs is left of it.
        bool isDecided = false;
        // For a `switch`: facts are kept about the value that it tests.
        bool isTracked = false;
        SValue selector{};
        bool isCaseEntered = false; // a case was entered that no break has ended
        // For a loop: the value of loopDepth_ outside it.
        uint32_t outerLoopDepth = 0;
    };

    static std::optional<SValue> GetTemporary(const CShaderInstruction& instruction);
    static std::optional<SFact> GetCondition(const CShaderInstruction& instruction);

    uint32_t BeginIf(const CShaderInstruction& instruction, bool isSureToRun, bool& drop);
    uint32_t BeginLoop();
    uint32_t BeginSwitch(const CShaderInstruction& instruction, bool isSureToRun);
    uint32_t BeginCase(const CShaderInstruction& instruction, bool& drop);
    uint32_t BeginElse(bool& drop);
    uint32_t End(EBlockKind kind, bool& drop);
    void LeaveCase();

    uint32_t PushBlock(const SBlock& block);
    // The innermost open block if it is of this kind, else null.
    SBlock* FindBlock(EBlockKind kind);

    uint32_t AddFact(SFact fact);
    // Forgets the facts that hold in the innermost block alone.
    void ForgetBlockFacts();
    void ForgetOverwritten(const CShaderInstruction& instruction);
    std::optional<bool> Evaluate(const SFact& condition) const;

    // The facts in the order in which they were found, those of the outermost blocks first. Both
    // arrays keep their memory when facts and blocks go.
    Ktl::CDynamicArray<SFact, CAllocator> facts_;
    uint32_t factCount_ = 0;
    Ktl::CDynamicArray<SBlock, CAllocator> blocks_;
    uint32_t depth_ = 0;
    // The depth of the innermost loop. Later instructions of its body may change what held outside
    // it.
    uint32_t loopDepth_ = 0;
    // The instructions that come now can't run. The innermost decided `if` or tracked `switch`
    // knows where that ends.
    bool isSkipping_ = false;
};

} // namespace Dovr3D
