// Changes one field in the header of a message to the URB. Source 0 is the header, a whole
// register, and destination 0 the changed one.
//
// URB_MESSAGE_HEADER_SET_IMM_VALUE writes a constant, URB_MESSAGE_HEADER_SET_DYN_VALUE the
// component of source 1 that its swizzle picks first.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

struct SUrbHeaderField {
    uint32_t element = 0; // a doubleword of the header
    // A computed value has 32 bits, or 16 in one of the doubleword's halves.
    uint32_t firstBit = 0;
    uint32_t bitCount = 32;
    // The constant that URB_MESSAGE_HEADER_SET_IMM_VALUE writes.
    uint32_t value = 0;
    // Whether a computed value is taken from the second of two objects.
    bool isOfSecondObject = false;
};

class CVorn7CPURBMessageHeaderInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EVorn7ParallelOpcode opcode, uint32_t simdWidth, const SUrbHeaderField& field,
        CVorn7CPURBMessageHeaderInstruction*& out) {
        return CreateInstructionFor<void, CVorn7CPURBMessageHeaderInstruction>(
            descriptor, out, pool, opcode, simdWidth, field);
    }
    CVorn7CPURBMessageHeaderInstruction(CMultiPoolAllocator& pool, EVorn7ParallelOpcode opcode,
        uint32_t simdWidth, const SUrbHeaderField& field)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::UrbMessageHeader, static_cast<uint32_t>(opcode), simdWidth),
          field_(field) {
        SetFlags(kNoMask);
    }

    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    bool IsComputed() const { return Is(EVorn7ParallelOpcode::URB_MESSAGE_HEADER_SET_DYN_VALUE); }

    const SUrbHeaderField field_;
};

} // namespace Dovr3D
