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

class CDoubleHalvesInstruction : public CVorn4LIRInstruction {
public:
    bool IsDoublePrecision() const override { return true; }
    bool HasSourceDestinationConflict() const override { return true; }

protected:
    CDoubleHalvesInstruction(CMultiPoolAllocator& pool, EInstructionKind kind, EAluOpcode opcode,
        uint32_t simdWidth, const SDoubleHalves& counts)
        : CVorn4LIRInstruction(pool, kind, static_cast<uint32_t>(opcode), simdWidth),
          counts_(counts) {}

    uint32_t SetUpOperands() override;

private:
    const SDoubleHalves counts_;
};

// JOIN_DP: sources 0 and 1 are the low and the high halves, destination 0 the doubles.
class CVorn7CSJoinDPInstruction final : public CDoubleHalvesInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, const SDoubleHalves& counts,
        CVorn7CSJoinDPInstruction*& out) {
        return CreateDoubleInstruction(descriptor, out, pool, opcode, simdWidth, counts);
    }
    CVorn7CSJoinDPInstruction(CMultiPoolAllocator& pool, EAluOpcode opcode, uint32_t simdWidth,
        const SDoubleHalves& counts)
        : CDoubleHalvesInstruction(
              pool, EInstructionKind::DoublePrecisionJoin, opcode, simdWidth, counts) {}

    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;
};

// SPLIT_DP: source 0 is the doubles, destinations 0 and 1 the low and the high halves.
class CVorn7CSSplitDPInstruction final : public CDoubleHalvesInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, const SDoubleHalves& counts,
        CVorn7CSSplitDPInstruction*& out) {
        return CreateDoubleInstruction(descriptor, out, pool, opcode, simdWidth, counts);
    }
    CVorn7CSSplitDPInstruction(CMultiPoolAllocator& pool, EAluOpcode opcode, uint32_t simdWidth,
        const SDoubleHalves& counts)
        : CDoubleHalvesInstruction(
              pool, EInstructionKind::DoublePrecisionSplit, opcode, simdWidth, counts) {}

    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;
};

} // namespace Dovr3D
