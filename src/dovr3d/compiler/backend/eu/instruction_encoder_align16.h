// The encoder of instructions whose operands are addressed by register, half, swizzle and write
// mask. The instructions with three sources have this form alone, in a layout of their own:
//
//     encoder.Begin(EUOpcode::Mad, 8);
//     encoder.SetThreeSourceDestination(EURegisterFile::General, 10, 0, EUType::F);
//     encoder.SetThreeSourceSource(0, 12, 0, EUType::F);
//     ...
#pragma once

#include <optional>

#include "dovr3d/compiler/backend/eu/create_for_platform.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder.h"

namespace Dovr3D {

class CVorn6EUInstructionEncoder_Align16 final : public CVorn6EUInstructionEncoder {
public:
    // Answers an encoder with one reference, which holds a "nop".
    static uint32_t Create(
        const SPlatformDescriptor& platform, CVorn6EUInstructionEncoder_Align16*& encoder) {
        return CreateForPlatform(platform, encoder);
    }
    explicit CVorn6EUInstructionEncoder_Align16(uint32_t generation)
        : CVorn6EUInstructionEncoder(generation) {
        Reset();
    }

    void Begin(EUOpcode opcode, uint32_t channels) override {
        if (IsSend(opcode))
            ResetToSend();
        else if (IsThreeSource(opcode))
            ResetToThreeSourceNop();
        else
            Reset();
        SetOpcode(opcode);
        SetExecutionSize(channels);
    }
    // A fresh instruction of any form writes all four components and reads them in their order.
    void Reset() override { instruction_ = {{0x0080017E, 0x200F0000, 0x000E0004, 0x000E0004}}; }
    void ResetToSend() override { instruction_ = {{0x00000131, 0x200F0421, 0x000E0004, 0}}; }
    void ResetToThreeSourceNop() {
        instruction_ = {{0x0000017E, 0x001E0000, 0x390001C8, 0x00072000}};
    }

    void SetCompressionControl(uint32_t quarter) override;
    // Does nothing from generation 7 on.
    void SetSecondHalf(bool second) override {
        if (generation_ == kGeneration6)
            CVorn6EUInstructionEncoder::SetSecondHalf(second);
    }

    // Encodes a whole "mov" that runs in all channels, whatever their mask. A vertical stride
    // without a code counts as 4. No caller reaches this.
    void EncodeMoveToMessage(
        const SMessageMove& move, uint32_t verticalStride, std::optional<SEUSwizzle> swizzle = {});

    // ---- The three-source form. Its sources are general registers, 0 to 2.

    void SetThreeSourceFlagRegister(uint32_t flag) {
        if (generation_ == kGeneration6)
            instruction_.Set(EUField::kThreeSourceFlagSubRegister, flag & 1);
        else
            instruction_.Set(EUField::kThreeSourceFlagRegister, flag & 3);
    }
    // On generation 6 these instructions read floats and may write message registers. From
    // generation 7 on they have a type, but no register file.
    void SetThreeSourceDestination(
        EURegisterFile file, uint32_t registerNumber, uint32_t element, EUType type);
    void SetThreeSourceWriteMask(uint32_t mask) {
        instruction_.Set(EUField::kThreeSourceWriteMask, mask);
    }
    // No caller reaches this.
    void SetThreeSourceWriteMask(bool x, bool y, bool z, bool w) {
        SetThreeSourceWriteMask(x | y << 1 | z << 2 | w << 3);
    }
    // The three sources share one type: the one written last.
    void SetThreeSourceSource(
        uint32_t source, uint32_t registerNumber, uint32_t element, EUType type);
    void SetThreeSourceSwizzle(uint32_t source, SEUSwizzle swizzle) {
        SetOfSource(EUField::kThreeSourceSwizzle, source, swizzle.Pack());
    }
    // Makes all channels read one element.
    void SetThreeSourceReplicate(uint32_t source, bool replicate) {
        SetOfSource(EUField::kThreeSourceReplicate, source, replicate);
    }
    void SetThreeSourceNegate(uint32_t source, bool negate) {
        SetOfSource(EUField::kThreeSourceNegate, source, negate);
    }
    void SetThreeSourceAbsolute(uint32_t source, bool absolute) {
        SetOfSource(EUField::kThreeSourceAbsolute, source, absolute);
    }

    // The fields for an instruction's types exist from generation 7 on.
    void SetThreeSourceDestinationType(EUType type) {
        instruction_.Set(EUField::kThreeSourceDestinationType, ToThreeSourceType(type));
    }
    void SetThreeSourceSourceType(EUType type) {
        instruction_.Set(EUField::kThreeSourceSourceType, ToThreeSourceType(type));
    }
};

inline void CVorn6EUInstructionEncoder_Align16::SetCompressionControl(uint32_t quarter) {
    const EUOpcode opcode = GetOpcode();
    bool hasQuarter = false;
    switch (GetChannels()) {
    case 4:
        // Four channels of doubles fill a register. Generation 7.5 wants to be told the quarter for
        // them, too.
        hasQuarter = generation_ == kGeneration7_5 && IsThreeSource(opcode);
        break;
    case 8:
        hasQuarter = quarter <= 3;
        break;
    case 16:
        hasQuarter = opcode == EUOpcode::Bfe || opcode == EUOpcode::Bfi2;
        break;
    }
    if (opcode == EUOpcode::Endif)
        hasQuarter = true;
    instruction_.Set(EUField::kCompressionControl, hasQuarter ? quarter & 3 : 0);
}

inline void CVorn6EUInstructionEncoder_Align16::SetThreeSourceDestination(
    EURegisterFile file, uint32_t registerNumber, uint32_t element, EUType type) {
    instruction_.Set(EUField::kThreeSourceDestinationRegister, registerNumber);
    instruction_.Set(
        EUField::kThreeSourceDestinationSubRegister, ElementOffset(element, type) >> 2 & 7);
    if (generation_ != kGeneration6)
        SetThreeSourceDestinationType(type);
    else if (file == EURegisterFile::General || file == EURegisterFile::Message)
        instruction_.Set(EUField::kThreeSourceMessageDestination, file == EURegisterFile::Message);
}

inline void CVorn6EUInstructionEncoder_Align16::SetThreeSourceSource(
    uint32_t source, uint32_t registerNumber, uint32_t element, EUType type) {
    SetOfSource(EUField::kThreeSourceRegister, source, registerNumber);
    SetOfSource(EUField::kThreeSourceSubRegister, source, ElementOffset(element, type) >> 2 & 7);
    if (generation_ != kGeneration6)
        SetThreeSourceSourceType(type);
}

} // namespace Dovr3D
