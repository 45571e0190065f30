// The encoder of instructions whose operands are addressed by register, byte and region.
#pragma once

#include <optional>

#include "dovr3d/compiler/backend/eu/create_for_platform.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder.h"

namespace Dovr3D {

class CVorn6EUInstructionEncoder_Align1 final : public CVorn6EUInstructionEncoder {
public:
    // Answers an encoder with one reference, which holds a "nop".
    static uint32_t Create(
        const SPlatformDescriptor& platform, CVorn6EUInstructionEncoder_Align1*& encoder) {
        return CreateForPlatform(platform, encoder);
    }
    explicit CVorn6EUInstructionEncoder_Align1(uint32_t generation)
        : CVorn6EUInstructionEncoder(generation) {
        Reset();
    }

    void Begin(EUOpcode opcode, uint32_t channels) override {
        assert(!IsThreeSource(opcode));
        if (IsSend(opcode))
            ResetToSend();
        else
            Reset();
        SetOpcode(opcode);
        SetExecutionSize(channels);
    }
    // Makes the instruction a "nop" of one channel.
    void Reset() override { instruction_ = {{0x0000007E, 0, 0, 0}}; }
    // Makes the instruction a "send" of general registers, all of type UD.
    void ResetToSend() override { instruction_ = {{0x00000031, 0x00000421, 0, 0}}; }

    void SetCompressionControl(uint32_t quarter) override {
        const uint32_t channels = GetChannels();
        const bool hasQuarter = channels == 4 || channels == 8 || channels == 16;
        instruction_.Set(EUField::kCompressionControl, hasQuarter && quarter <= 3 ? quarter : 0);
    }

    // Encodes a whole "mov" that runs in all channels, whatever their mask. Without a region each
    // channel copies its own element. No caller reaches this.
    void EncodeMoveToMessage(const SMessageMove& move, std::optional<SEURegion> region = {});
};

} // namespace Dovr3D
