// Computes on doubles of vertex, geometry, hull and domain shaders, from generation 7 on: moves,
// arithmetic and conversions.
//
// A register holds two doubles where it would have four components: the first in x and y, the
// second in z and w. Masks and swizzles name those pairs. A 32-bit result or source has one
// component for each double.
//
//     DMOVC              source 1 where source 0, 32 bits wide, is not 0, else source 2. Fixed
//                        destination 0 is a flag to work with
//     DTOF … ITOD        destination 1 is a register to work with
//
// These instructions are never predicated.
#pragma once

#include "dovr3d/compiler/lir/channel_parallel/alu.h"

namespace Dovr3D {

class CVorn7CPALUDPInstruction final : public CVorn4CPALUInstruction {
public:
    // `registerCount` is the size of the operands of DMOV.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, uint32_t registerCount,
        CVorn7CPALUDPInstruction*& out) {
        return CreateDoubleInstruction(
            descriptor, out, pool, descriptor, opcode, simdWidth, registerCount);
    }
    CVorn7CPALUDPInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, uint32_t registerCount)
        : CVorn4CPALUInstruction(pool, descriptor, opcode, simdWidth, registerCount, false) {}

    bool IsDoublePrecision() const override { return true; }
    // Only moves treat the two components of a double separately.
    bool IsComponentWise() const override { return false; }
    bool SupportsComponentMask(uint32_t, bool) const override { return false; }
    bool IsFoldTargetOpcode() const override { return false; }
    bool AcceptsCopyPropagation() const override { return !Is(EParallelOpcode::DMAD); }
    bool HasSourceDestinationConflict() const override;
    // Does not fold constants: the known ones have 32 bits.
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override {
        return CVorn4LIRInstruction::Simplify(replacement, table, known);
    }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
    uint32_t GetTemporaryRegisterCount() const override;
};

} // namespace Dovr3D
