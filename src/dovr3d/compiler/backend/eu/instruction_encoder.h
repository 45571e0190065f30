// The builder of native instructions. An emitter begins an instruction, sets its fields and hands
// it to the code generator context, which copies it:
//
//     encoder.Begin(EUOpcode::Add, 8);
//     encoder.SetDestination(EURegisterFile::General, 10, 0, EUType::F);
//     encoder.SetSource(0, EURegisterFile::General, 12, 0, EUType::F);
//     encoder.SetImmediateSource(1, kOneAsBits, EUType::F);
//     result = context.AddInstruction(encoder.GetNativeInstruction());
//
// The order matters: the quarter and the sources read the opcode and the execution size, and an
// immediate fills the whole last word, so it comes last. Debug builds stop at a call that makes no
// sense for the instruction begun, or at a number that its field cannot hold.
#pragma once

#include <array>
#include <cstdint>
#include <iterator>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

// The caches that serve as data port; which unit that is depends on the generation.
enum class EUDataPort : uint32_t {
    DataCache = 0,
    RenderCache = 1,
    SamplerCache = 2,
    ConstantCache = 3,
    DataCache1 = 4, // generation 7.5 alone
};

// The units in which a message may count its offsets.
enum class EUOffsetUnit : uint32_t { OWords = 0, DWords = 1, Bytes = 2 };

// Describes a copy of general registers into the payload of a message.
struct SMessageMove {
    uint32_t destinationRegister;
    uint32_t sourceRegister;
    uint32_t sourceElement;
    uint32_t channels;
    EUType type;
    bool negate = false;
    bool absolute = false;
};

// Holds the one instruction being built and knows the generation it is for. Its two subclasses
// address operands by region (Align1) or by swizzle and write mask (Align16); one object of each
// serves a whole kernel. One class covers all generations, because what they encode differently is
// a bit here and there.
class CVorn6EUInstructionEncoder : public Ktl::CObject<CAllocator> {
public:
    // The instruction being built. The context may still change it in AddInstruction.
    SEUInstruction& GetNativeInstruction() { return instruction_; }
    const SEUInstruction& GetNativeInstruction() const { return instruction_; }

    // Whether instructions are encoded for this generation, a value of
    // SPlatformDescriptor::renderCoreGeneration.
    bool IsPlatform(uint32_t generation) const { return generation == generation_; }
    // The file of registers in which the payload of a send lies.
    EURegisterFile GetMessageRegisterFile() const {
        return generation_ == kGeneration6 ? EURegisterFile::Message : EURegisterFile::General;
    }

    // ---- The instruction as a whole

    // Resets to the template that fits the opcode, then writes opcode and execution size.
    virtual void Begin(EUOpcode opcode, uint32_t channels) = 0;
    virtual void Reset() = 0;
    virtual void ResetToSend() = 0;

    void SetOpcode(EUOpcode opcode) { instruction_.Set(EUField::kOpcode, opcode); }
    // A count other than 1, 2, 4, 8, 16 and 32 changes nothing.
    void SetExecutionSize(uint32_t channels) {
        SetIfEncodable(EUField::kExecutionSize, EncodeWidth(channels, kMostChannels));
    }
    // Chooses which quarter of the dispatch executes, or which half in instructions of 16 channels.
    // Clears the field where the instruction cannot have one.
    virtual void SetCompressionControl(uint32_t quarter) = 0;
    // Like SetCompressionControl, for an emitter that splits its work in two.
    virtual void SetSecondHalf(bool second);
    // Does nothing on generation 6.
    void SetNibbleControl(bool second) {
        if (generation_ != kGeneration6)
            instruction_.Set(EUField::kNibbleControl, second);
    }

    void SetMaskControl(bool noMask) { instruction_.Set(EUField::kNoMask, noMask); }
    // Modes 0 and 1 clear and set the bit; every other mode leaves it as it is.
    // No caller reaches this.
    void SetMaskControlChecked(uint32_t mode) {
        if (mode <= 1)
            SetMaskControl(mode == 1);
    }
    void SetThreadControl(EUThreadControl control) {
        instruction_.Set(EUField::kThreadControl, control);
    }
    void SetAccumulatorWriteEnable(bool enable) {
        instruction_.Set(EUField::kAccumulatorWrite, enable);
    }
    void SetSaturate(bool saturate) { instruction_.Set(EUField::kSaturate, saturate); }

    // ---- Flags

