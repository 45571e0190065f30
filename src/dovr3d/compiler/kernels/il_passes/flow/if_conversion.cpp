/*
 * Replaces short ifs by a comparison that fills the predicate register once, followed by the
 * block's instructions under that predicate or its opposite. FindPredicateUse first makes sure
 * that the register is free throughout the shader. Then each if goes through FindShortEnd, which
 * only looks, and Convert, which writes the replacement.
 */
#include "dovr3d/compiler/kernels/il_passes/flow/if_conversion.h"

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

uint32_t FindPredicateUse(const CShader& shader, bool& isUsed) {
    isUsed = shader.GetData().forbidsPredication || shader.GetData().hasPredicatedInstructions;
    if (isUsed)
        return kSuccess;
    return ForEachInstruction(shader, [&](const CShaderInstruction& instruction) {
        // Destinations are enough to look at, since a predicate has to be written before it can be
        // read.
        for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot)
            isUsed |= instruction.GetDestinationOperand(slot).GetType() == ERegisterType::Predicate;
        return kSuccess;
    });
}

// The index of the if's end; 0 when its block is too long or holds what cannot be predicated.
uint32_t FindShortEnd(const CListRewrite& list, uint32_t branch, uint32_t limit) {
    // With a limit of 4 the end may stand at branch + 4 at most, which leaves room for three
    // instructions, an else included.
    for (uint32_t i = branch + 1; i - branch <= limit && i < list.GetCount(); ++i) {
        const EShaderOpcode opcode = list.GetOpcode(i);
        if (opcode == EndIf)
            return i;
        if (opcode != Else && !IsPredicableOpcode(opcode))
            break;
    }
    return 0;
}

// Predicates the instructions of the if. Answers whether it could.
bool Convert(CListRewrite& list, uint32_t first, uint32_t end) {
    const CShaderInstruction branch = list.Read(first);
    if (branch.GetSourceOperand(0).GetType() != ERegisterType::Temporary)
        return false;
    if (end == first + 1)
        return true;
    // The comparison runs before the block, so an instruction that overwrites the tested temporary
    // does not change the outcome for those behind it.
    CShaderInstruction test = MakeInstruction(IL::Comparing(SetSignedCompare, EComparison::Equal),
        IL::Predicate().Write("x"), kCopiedOperand, IL::Integer(0));
    test.CopySourceOperand(branch, 0, 0);
    list.Append(test);

    const IL::SOperand isZero = IL::Predicate()["x"];
    // The predicate holds "operand == 0". For an if on nonzero, the first part thus runs under its
    // negation and the else part under the predicate itself.
    IL::SOperand predicate =
        branch.GetOpcodeToken().GetTestSelector() == ETestSelector::Zero ? isZero : -isZero;
    for (uint32_t i = first + 1; i < end; ++i) {
        if (list.GetOpcode(i) == Else) {
            predicate = -predicate;
            continue;
        }
        CShaderInstruction instruction = list.Read(i);
        IL::SetPredicate(instruction, predicate);
        list.Append(instruction);
    }
    return true;
}

} // namespace

uint32_t PredicateShortBranches(CShader& shader, uint32_t limit) {
    bool isPredicateUsed;
    const uint32_t result = FindPredicateUse(shader, isPredicateUsed);
    if (!Succeeded(result) || isPredicateUsed)
        return result;
    const auto rewrite = [&](CListRewrite& list) {
        for (uint32_t i = 0; i < list.GetCount(); ++i) {
            const uint32_t end = list.GetOpcode(i) == If ? FindShortEnd(list, i, limit) : 0;
            if (end && Convert(list, i, end))
                i = end;
            else
                list.Copy(i);
        }
    };
    // Whether anything changed goes into hasPredicatedInstructions, which makes a second run leave
    // the shader alone.
    return RewriteFunctions(shader, rewrite, &shader.GetData().hasPredicatedInstructions);
}

} // namespace Dovr3D
