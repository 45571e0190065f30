// Asks, from generation 7 on, for the weights of a triangle's corners at another place than the
// pixel's centre: at an offset from it, at one of its samples or at the middle of what is covered.
//
// EVAL_SLOT_OFFSET has two sources, each pixel's offsets along x and y; destination 1 is then the
// payload. Destination 0 is the answer: two values, whose registers alternate.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

struct SEvaluationOptions {
    // Tells which half of the pixels the message is for.
    uint32_t channelGroup = 0;
    // For EVAL_MESSAGE_OFFSET: an offset for all pixels, in sixteenths of one, from -8 to 7.
    int32_t offsetX = 0;
    int32_t offsetY = 0;
    // For EVAL_SAMPLEINDEX: the number of the sample.
    uint32_t sampleIndex = 0;
};

class CVorn7PSEvalInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EPixelOpcode opcode, uint32_t simdWidth, const SEvaluationOptions& options,
        CVorn7PSEvalInstruction*& out);
    CVorn7PSEvalInstruction(CMultiPoolAllocator& pool, EPixelOpcode opcode, uint32_t simdWidth,
        const SEvaluationOptions& options)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::PixelAlu, static_cast<uint32_t>(opcode), simdWidth),
          options_(options) {}

    uint32_t GetPayloadDestination() const override {
        return GetDestinationCount() > 1 ? 1 : kNoDestination;
    }
    bool AssemblesPayload() const override { return GetDestinationCount() > 1; }
    uint32_t GetMaskedPlacement(uint32_t) const override { return kWholePlacement; }
    bool IsValueNumberingCandidate() const override { return false; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
    SPayloadElement LocateInPayload(uint32_t position) const override;

private:
    // How many registers one value has.
    uint32_t GetRegisterCount() const { return GetSimdWidth() / 8; }
    uint32_t BuildDescriptor(const CVorn4CodeGeneratorContext& context, uint32_t length) const;

    const SEvaluationOptions options_;
};

} // namespace Dovr3D