    void SetPredicateControl(EUPredicate predicate) {
        instruction_.Set(EUField::kPredicate, predicate);
    }
    void SetPredicateInverse(bool inverse) {
        instruction_.Set(EUField::kPredicateInverse, inverse);
    }
    void SetConditionalModifier(EUCondition condition) {
        assert(!IsSend(GetOpcode()) && GetOpcode() != EUOpcode::Math);
        instruction_.Set(EUField::kCondition, condition);
    }
    // Names the flag that the predicate reads and the condition writes, as register * 2 +
    // sub-register. Generation 6 has one register; a flag beyond it changes nothing.
    void SetFlagRegister(uint32_t flag) {
        if (generation_ != kGeneration6)
            instruction_.Set(EUField::kFlagRegister, flag & 3);
        else if (flag <= 1)
            instruction_.Set(EUField::kFlagSubRegister, flag);
    }

    // ---- Messages, mathematics, jumps

    void SetSharedFunctionId(EUSharedFunction function) {
        assert(IsSend(GetOpcode()));
        instruction_.Set(EUField::kSharedFunction, function);
    }
    // Sets the shared function that serves a data port; 0 for a port that the generation lacks.
    void SetDataPortTarget(EUDataPort port);
    // Makes source 0 the first register of the payload.
    void SetMessageSource(uint32_t registerNumber, EUType type);
    void SetMathFunction(EUMathFunction function) {
        assert(GetOpcode() == EUOpcode::Math);
        instruction_.Set(EUField::kMathFunction, function);
    }
    // Jumps take distances in units of 8 bytes or, until the labels are resolved, the numbers of
    // labels.
    void SetJumpCount(int32_t count);
    void SetJumpTarget(int32_t jip) {
        instruction_.Set(EUField::kJumpTarget, static_cast<uint16_t>(jip));
    }
    void SetUpdateTarget(int32_t uip) {
        instruction_.Set(EUField::kUpdateTarget, static_cast<uint16_t>(uip));
    }
    // Converts an offset in bytes to the unit, rounding towards zero.
    static constexpr int32_t ConvertByteOffset(int32_t offset, EUOffsetUnit unit) {
        return unit == EUOffsetUnit::OWords   ? offset / 16
               : unit == EUOffsetUnit::DWords ? offset / 4
                                              : offset;
    }

    // ---- Destination. `element` counts in the size of the given type.

    void SetDestinationRegisterFile(EURegisterFile file) {
        instruction_.Set(EUField::kDestinationRegisterFile, file);
    }
    void SetDestinationType(EUType type) { instruction_.Set(EUField::kDestinationType, type); }
    // Sets a destination with a horizontal stride of 1.
    void SetDestination(
        EURegisterFile file, uint32_t registerNumber, uint32_t element, EUType type);
    // The address of the register, in bytes, is this sub-register of a0 plus the immediate.
    void SetDestinationIndirect(
        EURegisterFile file, uint32_t addressSubRegister, int32_t immediate, EUType type);
    // Leaves the write mask as it is.
    void SetDestinationAlign16(
        EURegisterFile file, uint32_t registerNumber, uint32_t element, EUType type);
    // A stride other than 0, 1, 2 and 4 elements changes nothing.
    void SetDestinationHorizontalStride(uint32_t elements) {
        SetIfEncodable(EUField::kDestinationHorizontalStride, EncodeStride(elements));
    }
    // Sets the components that an Align16 instruction writes; x is bit 0.
    void SetDestinationChannelEnables(uint32_t mask) {
        assert(IsAlign16());
        instruction_.Set(EUField::kDestinationWriteMask, mask);
    }
    // No caller reaches this.
    void SetDestinationChannelEnables(bool x, bool y, bool z, bool w) {
        SetDestinationChannelEnables(x | y << 1 | z << 2 | w << 3);
    }

    // ---- Sources 0 and 1; any other number changes nothing. The functions that set a whole
    // operand leave its modifiers as they are.

    void SetSourceRegisterFile(uint32_t source, EURegisterFile file) {
        SetOfSource(EUField::kSourceRegisterFile, source, file);
    }
    void SetSourceType(uint32_t source, EUType type) {
        SetOfSource(EUField::kSourceType, source, type);
    }
    // Sets a source with the region in which each channel reads its own element.
    void SetSource(uint32_t source, EURegisterFile file, uint32_t registerNumber, uint32_t element,
        EUType type);
    void SetSourceIndirect(uint32_t source, EURegisterFile file, uint32_t addressSubRegister,
        int32_t immediate, EUType type);
    // Leaves the swizzle as it is.
    void SetSourceAlign16(uint32_t source, EURegisterFile file, uint32_t registerNumber,
        uint32_t element, EUType type);
    // An instruction has one immediate at most, and it is the last source.
    void SetImmediateSource(uint32_t source, uint32_t value, EUType type);

