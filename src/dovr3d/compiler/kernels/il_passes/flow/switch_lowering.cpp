#include "dovr3d/compiler/kernels/il_passes/flow/switch_lowering.h"

#include "dovr3d/compiler/kernels/il_passes/flow/flagged_break.h"
#include "dovr3d/il/block_nesting.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

constexpr IL::SOperand kTrue = IL::Integer(0xFFFFFFFF);
constexpr IL::SOperand kFalse = IL::Integer(0);

class CSwitchLowering {
public:
    CSwitchLowering(CShader& shader, CListRewrite& list) : shader_(shader), list_(list) {}
    void Run();

private:
    // A switch that is open. Its state lies in the components of a temporary of its own.
    struct SSwitch {
        uint32_t index;
        uint32_t state;
        // How many loops are open around the switch: a continue with no other loop open concerns
        // one of them.
        int32_t loops;
        bool isGuardOpen = false;
        bool isContinued = false;

        // A label was met that lets the channel in: this case runs, and all behind it.
        IL::SOperand IsEntered() const { return Scalar(state, 0); }
        // No case behind the default matches.
        IL::SOperand MayDefault() const { return Scalar(state, 1); }
        // The channel has left the block in order to continue the loop around it.
        IL::SOperand Continues() const { return Scalar(state, 2); }
    };

    SSwitch& Innermost() { return switches_.GetElement(depth_ - 1); }
    void Open(uint32_t index);
    // flag = selector == the case's value ? value : flag
    void TestCase(uint32_t index, const IL::SOperand& flag, const IL::SOperand& value);
    void EnterLabel(uint32_t index);
    void CloseGuard();
    void Close();
    // Carries a continue out of the switch's block by a flag, as the block would take it for its
    // own.
    void AppendContinue(CShaderInstruction instruction);

    CShader& shader_;
    CListRewrite& list_;
    SBlockNesting nesting_;
    Ktl::CDynamicArray<SSwitch, CAllocator> switches_;
    uint32_t depth_ = 0;
};

void CSwitchLowering::Run() {
    for (uint32_t i = 0; i < list_.GetCount(); ++i) {
        const EShaderOpcode opcode = list_.GetOpcode(i);
        nesting_.Follow(opcode);
        if (opcode == Switch)
            Open(i);
        else if (opcode == Case || opcode == Default)
            EnterLabel(i);
        else if (opcode == EndSwitch)
            Close();
        else if (IsContinueOpcode(opcode) && depth_)
            AppendContinue(list_.Read(i));
        else
            list_.Copy(i);
    }
}

void CSwitchLowering::Open(uint32_t index) {
    const SSwitch opened = {index, DeclareFreshTemporary(shader_), nesting_.loops};
    if (!list_.Report(switches_.SetElement(depth_++, opened) ? kSuccess : kOutOfMemory))
        return;
    list_.Append(MakeInstruction(
        Move, IL::Temporary(opened.state).Write("xyz"), IL::Integer(0, 0xFFFFFFFF, 0, 0)));
    bool isBehindDefault = false;
    SBlockNesting inner;
    for (uint32_t i = index + 1; inner.switches >= 0 && i < list_.GetCount(); ++i) {
        const EShaderOpcode opcode = list_.GetOpcode(i);
        inner.Follow(opcode);
        isBehindDefault |= !inner.switches && opcode == Default;
        if (!inner.switches && opcode == Case && isBehindDefault)
            TestCase(i, opened.MayDefault(), kFalse);
    }
    list_.Append(MakeInstruction(Do));
}

void CSwitchLowering::TestCase(
    uint32_t index, const IL::SOperand& flag, const IL::SOperand& value) {
    CShaderInstruction test =
        MakeInstruction(IL::Comparing(UnsignedCompareSelect, EComparison::Equal), flag,
            kCopiedOperand, kCopiedOperand, value, flag);
    test.CopySourceOperand(list_.Read(Innermost().index), 0, 0);
    test.CopySourceOperand(list_.Read(index), 0, 1);
    ReplicateX(test, 0);
    ReplicateX(test, 1);
    list_.Append(test);
}

void CSwitchLowering::EnterLabel(uint32_t index) {
    CloseGuard();
    SSwitch& open = Innermost();
    if (list_.GetOpcode(index) == Case)
        TestCase(index, open.IsEntered(), kTrue);
    else
        list_.Append(MakeInstruction(Or, open.IsEntered(), open.IsEntered(), open.MayDefault()));
    const EShaderOpcode next = list_.GetOpcode(index + 1);
    open.isGuardOpen = next != Case && next != Default && next != EndSwitch;
    if (open.isGuardOpen)
        list_.Append(MakeInstruction(IL::Testing(If, ETestSelector::NonZero), open.IsEntered()));
}

void CSwitchLowering::CloseGuard() {
    if (Innermost().isGuardOpen)
        list_.Append(MakeInstruction(EndIf));
}

void CSwitchLowering::Close() {
    CloseGuard();
    list_.Append(MakeBlockEnd());
    const SSwitch closed = Innermost();
    --depth_;
    if (closed.isContinued)
        AppendContinue(
            MakeInstruction(IL::Testing(ContinueIf, ETestSelector::NonZero), closed.Continues()));
}

void CSwitchLowering::AppendContinue(CShaderInstruction instruction) {
    if (!depth_ || Innermost().loops != nesting_.loops)
        return list_.Append(instruction);
    Innermost().isContinued = true;
    AppendFlaggedBreak(list_, instruction, Innermost().Continues());
}

} // namespace

uint32_t LowerSwitches(CShader& shader) {
    return RewriteFunctions(
        shader, [&](CListRewrite& list) { CSwitchLowering(shader, list).Run(); });
}

} // namespace Dovr3D
