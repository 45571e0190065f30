/*
 * Finds which output component carries each tessellation factor and lines the factors up as the
 * doublewords of the patch's header.
 */
#include "dovr3d/compiler/decomposers/hull/tessellation_factors.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kComponents = 4;

// The doubleword for each usage: the edges and insides of a quad, those of a triangle, and the two
// factors of lines.
constexpr uint8_t kDoublewordOfFactor[] = {7, 5, 6, 4, 3, 2, 7, 6, 5, 4, 6, 7};

} // namespace

CTessellationFactors::CTessellationFactors(const CShaderOutputDecl& outputs) {
    for (const uint32_t reg : outputs.GetDeclaredIndices()) {
        for (uint32_t component = 0; component < kComponents; ++component) {
            // The subtraction is unsigned, so a usage before the first factor wraps to a large
            // number and fails the same test as one behind the last. The table must keep the order
            // of the enumeration.
            const uint32_t factor =
                static_cast<uint32_t>(outputs.GetRecord(reg).usages[component]) -
                static_cast<uint32_t>(EShaderUsage::QuadEdgeFactor0);
            if (factor < std::size(kDoublewordOfFactor))
                sources_[kDoublewordOfFactor[factor]] = {reg, component};
        }
    }
}

// Bit n stands for doubleword n: sources for 4 and 7 give 0x90.
uint32_t CTessellationFactors::GetMask() const {
    uint32_t mask = 0;
    for (uint32_t i = 0; i < kDoublewords; ++i)
        mask |= sources_[i].has_value() << i;
    return mask;
}

std::array<SLirOperand, 2> CTessellationFactors::Gather(
    CVectorTranslation& t, const CRegisterMap<>& registers) const {
    using enum EParallelOpcode;
    // Zeroed so that doublewords without a source have a value. Doubleword 6 goes to component 2
    // of the second vector.
    const std::array vectors = {t.Value(MOV_I, Int(0)), t.Value(MOV_I, Int(0))};
    for (uint32_t i = 0; i < kDoublewords; ++i) {
        if (const std::optional<SSource>& source = sources_[i]) {
            t.Alu(FMOV, vectors[i / kComponents].Masked(MaskOf(i % kComponents)),
                Reg(registers.Get(source->reg)).Component(source->component));
        }
    }
    return vectors;
}

} // namespace Dovr3D
