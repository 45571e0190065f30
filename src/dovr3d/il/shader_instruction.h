// One instruction of the shader language in the form in which it is built and read.
//
// Lists keep instructions encoded (instruction_list.h). Whoever writes a shader fills a record and
// appends it; whoever reads one decodes instruction after instruction into a record of its own,
// which usually lies on the stack. The record owns its operand slots and nothing else.
//
// An opcode uses as many slots as the opcode table says. Writing to a slot past the capacity
// changes nothing, reading one gives a default token or 0, and a reference for writing is that of
// slot 0.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/il/opcode_token.h"
#include "dovr3d/il/operand_slots.h"
#include "dovr3d/il/operand_token.h"
#include "dovr3d/il/resource_dimension.h"

namespace Dovr3D {

class CShaderInstruction {
public:
    static constexpr uint32_t kInlineDestinations = 4;
    static constexpr uint32_t kInlineSources = 7;

    CShaderInstruction() = default;
    explicit CShaderInstruction(SOpcodeToken token) : opcodeToken_(token) {}
    CShaderInstruction(CShaderInstruction&&) noexcept = default;
    // Copying may need memory: CopyFrom says whether there was enough.
    CShaderInstruction& operator=(const CShaderInstruction&) = delete;

    // Makes this the empty instruction again, ready for the next one.
    void Reset();
    // On failure the record is empty.
    uint32_t CopyFrom(const CShaderInstruction& other);

    // Makes room for an instruction with more operands than a record holds by itself. If the opcode
    // doesn't fix the number of sources, this does, and the number is part of the encoded
    // instruction.
    uint32_t AllocateOperandSlots(uint32_t destinationCount, uint32_t sourceCount);
    // No caller reaches this.
    uint32_t GetDestinationCapacity() const { return destinations_.GetCapacity(); }
    uint32_t GetSourceCapacity() const { return sources_.GetCapacity(); }

    // The operands that the instruction has by its opcode.
    uint32_t GetDestinationOperandCount() const {
        return GetOpcodeInfo(GetOpcode()).destinationCount;
    }
    uint32_t GetSourceOperandCount() const {
        return HasSourceCount(GetOpcode()) ? GetSourceCapacity()
                                           : GetOpcodeInfo(GetOpcode()).sourceCount;
    }
    ESourceDataType GetSourceDataType(uint32_t slot) const {
        return Dovr3D::GetSourceDataType(GetOpcode(), slot);
    }

    EShaderOpcode GetOpcode() const { return opcodeToken_.GetOpcode(); }
    void SetOpcodeToken(SOpcodeToken token) { opcodeToken_ = token; }
    SOpcodeToken GetOpcodeToken() const { return opcodeToken_; }
    SOpcodeToken& GetWritableOpcodeToken() { return opcodeToken_; }

    void SetDestinationOperand(uint32_t slot, SDestinationToken token) {
        if (SDestination* destination = destinations_.Find(slot))
            destination->token = token;
    }
    SDestinationToken GetDestinationOperand(uint32_t slot) const {
        return destinations_[slot].token;
    }
    SDestinationToken& GetWritableDestinationOperand(uint32_t slot) {
        return destinations_[slot].token;
    }
    // The index register of a destination that has one.
    void SetDestinationRelativeIndex(uint32_t slot, SSourceToken token) {
        if (SDestination* destination = destinations_.Find(slot))
            destination->index.relative = token;
    }
    SSourceToken GetDestinationRelativeIndex(uint32_t slot) const {
        return destinations_[slot].index.relative;
    }
    SSourceToken& GetWritableDestinationRelativeIndex(uint32_t slot) {
        return destinations_[slot].index.relative;
    }
    // No caller reaches this.
    void SetDestinationRelativeIndexOffset(uint32_t slot, uint32_t offset) {
        if (SDestination* destination = destinations_.Find(slot))
            destination->index.relativeOffset = offset;
    }
    uint32_t GetDestinationRelativeIndexOffset(uint32_t slot) const {
        return destinations_[slot].index.relativeOffset;
    }
    void SetDestinationIndexOffset(uint32_t slot, uint32_t offset) {
        if (SDestination* destination = destinations_.Find(slot))
            destination->index.offset = offset;
    }
    uint32_t GetDestinationIndexOffset(uint32_t slot) const {
        return destinations_[slot].index.offset;
    }
    // Copies everything about a destination of another record.
    void CopyDestinationOperand(
        const CShaderInstruction& other, uint32_t otherSlot, uint32_t slot) {
        if (SDestination* destination = destinations_.Find(slot))
            *destination = other.destinations_[otherSlot];
    }