    // A count that has no code leaves its field as it is.
    void SetSourceRegion(uint32_t source, SEURegion region);
    void SetSourceVerticalStride(uint32_t source, uint32_t elements) {
        assert(HasRoomFor(source));
        if (source < std::size(EUField::kSourceVerticalStride))
            SetIfEncodable(EUField::kSourceVerticalStride[source], EncodeStride(elements));
    }
    // For an indirect source: the n-th row of the region takes its address from the n-th
    // sub-register, counted from the one that was set. The region's vertical stride does not
    // matter.
    void SetSourceAddressForEachRow(uint32_t source, SEURegion region) {
        constexpr uint32_t kAddressForEachRow = 15;
        SetSourceRegion(source, region);
        SetOfSource(EUField::kSourceVerticalStride, source, kAddressForEachRow);
    }
    void SetSourceSwizzle(uint32_t source, SEUSwizzle swizzle) {
        assert(IsAlign16() && HasRoomFor(source));
        SetOfSource(EUField::kSourceSwizzleXY, source, swizzle.Pack() & 0xF);
        SetOfSource(EUField::kSourceSwizzleZW, source, swizzle.Pack() >> 4);
    }
    void SetSourceNegate(uint32_t source, bool negate) {
        assert(HasRoomFor(source));
        SetOfSource(EUField::kSourceNegate, source, negate);
    }
    void SetSourceAbsolute(uint32_t source, bool absolute) {
        assert(HasRoomFor(source));
        SetOfSource(EUField::kSourceAbsolute, source, absolute);
    }

protected:
    explicit CVorn6EUInstructionEncoder(uint32_t generation) : generation_(generation) {}

    EUOpcode GetOpcode() const { return instruction_.Get<EUOpcode>(EUField::kOpcode); }
    uint32_t GetChannels() const { return 1u << instruction_.Get(EUField::kExecutionSize); }
    bool IsAlign16() const { return instruction_.Get(EUField::kAccessMode); }
    // An immediate, whichever source it is, fills the word of source 1.
    bool HasRoomFor(uint32_t source) const {
        return source != 1 ||
               (instruction_.Get<EURegisterFile>(EUField::kSourceRegisterFile[0]) !=
                       EURegisterFile::Immediate &&
                   instruction_.Get<EURegisterFile>(EUField::kSourceRegisterFile[1]) !=
                       EURegisterFile::Immediate);
    }

    void SetIfEncodable(SEUField field, uint32_t code) {
        if (code <= field.Mask())
            instruction_.Set(field, code);
    }
    template <size_t Sources, class Value>
    void SetOfSource(const SEUField (&fields)[Sources], uint32_t source, Value value) {
        if (source < Sources)
            instruction_.Set(fields[source], value);
    }

    SEUInstruction instruction_;
    const uint32_t generation_;
};

// The functions from here on are inline: with constant arguments they become a few masks.

inline void CVorn6EUInstructionEncoder::SetSecondHalf(bool second) {
    const uint32_t channels = GetChannels();
    SetCompressionControl(!second ? 0 : channels == 8 ? 1 : channels == 16 ? 2 : 0);
}

inline void CVorn6EUInstructionEncoder::SetDataPortTarget(EUDataPort port) {
    using enum EUSharedFunction;
    static constexpr std::array kTargets6 = {
        SamplerCache, RenderCache, SamplerCache, ConstantCache, Null};
    static constexpr std::array kTargets7 = {
        DataCache, RenderCache, SamplerCache, ConstantCache, Null};
    static constexpr std::array kTargets7_5 = {
        DataCache, RenderCache, SamplerCache, ConstantCache, DataCache1};
    const auto& targets = generation_ == kGeneration6   ? kTargets6
                          : generation_ == kGeneration7 ? kTargets7
                                                        : kTargets7_5;
    const auto index = static_cast<uint32_t>(port);
    SetSharedFunctionId(index < targets.size() ? targets[index] : Null);
}

inline void CVorn6EUInstructionEncoder::SetMessageSource(uint32_t registerNumber, EUType type) {
    if (IsAlign16())
        SetSourceAlign16(0, GetMessageRegisterFile(), registerNumber, 0, type);
    else
        SetSource(0, GetMessageRegisterFile(), registerNumber, 0, type);
}

inline void CVorn6EUInstructionEncoder::SetJumpCount(int32_t count) {
    SetDestinationRegisterFile(EURegisterFile::Architecture);
    SetDestinationType(EUType::W);
    instruction_.Set(EUField::kJumpCount, static_cast<uint16_t>(count));
}

