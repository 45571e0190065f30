/*
 * Works out the constant in each component of a vector, from a source's immediate, from registers
 * known to hold immediates or from a packed float vector. The result can then tell whether one
 * value serves all its components, or be packed into a single immediate again. Reading and
 * comparing skip the components outside the mask.
 */
#include "dovr3d/compiler/lir/channel_parallel/vector_constant.h"

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/vector_float.h"

namespace Dovr3D {

std::optional<CVectorConstant> CVectorConstant::FromSource(const CVorn4LIRInstruction& instruction,
    uint32_t source, EUType type, uint32_t mask, const CVorn4RegImmedMap& known) {
    // Asks for the source's own mark. IsImmediate() would not do: immediate 0 may belong to the
    // instruction itself.
    const SReadSlot& slot = instruction.Source(source);
    // A slot without registers stands for an immediate, which all components share. It is taken as
    // it is, without swizzle or modifiers.
    if (!slot.count)
        return CVectorConstant(mask, instruction.GetImmediate(source));
    CVectorConstant constant(mask);
    bool isKnown = true;
    constant.ForEachComponent([&](uint32_t component) {
        // A scalar slot names one element: subregister 6 is component 2 of its vector, whichever
        // component is asked for.
        const uint32_t selected =
            slot.isScalar ? slot.subRegister % kComponents : GetSelector(slot.swizzle, component);
        const auto value = instruction.GetSourceComponentImmediateValue(source, selected, type,
            instruction.IsSourceAbsolute(source), instruction.IsSourceNegated(source), known);
        isKnown &= value.has_value();
        constant[component] = value.value_or(0);
    });
    return isKnown ? std::optional(constant) : std::nullopt;
}

CVectorConstant CVectorConstant::Unpack(uint32_t packed, uint32_t mask) {
    CVectorConstant constant(mask);
    constant.ForEachComponent([&](uint32_t component) {
        constant[component] = UnpackVectorFloatImmediate(packed, component);
    });
    return constant;
}

std::optional<uint32_t> CVectorConstant::GetUniform() const {
    std::optional<uint32_t> uniform;
    bool isUniform = true;
    ForEachComponent([&](uint32_t component) {
        // Comparing neighbours is enough, as equality carries on. An empty mask leaves `uniform`
        // unset, so nothing is answered.
        isUniform &= !uniform || *uniform == values_[component];
        uniform = values_[component];
    });
    return isUniform ? uniform : std::nullopt;
}

std::optional<uint32_t> CVectorConstant::Pack() const {
    return PackVectorFloatImmediate(values_);
}

} // namespace Dovr3D