    // The predicate that decides for each channel whether the instruction runs. It counts only if
    // the opcode token says that the instruction is predicated. A negated operand inverts it.
    void SetPredicateOperand(SSourceToken token) { predicate_ = token; }
    SSourceToken GetPredicateOperand() const { return predicate_; }

    void SetSourceOperand(uint32_t slot, SSourceToken token) {
        if (SSource* source = sources_.Find(slot))
            source->token = token;
    }
    SSourceToken GetSourceOperand(uint32_t slot) const { return sources_[slot].token; }
    SSourceToken& GetWritableSourceOperand(uint32_t slot) { return sources_[slot].token; }
    // The values of an immediate operand, as bits of the opcode's source type.
    void SetSourceImmediate(uint32_t slot, uint32_t component, uint32_t value) {
        SSource* source = sources_.Find(slot);
        if (source && component < 4)
            source->immediates[component] = value;
    }
    uint32_t GetSourceImmediate(uint32_t slot, uint32_t component) const {
        return component < 4 ? sources_[slot].immediates[component] : 0;
    }
    // The index register of the first index dimension.
    void SetSourceRelativeIndex(uint32_t slot, SSourceToken token) {
        if (SSource* source = sources_.Find(slot))
            source->index.relative = token;
    }
    SSourceToken GetSourceRelativeIndex(uint32_t slot) const {
        return sources_[slot].index.relative;
    }
    SSourceToken& GetWritableSourceRelativeIndex(uint32_t slot) {
        return sources_[slot].index.relative;
    }
    // No caller reaches this.
    void SetSourceRelativeIndexOffset(uint32_t slot, uint32_t offset) {
        if (SSource* source = sources_.Find(slot))
            source->index.relativeOffset = offset;
    }
    uint32_t GetSourceRelativeIndexOffset(uint32_t slot) const {
        return sources_[slot].index.relativeOffset;
    }
    void SetSourceIndexOffset(uint32_t slot, uint32_t offset) {
        if (SSource* source = sources_.Find(slot))
            source->index.offset = offset;
    }
    uint32_t GetSourceIndexOffset(uint32_t slot) const { return sources_[slot].index.offset; }
    // The index register of the second index dimension.
    void SetSourceSecondRelativeIndex(uint32_t slot, SSourceToken token) {
        if (SSource* source = sources_.Find(slot))
            source->secondIndex.relative = token;
    }
    SSourceToken GetSourceSecondRelativeIndex(uint32_t slot) const {
        return sources_[slot].secondIndex.relative;
    }
    SSourceToken& GetWritableSourceSecondRelativeIndex(uint32_t slot) {
        return sources_[slot].secondIndex.relative;
    }
    // No caller reaches this.
    void SetSourceSecondRelativeIndexOffset(uint32_t slot, uint32_t offset) {
        if (SSource* source = sources_.Find(slot))
            source->secondIndex.relativeOffset = offset;
    }
    uint32_t GetSourceSecondRelativeIndexOffset(uint32_t slot) const {
        return sources_[slot].secondIndex.relativeOffset;
    }
    void SetSourceSecondIndexOffset(uint32_t slot, uint32_t offset) {
        if (SSource* source = sources_.Find(slot))
            source->secondIndex.offset = offset;
    }
    uint32_t GetSourceSecondIndexOffset(uint32_t slot) const {
        return sources_[slot].secondIndex.offset;
    }
    // What kind of value a source of EShaderOpcode::Append is; never 0 there.
    // No caller reaches this.
    void SetSourceParameter(uint32_t slot, uint32_t parameter) {
        if (SSource* source = sources_.Find(slot))
            source->parameter = parameter;
    }
    uint32_t GetSourceParameter(uint32_t slot) const { return sources_[slot].parameter; }
    // Copies everything but the parameter from a source of another record.
    void CopySourceOperand(const CShaderInstruction& other, uint32_t otherSlot, uint32_t slot);

