/*
 * Empties, copies and edits the decoded form of an instruction. The source modifiers go two ways:
 * a register operand gets flags in its token, while an immediate has its four values rewritten, as
 * floats or as integers. The opcode decides which, so it has to be set before an immediate is
 * modified.
 */
#include "dovr3d/il/shader_instruction.h"

#include "services/result.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kSignBit = 0x80000000;

} // namespace

void CShaderInstruction::Reset() {
    opcodeToken_ = {};
    destinations_.Reset();
    predicate_ = {};
    sources_.Reset();
    for (int32_t& offset : texelOffsets_)
        offset = 0;
    labelIndex_ = 0;
    encodedSize_ = 0;
    streamIndex_ = 0;
    loopFlag_ = false;
}

uint32_t CShaderInstruction::CopyFrom(const CShaderInstruction& other) {
    if (this == &other)
        return kSuccess;
    // The destinations may already be replaced when copying the sources fails, so the record is
    // emptied rather than left as a mixture of two instructions.
    if (!destinations_.CopyFrom(other.destinations_) || !sources_.CopyFrom(other.sources_)) {
        Reset();
        return kOutOfMemory;
    }
    opcodeToken_ = other.opcodeToken_;
    predicate_ = other.predicate_;
    std::ranges::copy(other.texelOffsets_, texelOffsets_);
    labelIndex_ = other.labelIndex_;
    resourceDimension_ = other.resourceDimension_;
    encodedSize_ = other.encodedSize_;
    streamIndex_ = other.streamIndex_;
    loopFlag_ = other.loopFlag_;
    return kSuccess;
}

uint32_t CShaderInstruction::AllocateOperandSlots(uint32_t destinationCount, uint32_t sourceCount) {
    const bool done = destinations_.Allocate(destinationCount) && sources_.Allocate(sourceCount);
    return done ? kSuccess : kOutOfMemory;
}

void CShaderInstruction::CopySourceOperand(
    const CShaderInstruction& other, uint32_t otherSlot, uint32_t slot) {
    SSource* source = sources_.Find(slot);
    if (!source)
        return;
    // The parameter stays with the slot of this record, so it is saved across the assignment,
    // which overwrites the whole slot.
    const uint32_t parameter = source->parameter;
    *source = other.sources_[otherSlot];
    source->parameter = parameter;
}

void CShaderInstruction::SetSourceNegate(uint32_t slot) {
    SSource* source = sources_.Find(slot);
    if (!source)
        return;
    if (source->token.GetType() != ERegisterType::Immediate) {
        source->token.SetNegated(!source->token.IsNegated());
        return;
    }
    const bool isFloat = GetSourceDataType(slot) == ESourceDataType::Float;
    // A float has its sign bit flipped: 1.0, 0x3F800000, becomes 0xBF800000. Other types are
    // negated in two's complement: 5 becomes 0xFFFFFFFB.
    for (uint32_t& value : source->immediates)
        value = isFloat ? value ^ kSignBit : 0 - value;
}

void CShaderInstruction::SetSourceAbsolute(uint32_t slot) {
    SSource* source = sources_.Find(slot);
    if (!source)
        return;
    if (source->token.GetType() != ERegisterType::Immediate) {
        source->token.SetAbsolute(true);
        // An earlier negation would otherwise stay and turn the result into -|x|.
        source->token.SetNegated(false);
        return;
    }
    const bool isFloat = GetSourceDataType(slot) == ESourceDataType::Float;
    for (uint32_t& value : source->immediates) {
        if (isFloat)
            value &= ~kSignBit;
        else if (value & kSignBit)
            value = 0 - value;
    }
}

void CShaderInstruction::SetSourceNegatedAbsolute(uint32_t slot) {
    // The absolute value has to come first, because setting it clears the negation.
    SetSourceAbsolute(slot);
    SetSourceNegate(slot);
}

void CShaderInstruction::SetTexelOffsets(int32_t u, int32_t v, int32_t w) {
    texelOffsets_[0] = u;
    texelOffsets_[1] = v;
    texelOffsets_[2] = w;
    // Three zeros clear the flag. It lies in the token of source 0, so a later SetSourceOperand
    // for that slot replaces it.
    GetWritableSourceOperand(0).SetHasTexelOffsets(u || v || w);
}

} // namespace Dovr3D
