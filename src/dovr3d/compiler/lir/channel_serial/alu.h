// Computes on values of pixel and compute shaders, one for each channel: moves, conversions,
// arithmetic, logic, selects, mathematical functions, interpolation.
//
// Destination 0 is the result; where an opcode has more:
//
//     IMUL, UMUL                     0: the high half of the product, 1: the low half
//     UADDC, USUBB                   1: the carry or borrow
//
// Sources stand in the order in which the operation is written, except that
//
//     IDIV_Q … UDIV_R                divide source 1 by source 0
//     UBFE, IBFE, BFI                have the field's width, its offset, then the values
//     FDP3, FDP4                     have pairs: x of both vectors, y of both …
//     FBARYCENTRICINTERPOLATE…       have the plane's register, then both coordinates
//
// A predicated instruction and every select has a flag as fixed source 0. An immediate is the last
// source; MOV_I has it alone.
//
// Values of 8 and 16 bits lie in the low part of a doubleword for each channel; what stands above
// them is undefined.
//
// The base knows what all generations have in common; Create makes the class of the platform's.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/modifier_bases.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4CSALUInstruction : public CArithmeticInstruction<8> {
public:
    // `registerCount` is the size of one value: 1 for 8 channels, 2 for 16.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool isPredicated,
        CVorn4CSALUInstruction*& out);

    EAluOpcode GetAluOpcode() const { return static_cast<EAluOpcode>(GetOpcode()); }

    // Tells the pull interpolations which channels their message is for.
    void SetConditionalModifier(uint32_t code) { conditionalModifier_ = code; }
    uint32_t GetConditionalModifier() const { return conditionalModifier_; }

    // Whether two instructions, one for each half of the channels, cannot replace this one.
    virtual bool IsUnsplittable() const { return false; }
    // Makes a form of the instruction that runs once for all channels. An instruction of up to 8
    // channels changes itself, and `out` is null; for a wider one `out` is a new instruction with
    // one reference. Only for unpredicated instructions with one destination.
    uint32_t CreateUnmaskedSIMD8Copy(CVorn4CSALUInstruction*& out);

    bool IsPlainAssignment() const override { return !IsPredicated(); }
    bool IsUnconditionalResult() const override { return !IsPredicated() && !IsExtendedMath(); }
    bool IsMoveImmediate() const override { return Is(EAluOpcode::MOV_I); }
    bool IsCommutative() const override;
    bool IsDotProduct() const override { return Is(EAluOpcode::FDP3) || Is(EAluOpcode::FDP4); }
    bool IsExtendedMath() const override;
    bool IsFusableAddOrMultiply() const override;
    bool IsFusableAdd() const override { return Is(EAluOpcode::FADD); }
    bool ClobbersAccumulator() const override;
    bool IsFoldTargetOpcode() const override;
    bool IsPlainComputation() const override;
    bool DependsOnNeighbours() const override;
    bool HasSourceDestinationConflict() const override;

    uint32_t SwapSources(uint32_t first, uint32_t second) override;

    void UpdateNonMultipleSet(
        uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;

protected:
    CVorn4CSALUInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool isPredicated);

    uint32_t SetUpOperands() override;
    // The size of the temporary that the native instructions need beside the results. It is the
    // last destination.
    virtual uint32_t GetTemporaryRegisterCount() const { return 0; }

private:
    uint32_t conditionalModifier_ = 0;
};

} // namespace Dovr3D
