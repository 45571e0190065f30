// Computes on vectors of vertex, geometry, hull and domain shaders: moves, conversions, arithmetic,
// logic, selects, mathematical functions.
//
// A register holds the components x, y, z and w of one value; with eight channels it has those of
// two vertices, with four it is half of a native register. Each source picks its components by its
// swizzle, each destination writes those of its mask.
//
// Destination 0 is the result; where an opcode has more:
//
//     IMUL, UMUL, IMUL_I, UMUL_I     0: the high half of the product, 1: the low half
//     UADDC, USUBB                   1: the carry or borrow
//     FSINCOS                        0: a group of registers; the cosine has its second half
//     FACOS, FATAN                   fixed destination 0 is a flag to work with
//
// Some have a temporary beside them, as their last destination.
//
// Opcodes ending in _I, _II, _IR and _RI have immediates of their own, which are not counted among
// the sources: MOV_I has no source at all, FMAD_RI computes source 0 × source 1 + immediate 0. The
// others may have an immediate in place of their last source.
//
// A predicated instruction and every select has a flag as fixed source 0. The flag's swizzle may
// replicate one of its components.
//
// The base knows what all generations have in common; Create makes the class of the platform's.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/modifier_bases.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4CPALUInstruction : public CArithmeticInstruction<4> {
public:
    // `registerCount` is the size of the results of mathematical functions and of MOV_I.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool isPredicated,
        CVorn4CPALUInstruction*& out);

    EParallelOpcode GetParallelOpcode() const { return static_cast<EParallelOpcode>(GetOpcode()); }
    // Whether the opcode has immediates of its own: immediate 0 then is one of these, and does not
    // stand for source 0.
    bool IsImmediateForm() const;

    bool IsMoveImmediate() const override {
        return Is(EParallelOpcode::MOV_I) || Is(EParallelOpcode::VFMOV_I);
    }
    bool IsCommutative() const override;
    bool IsDotProduct() const override;
    bool IsExtendedMath() const override;
    bool IsComponentWise() const override;
    uint8_t GetSourceChannels() const override;
    bool IsFoldTargetOpcode() const override;
    bool AcceptsCopyPropagation() const override;
    bool IsPlainComputation() const override;
    bool HasSourceDestinationConflict() const override;
    bool UsesWriteMask(uint32_t destination, bool isFixed) const override {
        return isFixed || !IsFixedRegisterWrittenSlot(destination);
    }
    // Opcodes with two results support no mask: both come out of one accumulator, and a narrower
    // mask would cost more.
    bool SupportsComponentMask(uint32_t destination, bool isFixed) const override;
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override;
    uint32_t GetMaskedPlacement(uint32_t destination) const override;

    // Swapping the sources of a select also inverts its predicate, so that it still chooses the
    // same value.
    uint32_t SwapSources(uint32_t first, uint32_t second) override;

    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;
    // Emits what all generations compute in the same way.
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    CVorn4CPALUInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool isPredicated);

    uint32_t SetUpOperands() override;
    // The size of the temporary that the native instructions need beside the results. It is the
    // last destination.
    virtual uint32_t GetTemporaryRegisterCount() const;
};

} // namespace Dovr3D