    // Set the modifiers of a source. A register gets a flag; the values of an immediate are changed
    // themselves, as the opcode's source type asks for.
    void SetSourceNegate(uint32_t slot); // changes the sign: a second call changes it back
    void SetSourceAbsolute(uint32_t slot);
    void SetSourceNegatedAbsolute(uint32_t slot); // No caller reaches this.

    // Texels to add to the address of a sample or load. An instruction has one set of offsets,
    // which counts if the address, source 0, says so.
    void SetTexelOffsets(int32_t u, int32_t v, int32_t w); // No caller reaches this.
    int32_t GetTexelOffsetU() const { return texelOffsets_[0]; }
    int32_t GetTexelOffsetV() const { return texelOffsets_[1]; }
    int32_t GetTexelOffsetW() const { return texelOffsets_[2]; }

    // The number of the label, function or interface that a label or call names.
    void SetLabelIndex(uint32_t label) { labelIndex_ = label; }
    uint32_t GetLabelIndex() const { return labelIndex_; }

    // The dimension of a resource that an index picks when the shader runs. It counts if the opcode
    // token says so, which SetResourceDimension sees to. No caller reaches this.
    void SetResourceDimension(EResourceDimension dimension) {
        resourceDimension_ = dimension;
        opcodeToken_.SetHasResourceDimension(true);
    }
    EResourceDimension GetResourceDimension() const { return resourceDimension_; }
    // No caller reaches this.
    void SetHasResourceDimension(bool on) { opcodeToken_.SetHasResourceDimension(on); }
    bool HasResourceDimension() const { return opcodeToken_.HasResourceDimension(); }

    // The output stream, for the geometry opcodes that choose one.
    void SetStreamIndex(uint32_t stream) { streamIndex_ = stream; } // No caller reaches this.
    uint32_t GetStreamIndex() const { return streamIndex_; }

    // Marks a loop that a pass of the compiler put in.
    void SetLoopFlag(bool on) { loopFlag_ = on; }
    bool GetLoopFlag() const { return loopFlag_; }

    // Tests the instruction against the rules of its opcode and finds the size of its encoded form,
    // also when a rule fails. Replicating swizzles of immediates become the identity.
    uint32_t Check();
    // The size in bytes that the last check or decoding found.
    uint32_t GetEncodedSize() const { return encodedSize_; }

    // Writes the encoded form: as many bytes as the last check found, at any address.
    uint32_t Encode(uint8_t* encoded) const;
    // Fills the record from the instruction at the start of the bytes, which may go on after it,
    // and checks it. The size that the check found leads to the next instruction. After a failure
    // the record holds what was read.
    uint32_t Decode(std::span<const uint8_t> encoded);

private:
    // One index dimension: an index register with a number to add to its value, and a number that
    // stands by itself.
    struct SIndex {
        SSourceToken relative;
        uint32_t relativeOffset = 0;
        uint32_t offset = 0;
    };
    struct SDestination {
        SDestinationToken token;
        SIndex index;
    };
    struct SSource {
        SSourceToken token;
        uint32_t immediates[4]{};
        SIndex index;
        SIndex secondIndex;
        uint32_t parameter = 0;
    };

    template <class Instruction, class Stream>
    static void TransferFields(Instruction& instruction, Stream& stream);
    // Goes through all operands even if one breaks a rule, because it also sets the swizzles of
    // immediates.
    bool CheckRules();

    SOpcodeToken opcodeToken_;
    COperandSlots<SDestination, kInlineDestinations> destinations_;
    SSourceToken predicate_;
    COperandSlots<SSource, kInlineSources> sources_;
    int32_t texelOffsets_[3]{};
    uint32_t labelIndex_ = 0;
    EResourceDimension resourceDimension_ = EResourceDimension::None;
    uint32_t encodedSize_ = 0;
    uint32_t streamIndex_ = 0;
    bool loopFlag_ = false;
};

} // namespace Dovr3D
