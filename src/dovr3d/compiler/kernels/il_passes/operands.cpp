/*
 * Answers questions about operands and rewrites them in place. The three Resolve functions share
 * one path: they add the known value of the index register to the fixed offset, ask whether the
 * result leads to something usable, and only then change the token. A refusal therefore leaves the
 * operand as it was, still with its index register. ResolveIndices in the header calls them for
 * the operands of an instruction.
 */
#include "dovr3d/compiler/kernels/il_passes/operands.h"

#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

namespace {

// Whether a fixed index into this array or buffer, or counted from this input or output, leads to
// something that is declared.
bool IsReachable(const CShader& shader, ERegisterType file, uint32_t number, uint32_t index) {
    constexpr uint32_t kConstantsPerBuffer = 4096;
    const SShaderData& data = shader.GetData();
    switch (file) {
    case ERegisterType::Temporary:
        // The index is unsigned, so a negative value arrives as a huge number and fails here.
        return index < data.indexedTemporaries.GetRecord(number).size;
    case ERegisterType::Input:
        // Inputs and outputs are numbered in one row: register 2 with an index of 3 asks for
        // register 5.
        return data.inputs.IsDeclared(number + index);
    case ERegisterType::Output:
        return data.outputs.IsDeclared(number + index);
    case ERegisterType::ConstantBuffer:
        // The declared size of the buffer is not asked, just the most that any buffer holds.
        return index < kConstantsPerBuffer;
    default:
        return false;
    }
}

// Whether the instruction can name this sampler or resource without an index. A resource that only
// indices have picked so far is declared here, with the dimension that the instruction expects.
bool CanName(
    CShader& shader, const CShaderInstruction& instruction, ERegisterType file, uint32_t reg) {
    SShaderData& data = shader.GetSharedData();
    if (file == ERegisterType::Sampler)
        return data.samplers.IsDeclared(reg);
    if (reg < data.resources.GetCapacity() && !data.resources.IsDeclared(reg)) {
        data.resources.Declare(reg);
        data.resources.SetRecord(reg, {.dimension = instruction.GetResourceDimension()});
    }
    // This holds for a resource declared above as well: the first instruction that names it fixes
    // its dimension, and a later one that expects another dimension is refused.
    return data.resources.IsDeclared(reg) &&
           data.resources.GetRecord(reg).dimension == instruction.GetResourceDimension();
}

} // namespace

bool ReadsFrom(const CShaderInstruction& instruction, uint32_t slot, uint32_t mask,
    SDestinationToken written) {
    // Compares registers first and components second. If x and y are written, a source with the
    // swizzle zwxx does not meet them when read for x, since it takes z, but does when read for z,
    // since it takes x.
    const auto meets = [&](SSourceToken token, uint32_t components) {
        // An index never leads to a plain temporary, because arrays are numbered by themselves. In
        // other files it may lead to any register.
        const bool isIndexed = token.HasRelativeIndex() || token.HasIndexOffset();
        const bool isSame = isIndexed ? token.GetType() != ERegisterType::Temporary
                                      : token.number == written.number;
        return token.GetType() == written.GetType() && isSame &&
               (GetReadMask(token, components) & written.GetWriteMask());
    };
    const SSourceToken source = instruction.GetSourceOperand(slot);
    // An index register is read for one component, hence the mask of 1.
    return meets(source, mask) ||
           (source.HasRelativeIndex() && meets(instruction.GetSourceRelativeIndex(slot), 1)) ||
           (source.HasSecondRelativeIndex() &&
               meets(instruction.GetSourceSecondRelativeIndex(slot), 1));
}

void SetImmediate(CShaderInstruction& instruction, uint32_t slot, uint32_t value) {
    // The 1 is the number of components that the immediate holds, and all places read that one.
    instruction.SetSourceOperand(slot, {ERegisterType::Immediate, 1});
    instruction.SetSourceImmediate(slot, 0, value);
}

void ReplicateX(CShaderInstruction& instruction, uint32_t slot) {
    SSourceToken& token = instruction.GetWritableSourceOperand(slot);
    // An immediate has no swizzle to change. Cutting it to one component makes its first value
    // serve all places, while a register read as zwxy becomes zzzz.
    if (token.GetType() == ERegisterType::Immediate)
        token.number = 1;
    else
        token.SetSwizzle(SSourceToken::ReplicatingSwizzle(token.GetSelector(0)));
}

bool ResolveSourceIndex(
    CShader& shader, CShaderInstruction& instruction, uint32_t slot, uint32_t value) {
    SSourceToken& token = instruction.GetWritableSourceOperand(slot);
    const ERegisterType file = token.GetType();
    const uint32_t index =
        value + (token.HasIndexOffset() ? instruction.GetSourceIndexOffset(slot) : 0);
    // Samplers and resources take the index into their register number, other files keep it as an
    // offset. With a value of 3 and an offset of 1, resource 2 becomes resource 6, while array 2
    // stays array 2 with an offset of 4.
    const bool isBinding = file == ERegisterType::Sampler || file == ERegisterType::Resource;
    if (isBinding ? !CanName(shader, instruction, file, token.number + index)
                  : !IsReachable(shader, file, token.number, index))
        return false;
    token.SetHasRelativeIndex(false);
    // A binding must lose its offset flag, as the offset is part of the number now and would count
    // twice.
    token.SetHasIndexOffset(!isBinding);
    if (isBinding)
        token.number += index;
    else
        instruction.SetSourceIndexOffset(slot, index);
    return true;
}

bool ResolveSecondSourceIndex(
    const CShader& shader, CShaderInstruction& instruction, uint32_t slot, uint32_t value) {
    constexpr uint32_t kMostVertices = 32;
    SSourceToken& token = instruction.GetWritableSourceOperand(slot);
    const uint32_t index =
        value + (token.HasSecondIndexOffset() ? instruction.GetSourceSecondIndexOffset(slot) : 0);
    // The second index picks a vertex of an input and remains as an offset. For a constant buffer
    // it picks the buffer: number 2 and index 3 become buffer 5, if that one is declared.
    if (token.GetType() == ERegisterType::Input && index < kMostVertices) {
        token.SetHasSecondIndexOffset(true);
        instruction.SetSourceSecondIndexOffset(slot, index);
    } else if (token.GetType() == ERegisterType::ConstantBuffer &&
               shader.GetSharedData().constantBuffers.IsDeclared(token.number + index)) {
        token.SetHasSecondIndexOffset(false);
        token.number += index;
    } else {
        return false;
    }
    // Reached only when one of the two cases above has put the number in place.
    token.SetHasSecondRelativeIndex(false);
    return true;
}

bool ResolveDestinationIndex(
    const CShader& shader, CShaderInstruction& instruction, uint32_t slot, uint32_t value) {
    SDestinationToken& token = instruction.GetWritableDestinationOperand(slot);
    const uint32_t index =
        value + (token.HasIndexOffset() ? instruction.GetDestinationIndexOffset(slot) : 0);
    // Files that IsReachable does not know are refused, so their index register stays.
    if (!IsReachable(shader, token.GetType(), token.number, index))
        return false;
    token.SetHasRelativeIndex(false);
    token.SetHasIndexOffset(true);
    instruction.SetDestinationIndexOffset(slot, index);
    return true;
}

} // namespace Dovr3D
