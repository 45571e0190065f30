/*
 * Walks the shader's instructions once and hands each stretch between two boundaries to
 * AddFunction. There CountReachable checks how the blocks nest and finds where the reachable part
 * stops, CreateFunction provides the object, and the encoded instructions are copied into it
 * before it is added to the shader. The first stretch becomes the main function. The order
 * matters, because CreateFunction reads a stretch's first instruction as a label only once a main
 * function exists.
 */
#include "dovr3d/compiler/kernels/il_passes/function_split.h"

#include "dovr3d/il/block_nesting.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

constexpr bool EndsFunction(EShaderOpcode opcode) {
    return opcode == Label || opcode == FunctionBody || opcode == EndProgram;
}

// The passes rely on every block being closed by its own kind, and on breaks having one to leave.
class CBlockCheck {
public:
    uint32_t Follow(EShaderOpcode opcode) {
        nesting_.Follow(opcode);
        // Entries from depth_ upwards are left over from closed blocks and get overwritten; only
        // depth_ tells what is open.
        if (OpensIf(opcode) || OpensLoop(opcode) || opcode == Switch)
            return open_.SetElement(depth_++, opcode) ? kSuccess : kOutOfMemory;
        const EShaderOpcode innermost = open_.GetElement(depth_ - 1);
        // A loop has to be closed by its own kind: a Repeat by EndRepeat, and other loops by
        // anything but that. A continue needs an open loop somewhere around it, even with a switch
        // or an if in between.
        bool isValid = true;
        if (opcode == Else || opcode == EndIf)
            isValid = OpensIf(innermost);
        else if (opcode == Case || opcode == Default || opcode == EndSwitch)
            isValid = innermost == Switch;
        else if (ClosesLoop(opcode))
            isValid = OpensLoop(innermost) && (opcode == EndRepeat) == (innermost == Repeat);
        else if (IsBreakOpcode(opcode))
            isValid = nesting_.IsInsideBreakable();
        else if (IsContinueOpcode(opcode))
            isValid = nesting_.loops != 0;
        // Else, Case and Default pass the check but leave their block open.
        depth_ -= isValid && (opcode == EndIf || opcode == EndSwitch || ClosesLoop(opcode));
        return isValid ? kSuccess : kInvalidRequest;
    }
    bool IsOutsideAll() const { return !depth_; }

private:
    SBlockNesting nesting_;
    Ktl::CDynamicArray<EShaderOpcode, CAllocator> open_;
    uint32_t depth_ = 0;
};

// How many of the instructions from `first` to `end` can be reached.
uint32_t CountReachable(
    const CShaderInstructionList& list, uint32_t first, uint32_t end, uint32_t& count) {
    CBlockCheck blocks;
    for (count = 0; first + count < end;) {
        const EShaderOpcode opcode = list.GetOpcode(first + count++);
        if (const uint32_t result = blocks.Follow(opcode); !Succeeded(result))
            return result;
        // The return itself is counted. If it is the fourth instruction of ten, count ends at 4,
        // and the six behind it are neither copied nor checked.
        if ((opcode == Return || opcode == FunctionReturn) && blocks.IsOutsideAll())
            break;
    }
    return blocks.IsOutsideAll() ? kSuccess : kInvalidRequest;
}

uint32_t CreateFunction(const CShader& shader, uint32_t first, CShaderFunction*& out) {
    if (!shader.GetMainFunction())
        return CShaderFunction::Create(EFunctionKind::Main, 0, out);
    CShaderInstruction label;
    const uint32_t result = shader.GetInstruction(first, label);
    if (!Succeeded(result))
        return result;
    if (label.GetOpcode() == Label)
        return CShaderFunction::Create(EFunctionKind::Subroutine, label.GetLabelIndex(), out);
    uint32_t count;
    return shader.CollectBodyFunctions(label.GetLabelIndex(), {&out, 1}, count);
}

uint32_t AddFunction(CShader& shader, uint32_t first, uint32_t end) {
    const CShaderInstructionList& list = *shader.GetData().instructions;
    CShaderFunction* function = nullptr;
    uint32_t count;
    uint32_t result = CountReachable(list, first, end, count);
    if (Succeeded(result))
        result = CreateFunction(shader, first, function);
    if (Succeeded(result))
        result = function->GetInstructions()->AppendEncoded(list.GetEncoded(first, count));
    if (Succeeded(result) && !function->IsMainFunction()) {
        // The function must not run on into the code behind it.
        CShaderInstruction last(
            function->GetKind() == EFunctionKind::Subroutine ? Return : FunctionReturn);
        // All blocks are closed at this point, so a matching last opcode is a return outside all
        // of them. Behind a conditional return, one is still appended.
        if (list.GetOpcode(first + count - 1) != last.GetOpcode())
            result = function->GetInstructions()->Append(last);
    }
    if (Succeeded(result))
        result = shader.AddFunction(function);
    SafeRelease(function);
    return result;
}

} // namespace

uint32_t BuildFunctions(CShader& shader) {
    // A shader that has functions comes from an earlier attempt, which has failed half-way.
    if (shader.GetMainFunction())
        return kInvalidRequest;
    const CShaderInstructionList& list = *shader.GetData().instructions;
    uint32_t first = 0;
    bool isOpen = true;
    for (uint32_t i = 0; i < list.GetInstructionCount(); ++i) {
        if (!EndsFunction(list.GetOpcode(i)))
            continue;
        if (const uint32_t result = isOpen ? AddFunction(shader, first, i) : kSuccess;
            !Succeeded(result))
            return result;
        first = i;
        // After EndProgram nothing is open, so instructions up to the next label belong to no
        // function.
        isOpen = list.GetOpcode(i) != EndProgram;
    }
    return shader.GetMainFunction() ? kSuccess : kInvalidRequest;
}

} // namespace Dovr3D
