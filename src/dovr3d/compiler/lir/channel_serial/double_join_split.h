// Puts the doubles of eight channels together from their low and high halves, and takes them apart.
// From generation 7 on.
#pragma once

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

// How many registers each source and each destination has.
struct SDoubleHalves {
    uint32_t sourceRegisters = 0;
    uint32_t destinationRegisters = 0;
};

// JOIN_DP: sources 0 and 1 are the low and the high halves, destination 0 the doubles.
class CVorn7CSJoinDPInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, const SDoubleHalves& counts,
        CVorn7CSJoinDPInstruction*& out);
    CVorn7CSJoinDPInstruction(CMultiPoolAllocator& pool, EAluOpcode opcode, uint32_t simdWidth,
        const SDoubleHalves& counts)
        : CVorn4LIRInstruction(pool, EInstructionKind::DoublePrecisionJoin,
              static_cast<uint32_t>(opcode), simdWidth),
          counts_(counts) {}

    bool IsDoublePrecision() const override { return true; }
    bool HasSourceDestinationConflict() const override { return true; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    SDoubleHalves counts_;
};

// SPLIT_DP: source 0 is the doubles, destinations 0 and 1 the low and the high halves.
class CVorn7CSSplitDPInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, const SDoubleHalves& counts,
        CVorn7CSSplitDPInstruction*& out);
    CVorn7CSSplitDPInstruction(CMultiPoolAllocator& pool, EAluOpcode opcode, uint32_t simdWidth,
        const SDoubleHalves& counts)
        : CVorn4LIRInstruction(pool, EInstructionKind::DoublePrecisionSplit,
              static_cast<uint32_t>(opcode), simdWidth),
          counts_(counts) {}

    bool IsDoublePrecision() const override { return true; }
    bool HasSourceDestinationConflict() const override { return true; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    SDoubleHalves counts_;
};

} // namespace Dovr3D
