// Turns blocks into branches and labels, for the translators of both families: ifs, loops, switches
// and functions. The stage hands out the labels; this class knows which blocks are open, and leaves
// the conditions to its caller.
//
// Each function takes the builder that its branches are made with, and reports to it. What does not
// fit the innermost open block fails with 2.
//
// A branch names two places. Channels that take it wait at the far one; the thread goes on at the
// near one when no channel is left, and that is never beyond a place where others wait.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/stack.h"
#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/compiler/translators/shader_decomposer.h"

namespace Dovr3D {

class CBlockWriter {
public:
    using Builder = const CLirBuilder&;
    using Operand = const SLirOperand&;

    // The three kinds of loops differ in how the shader must end them.
    enum class EBlock : uint8_t { If, Switch, Loop, WhileLoop, CountedLoop };

    explicit CBlockWriter(CVorn4ShaderDecomposer& stage)
        : stage_(stage), labels_(stage.GetLabels()) {}

    bool IsOutsideAllBlocks() const { return blocks_.IsEmpty(); }
    uint32_t GetIfDepth() const { return ifDepth_; }

    // ---- Ifs

    // Opens an if. One for all channels is entered by all or by none: when the flag holds in each.
    void If(Builder b, Operand flag, bool isForAllChannels = false);
    // Opens an if on generation 6, where a branch compares by itself. `first` is a register.
    void If(Builder b, ESourceDataType type, EComparison comparison, Operand first, Operand second);
    void Else(Builder b);
    void EndIf(Builder b);

    // ---- Loops. Without a flag a branch is taken by all channels.

    void Loop(Builder b, EBlock kind, bool loopFlag);
    void Break(Builder b, Operand flag = kNoOperand);
    void Continue(Builder b, Operand flag = kNoOperand);
    // Marks where the channels that continue come in again. The condition of the loop's end is
    // computed behind that.
    void BeginLoopEnd(Builder b, EBlock kind);
    void EndLoop(Builder b, Operand repeats = kNoOperand);

    // ---- Switches, on generation 6. The shader compiler lowers them unless its options forbid it.

    // The selector's registers must keep their value until the switch ends.
    void Switch(Builder b, Operand selector);
    void Case(Builder b, uint32_t value);
    void Default(Builder b);
    void EndSwitch(Builder b);

    // ---- Functions. The main one has neither a beginning nor a return.

    void Call(Builder b, uint32_t function);
    void BeginFunction(Builder b, uint32_t function);
    void Return(Builder b, uint32_t function);

    // ---- Functions behind an interface, from generation 7 on

    // `distance` tells how far it is to the body that runs.
    void CallInterface(Builder b, const CShaderInstruction& call, Operand distance);
    void BeginBody(Builder b, uint32_t body);
    void ReturnFromBody(Builder b);

private:
    struct SSwitchData {
        SLirOperand selector;
        // Whether a case or the default has begun. Nothing can run into the first of them.
        bool hasLabel = false;
        bool hasDefault = false;
        // Where the default's body begins in the list, and the label of the test behind it.
        uint32_t defaultPosition = 0;
        uint32_t labelBehindDefault = 0;
    };
    struct SBlock {
        EBlock kind;
        SSwitchData switchData{};
    };

    static constexpr bool IsLoop(EBlock kind) { return kind >= EBlock::Loop; }
    bool HasTwoLabelsForIf() const;

    bool Open(Builder b, const SBlock& block);
    SBlock* FindInnermost(Builder b, EBlock kind);
    void Close();

    void Leave(Builder b, ECommonOpcode opcode, ECommonOpcode ifSet, uint32_t place, Operand flag);
    uint32_t PushLabel(Builder b);
    void PlaceAndPopLabel(Builder b);
    void AddReturnAddress(CVorn4LIRInstruction* instruction, uint32_t function, uint32_t immediate);

    CVorn4ShaderDecomposer& stage_;
    CFlowLabels& labels_;
    Ktl::CStack<SBlock, CAllocator> blocks_;
    uint32_t ifDepth_ = 0;
    uint32_t loopDepth_ = 0;
};

} // namespace Dovr3D
