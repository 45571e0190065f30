/*
 * Translates operand descriptions into the tokens, index fields and immediate values of a shader
 * instruction. FillInstruction starts from a reset instruction and splits the operand list by the
 * opcode's destination count. SetPredicate must come after it, since FillInstruction replaces the
 * opcode token that carries the predicated flag.
 */
#include "dovr3d/il/il_builder.h"

namespace Dovr3D::IL {

namespace {

bool IsIndexed(const SOperand& operand) {
    return operand.index.GetType() != ERegisterType::None;
}

void SetDestination(CShaderInstruction& instruction, uint32_t slot, const SOperand& operand) {
    SDestinationToken token(operand.type, operand.number, operand.writeMask);
    token.SetSaturated(operand.isSaturated);
    token.SetHasRelativeIndex(IsIndexed(operand));
    token.SetHasIndexOffset(operand.hasOffset);
    instruction.SetDestinationOperand(slot, token);
    instruction.SetDestinationRelativeIndex(slot, operand.index);
    instruction.SetDestinationIndexOffset(slot, operand.offset);
}

void SetSource(CShaderInstruction& instruction, uint32_t slot, const SOperand& operand) {
    SSourceToken token(operand.type, operand.number, operand.swizzle);
    // For an immediate, `number` is the count of values: with 2, the swizzle yx and the values 5,
    // 7, it stores 7, 5.
    if (operand.type == ERegisterType::Immediate) {
        // Whoever reads an immediate takes its values in order, so the swizzle is applied here.
        for (uint32_t i = 0; i < operand.number; ++i)
            instruction.SetSourceImmediate(slot, i, operand.values[token.GetSelector(i)]);
        // Must follow the loop, whose selectors come from the old swizzle.
        token.SetSwizzle(SSourceToken::kIdentitySwizzle);
    }
    token.SetHasRelativeIndex(IsIndexed(operand));
    token.SetHasIndexOffset(operand.hasOffset);
    token.SetHasSecondIndexOffset(operand.hasVertex);
    instruction.SetSourceOperand(slot, token);
    // The index fields are written even when unused; the token's flags tell which of them count.
    instruction.SetSourceSecondIndexOffset(slot, operand.vertex);
    instruction.SetSourceRelativeIndex(slot, operand.index);
    instruction.SetSourceIndexOffset(slot, operand.offset);
    if (operand.isAbsolute)
        instruction.SetSourceAbsolute(slot);
    if (operand.isNegated)
        instruction.SetSourceNegate(slot);
}

} // namespace

void FillInstruction(
    CShaderInstruction& instruction, SOpcodeToken token, std::span<const SOperand> operands) {
    instruction.Reset();
    instruction.SetOpcodeToken(token);
    const uint32_t destinationCount = instruction.GetDestinationOperandCount();
    for (uint32_t i = 0; i < operands.size(); ++i) {
        // Destinations have to come first in the list: with one destination, operands 1 and 2
        // become sources 0 and 1.
        if (i < destinationCount)
            SetDestination(instruction, i, operands[i]);
        else
            SetSource(instruction, i - destinationCount, operands[i]);
    }
}

void SetPredicate(CShaderInstruction& instruction, const SOperand& predicate) {
    SSourceToken token(predicate.type, predicate.number, predicate.swizzle);
    // Negation is the only modifier taken over; an absolute value or an index of the predicate is
    // ignored.
    token.SetNegated(predicate.isNegated);
    instruction.SetPredicateOperand(token);
    instruction.GetWritableOpcodeToken().SetPredicated(true);
}

} // namespace Dovr3D::IL
