/*
 * Recognises mathematical functions written out in steps by tracing a source back to the
 * instruction that computed it. Both rules finish their checks before they create anything, so a
 * rule that does not apply leaves no trace. The new instruction reads the operands of the earlier
 * steps directly, through swizzles composed along the way. It replaces only the last step; the
 * others stay for further readers or for dead code removal.
 */
#include "dovr3d/compiler/passes/simplify/power_and_root_fusion.h"

#include "dovr3d/compiler/passes/simplify/replacement.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

// Whether the value is the plain result of the operation, all that it computes: for the sake of
// some components a step is not worth replacing, as it has to stay for the others.
bool IsStep(const SDefinition& definition, const SCommonOperation& operation,
    const CVorn4LIRInstruction& reader) {
    // The new instruction reads the producer's sources in the reader's place, so both must cover
    // the same channels.
    return Computes(definition.producer, operation) && IsPlainResult(*definition.producer) &&
           CoverSameChannels(*definition.producer, reader) && definition.IsWhole();
}

} // namespace

uint32_t FusePower(const CVorn4LIRInstruction& exponential, CReplacement& replacement) {
    const CVorn4SSAMappingTable& table = replacement.GetSSAMappingTable();
    if (exponential.IsPredicated() || !IsPlainRegister(exponential, 0))
        return kSuccess;
    const uint8_t mask = exponential.Destination(0).GetEffectiveMask();
    const SDefinition product = TraceSourceDefinition(table, exponential, 0, mask);
    if (!IsStep(product, kMultiply, exponential))
        return kSuccess;

    const CVorn4LIRInstruction& multiplication = *product.producer;
    // The logarithm may be either factor. For a = 8 and b = 2 the steps give 3, 6 and 64, which is
    // 8^2.
    for (uint32_t factor = 0; factor < 2; ++factor) {
        if (!IsPlainRegister(multiplication, factor))
            continue;
        const SDefinition logarithm =
            TraceSourceDefinition(table, multiplication, factor, product.components);
        if (!IsStep(logarithm, kLogarithm, exponential) || !IsUnmodified(*logarithm.producer, 0))
            continue;

        uint32_t result = replacement.Create(exponential, kPower);
        if (!Succeeded(result))
            return result;
        // Swizzles are followed from the last step back to the first: if the exponential reads the
        // product's y for x, the product the logarithm's z for y, and the logarithm its source's w
        // for z, the power must read w for x.
        const uint8_t toLogarithm = ComposeSwizzles(product.swizzle, logarithm.swizzle, mask);
        result = replacement.SetFunctionSource(0, *logarithm.producer, 0,
            ComposeSwizzles(toLogarithm, logarithm.producer->Source(0).swizzle, mask));
        if (!Succeeded(result))
            return result;
        // The other factor needs no check of its own: for an immediate or a modified operand
        // SetFunctionSource puts a move in front.
        const uint32_t exponent = 1 - factor;
        return replacement.SetFunctionSource(1, multiplication, exponent,
            ComposeSwizzles(product.swizzle, multiplication.Source(exponent).swizzle, mask));
    }
    return kSuccess;
}

uint32_t FoldReciprocalRoot(const CVorn4LIRInstruction& reciprocal, CReplacement& replacement) {
    if (reciprocal.IsPredicated() || !IsPlainRegister(reciprocal, 0))
        return kSuccess;
    const uint8_t mask = reciprocal.Destination(0).GetEffectiveMask();
    const SDefinition root =
        TraceSourceDefinition(replacement.GetSSAMappingTable(), reciprocal, 0, mask);
    const bool isRoot = IsStep(root, kRoot, reciprocal);
    if ((!isRoot && !IsStep(root, kReciprocalRoot, reciprocal)) || !IsUnmodified(*root.producer, 0))
        return kSuccess;
    // Each of the two functions turns into the other. For 16 the reciprocal root is 0.25, and 1 /
    // 0.25 = 4 is the root.
    const uint32_t result = replacement.Create(reciprocal, isRoot ? kReciprocalRoot : kRoot);
    if (!Succeeded(result))
        return result;
    return replacement.SetFunctionSource(0, *root.producer, 0,
        ComposeSwizzles(root.swizzle, root.producer->Source(0).swizzle, mask));
}

} // namespace Dovr3D
