// Computes what only pixel shaders ask for: where a pixel lies, how thick the fog is before it,
// which side of its triangle it shows, which pixels and samples are left.
//
// Sources, in this order; R is a register for all channels, often one of the thread's headers:
//
//     FX, FY                     R: the header with the corners of the squares of pixels
//     PIXELFOG…                  distance, R: linear fog has its end and its slope in elements 4
//                                and 5, the others their densities in 6 and 7
//     LRP                        weight of the first colour, the colours
//     FRONTFACING                R: the thread's first header
//     SIMD_CLAMP_NAN             four values, R: the mask of channels, one element
//     PIXELMASK                  R: the header with the mask of drawn pixels
//     SAMPLEMASK                 the same, and R: another mask, one element
//     SIMD_…_SAMPLEINDEX         R: the numbers that tell a square's samples apart, a byte each,
//                                R: the thread's first header
//
// Those whose answer is a bit write it to a flag, the fixed destination; so does SIMD_CLAMP_NAN on
// its way. All others write values.
//
// This class serves generation 6; pixel_alu_vorn7.h derives that of the later ones, which have more
// opcodes.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn6PSALUInstruction : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EPixelOpcode opcode, uint32_t simdWidth, CVorn6PSALUInstruction*& out);
    CVorn6PSALUInstruction(CMultiPoolAllocator& pool, EPixelOpcode opcode, uint32_t simdWidth)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::PixelAlu, static_cast<uint32_t>(opcode), simdWidth) {}

    EPixelOpcode GetPixelOpcode() const { return static_cast<EPixelOpcode>(GetOpcode()); }

    bool AcceptsCopyPropagation() const override { return !Is(EPixelOpcode::LRP); }
    bool HasSourceDestinationConflict() const override {
        return GetDestinationCount() || CVorn4LIRInstruction::HasSourceDestinationConflict();
    }
    // Results that come from the thread's headers alone are written in all channels.
    bool WritesAllChannels(uint32_t destination) const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    struct SOperands {
        EPixelOpcode opcode;
        // How many sources have the size of a value, and how many behind them have one register.
        uint8_t values;
        uint8_t registers;
        uint8_t results;
        bool writesFlag = false;
    };
    // Answers null for an opcode that the class doesn't have.
    virtual const SOperands* FindOperands() const;
    uint32_t SetUpOperands() override;

    // Emits which sample each square of pixels is drawn for. `pairMask` finds in the thread's
    // header the pair of samples at which the thread begins.
    uint32_t EmitSampleIndex(CVorn4CodeGeneratorContext& context, uint32_t pairMask) const;

private:
    uint32_t EmitSquareIndex(CVorn4CodeGeneratorContext& context) const;
};

} // namespace Dovr3D
