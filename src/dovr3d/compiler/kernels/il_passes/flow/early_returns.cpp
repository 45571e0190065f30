#include "dovr3d/compiler/kernels/il_passes/flow/early_returns.h"

#include "dovr3d/compiler/kernels/il_passes/flow/flagged_break.h"
#include "dovr3d/il/block_nesting.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

constexpr bool IsConditionalReturn(EShaderOpcode opcode) {
    return opcode == ReturnIf || opcode == FunctionReturnIf;
}
constexpr bool IsReturn(EShaderOpcode opcode) {
    return opcode == Return || opcode == FunctionReturn || IsConditionalReturn(opcode);
}

struct SReturns {
    bool areEarly = false;
    // Whether a return stands inside a loop or switch. A break would end there; a flag must carry
    // it on.
    bool needFlag = false;
    // How many instructions there are up to the first return that all channels reach. Other passes
    // take brackets off such returns.
    uint32_t reachedCount = 0;
};

SReturns FindReturns(const CListRewrite& list) {
    SReturns returns;
    SBlockNesting nesting;
    while (returns.reachedCount < list.GetCount()) {
        const EShaderOpcode opcode = list.GetOpcode(returns.reachedCount++);
        nesting.Follow(opcode);
        if (IsReturn(opcode) && !IsConditionalReturn(opcode) && nesting.IsOutsideAll())
            break;
        returns.areEarly |= IsReturn(opcode);
        returns.needFlag |= IsReturn(opcode) && nesting.IsInsideBreakable();
    }
    return returns;
}

void Structure(CShader& shader, CListRewrite& list) {
    const SReturns returns = FindReturns(list);
    if (!returns.areEarly)
        return list.Copy(0, returns.reachedCount);
    const EFunctionKind kind = list.GetFunction().GetKind();
    const IL::SOperand hasReturned = Scalar(returns.needFlag ? DeclareFreshTemporary(shader) : 0);
    const auto clearFlag = [&] {
        if (returns.needFlag)
            list.Append(MakeInstruction(Move, hasReturned, IL::Integer(0)));
    };

    const uint32_t labelCount = kind != EFunctionKind::Main;
    list.Copy(0, labelCount);
    clearFlag();
    CShaderInstruction begin(Do);
    begin.SetLoopFlag(kind == EFunctionKind::Main);
    list.Append(begin);

    SBlockNesting nesting;
    for (uint32_t i = labelCount; i < returns.reachedCount; ++i) {
        const EShaderOpcode opcode = list.GetOpcode(i);
        nesting.Follow(opcode);
        if (!IsReturn(opcode)) {
            list.Copy(i);
            if (returns.needFlag && (ClosesLoop(opcode) || opcode == EndSwitch))
                list.Append(
                    MakeInstruction(IL::Testing(BreakIf, ETestSelector::NonZero), hasReturned));
            continue;
        }
        CShaderInstruction jump = list.Read(i);
        if (nesting.IsInsideBreakable()) {
            AppendFlaggedBreak(list, jump, hasReturned);
        } else if (IsConditionalReturn(opcode) || !nesting.IsOutsideAll()) {
            jump.GetWritableOpcodeToken().SetOpcode(IsConditionalReturn(opcode) ? BreakIf : Break);
            list.Append(jump);
        }
    }

    list.Append(MakeBlockEnd());
    // The flag of a function that has called itself is cleared again: the outer call has not
    // returned yet.
    if (list.GetFunction().GetCallGraph().isInCycle)
        clearFlag();
    list.Append(MakeInstruction(kind == EFunctionKind::InterfaceBody ? FunctionReturn : Return));
}

} // namespace

uint32_t StructureReturns(CShader& shader) {
    return RewriteFunctions(shader, [&](CListRewrite& list) { Structure(shader, list); });
}

} // namespace Dovr3D