inline void CVorn6EUInstructionEncoder::SetDestination(
    EURegisterFile file, uint32_t registerNumber, uint32_t element, EUType type) {
    assert(!IsAlign16());
    SetDestinationRegisterFile(file);
    SetDestinationType(type);
    instruction_.Set(EUField::kDestinationSubRegister, ElementOffset(element, type) & 31);
    instruction_.Set(EUField::kDestinationRegister, registerNumber);
    instruction_.Set(EUField::kDestinationHorizontalStride, EncodeStride(1));
    instruction_.Set(EUField::kDestinationIndirect, false);
}

inline void CVorn6EUInstructionEncoder::SetDestinationIndirect(
    EURegisterFile file, uint32_t addressSubRegister, int32_t immediate, EUType type) {
    assert(!IsAlign16());
    SetDestinationRegisterFile(file);
    SetDestinationType(type);
    instruction_.Set(EUField::kDestinationAddressImmediate, immediate & 0x3FF);
    instruction_.Set(EUField::kDestinationAddressSubRegister, addressSubRegister & 7);
    instruction_.Set(EUField::kDestinationHorizontalStride, EncodeStride(1));
    instruction_.Set(EUField::kDestinationIndirect, true);
}

inline void CVorn6EUInstructionEncoder::SetDestinationAlign16(
    EURegisterFile file, uint32_t registerNumber, uint32_t element, EUType type) {
    assert(IsAlign16());
    SetDestinationRegisterFile(file);
    SetDestinationType(type);
    instruction_.Set(EUField::kDestinationHalf, ElementOffset(element, type) >> 4 & 1);
    instruction_.Set(EUField::kDestinationRegister, registerNumber);
    instruction_.Set(EUField::kDestinationIndirect, false);
}

inline void CVorn6EUInstructionEncoder::SetSource(
    uint32_t source, EURegisterFile file, uint32_t registerNumber, uint32_t element, EUType type) {
    assert(!IsAlign16());
    // The region of each execution size: <0;1,0>, <2;2,1>, <4;4,1>, then <8;8,1>.
    static constexpr uint32_t kRegions[8] = {
        0x000, 0x045, 0x069, 0x08D, 0x08D, 0x08D, 0x000, 0x000};
    SetSourceRegisterFile(source, file);
    SetSourceType(source, type);
    assert(HasRoomFor(source));
    SetOfSource(
        EUField::kSourceRegion, source, kRegions[instruction_.Get(EUField::kExecutionSize)]);
    SetOfSource(EUField::kSourceRegister, source, registerNumber);
    SetOfSource(EUField::kSourceIndirect, source, false);
    SetOfSource(EUField::kSourceSubRegister, source, ElementOffset(element, type) & 31);
}

inline void CVorn6EUInstructionEncoder::SetSourceIndirect(uint32_t source, EURegisterFile file,
    uint32_t addressSubRegister, int32_t immediate, EUType type) {
    assert(!IsAlign16());
    SetSourceRegisterFile(source, file);
    SetSourceType(source, type);
    SetSourceRegion(source, {4, 4, 1});
    SetOfSource(EUField::kSourceAddressImmediate, source, immediate & 0x3FF);
    SetOfSource(EUField::kSourceAddressSubRegister, source, addressSubRegister & 7);
    SetOfSource(EUField::kSourceIndirect, source, true);
}

inline void CVorn6EUInstructionEncoder::SetSourceAlign16(
    uint32_t source, EURegisterFile file, uint32_t registerNumber, uint32_t element, EUType type) {
    assert(IsAlign16());
    SetSourceRegisterFile(source, file);
    SetSourceType(source, type);
    SetSourceVerticalStride(source, 4);
    SetOfSource(EUField::kSourceRegister, source, registerNumber);
    SetOfSource(EUField::kSourceIndirect, source, false);
    SetOfSource(EUField::kSourceHalf, source, ElementOffset(element, type) >> 4 & 1);
}

inline void CVorn6EUInstructionEncoder::SetImmediateSource(
    uint32_t source, uint32_t value, EUType type) {
    assert(type != EUType::UB && "an immediate cannot be a byte");
    instruction_.Set(EUField::kImmediate, value);
    SetSourceRegisterFile(source, EURegisterFile::Immediate);
    SetSourceType(source, type);
}

inline void CVorn6EUInstructionEncoder::SetSourceRegion(uint32_t source, SEURegion region) {
    if (source >= std::size(EUField::kSourceRegion))
        return;
    SetSourceVerticalStride(source, region.verticalStride);
    SetIfEncodable(EUField::kSourceWidth[source], EncodeWidth(region.width, kLargestWidth));
    SetIfEncodable(EUField::kSourceHorizontalStride[source], EncodeStride(region.horizontalStride));
}

} // namespace Dovr3D
