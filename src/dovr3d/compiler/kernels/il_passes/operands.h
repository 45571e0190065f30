// What the passes ask of operands, and how they write new instructions.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "dovr3d/il/il_builder.h"
#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

class CShader;

inline constexpr uint32_t kComponentCount = 4;

constexpr bool HasComponent(uint32_t mask, uint32_t component) {
    return mask >> component & 1;
}

// Whether the operand is a temporary, and no element of an array. A destination may saturate, a
// source have modifiers.
constexpr bool IsTemporary(SDestinationToken token) {
    return token.GetType() == ERegisterType::Temporary && !token.HasRelativeIndex() &&
           !token.HasIndexOffset();
}
constexpr bool IsTemporary(SSourceToken token) {
    return token.GetType() == ERegisterType::Temporary && !token.HasIndexOrOffsets();
}
// Whether the operand is such a temporary and neither saturates nor has modifiers.
constexpr bool IsPlainTemporary(SDestinationToken token) {
    return IsTemporary(token) && !token.IsSaturated();
}
constexpr bool IsPlainTemporary(SSourceToken token) {
    return IsTemporary(token) && !token.IsNegated() && !token.IsAbsolute();
}
// Whether the source is this one component of the temporary, in all four places.
constexpr bool IsComponentOf(SSourceToken token, uint32_t reg, uint32_t component) {
    return IsPlainTemporary(token) && token.number == reg &&
           token.GetSwizzle() == SSourceToken::ReplicatingSwizzle(component);
}

constexpr bool IsFixedBufferConstant(SSourceToken token) {
    return token.GetType() == ERegisterType::ConstantBuffer && !token.HasRelativeIndex() &&
           !token.HasSecondRelativeIndex();
}

// Which components of its register a source reads for the components of the mask.
constexpr uint32_t GetReadMask(SSourceToken token, uint32_t mask) {
    uint32_t read = 0;
    for (uint32_t component = 0; component < kComponentCount; ++component)
        read |= HasComponent(mask, component) << token.GetSelector(component);
    return read;
}
// Whether a source, read for the components of the mask, or one of its index registers takes
// anything that the destination writes. The destination has no index.
bool ReadsFrom(
    const CShaderInstruction& instruction, uint32_t slot, uint32_t mask, SDestinationToken written);

// The source's value; none for a source that is no immediate.
inline std::optional<uint32_t> GetImmediate(
    const CShaderInstruction& instruction, uint32_t slot, uint32_t component = 0) {
    const SSourceToken token = instruction.GetSourceOperand(slot);
    if (token.GetType() != ERegisterType::Immediate)
        return {};
    return instruction.GetSourceImmediate(slot, token.number == 1 ? 0 : component);
}

// ---- Writing

template <class... Operands>
CShaderInstruction MakeInstruction(SOpcodeToken token, const Operands&... operands) {
    CShaderInstruction instruction;
    IL::FillInstruction(
        instruction, token, std::array<IL::SOperand, sizeof...(operands)>{operands...});
    return instruction;
}
inline CShaderInstruction MakeLabelled(EShaderOpcode opcode, uint32_t label) {
    CShaderInstruction instruction(opcode);
    instruction.SetLabelIndex(label);
    return instruction;
}
// One component of a temporary, to be written or read.
constexpr IL::SOperand Scalar(uint32_t reg, uint32_t component = 0) {
    return IL::Temporary(reg)
        .Write(1 << component)
        .Select(SSourceToken::ReplicatingSwizzle(component));
}
// Stands in for an operand that is copied from another instruction afterwards.
inline constexpr IL::SOperand kCopiedOperand = IL::Integer(0);
// The end of a block that begins with Do and runs once.
inline CShaderInstruction MakeBlockEnd() {
    return MakeInstruction(
        IL::Testing(EShaderOpcode::EndDoIf, ETestSelector::Zero), IL::Integer(0));
}
void SetImmediate(CShaderInstruction& instruction, uint32_t slot, uint32_t value);
// Has all components of the source read what its first one reads.
void ReplicateX(CShaderInstruction& instruction, uint32_t slot);

// The next three functions put a number in the place of an index register that has this value, and
// answer whether they did. An index that leads to nothing declared stays: the instruction may never
// run.
bool ResolveSourceIndex(
    CShader& shader, CShaderInstruction& instruction, uint32_t slot, uint32_t value);
bool ResolveSecondSourceIndex(
    const CShader& shader, CShaderInstruction& instruction, uint32_t slot, uint32_t value);
bool ResolveDestinationIndex(
    const CShader& shader, CShaderInstruction& instruction, uint32_t slot, uint32_t value);

// Resolves all index registers whose value `getValue(token)` knows. Answers whether there were any.
template <class GetValue>
bool ResolveIndices(CShader& shader, CShaderInstruction& instruction, GetValue getValue) {
    bool isChanged = false;
    const auto resolve = [&](SSourceToken index, uint32_t slot, auto resolveIndex) {
        const std::optional<uint32_t> value =
            IsPlainTemporary(index) && index.IsReplicating() ? getValue(index) : std::nullopt;
        isChanged |= value && resolveIndex(shader, instruction, slot, *value);
    };
    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
        if (instruction.GetDestinationOperand(slot).HasRelativeIndex())
            resolve(instruction.GetDestinationRelativeIndex(slot), slot, ResolveDestinationIndex);
    }
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        if (instruction.GetSourceOperand(slot).HasRelativeIndex())
            resolve(instruction.GetSourceRelativeIndex(slot), slot, ResolveSourceIndex);
        if (instruction.GetSourceOperand(slot).HasSecondRelativeIndex())
            resolve(instruction.GetSourceSecondRelativeIndex(slot), slot, ResolveSecondSourceIndex);
    }
    return isChanged;
}

} // namespace Dovr3D
