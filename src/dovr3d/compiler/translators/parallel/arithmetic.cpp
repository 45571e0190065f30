/*
 * Each handler translates one shader instruction into vector operations. It reads the sources
 * through the translation object, computes in temporaries where one operation is not enough, and
 * hands the result back for the destination. The opcode parameter lets one handler serve several
 * instructions, and adapter flags choose longer sequences in place of single operations.
 */
#include "dovr3d/compiler/translators/parallel/handlers.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"
#include "dovr3d/compiler/translators/rounding_mode.h"
#include "services/adapter_flag.h"

namespace Dovr3D::VectorHandlers {

using enum EParallelOpcode;
using enum EComparison;

// Translates an opcode for which there is a low-level operation with the same operands in the same
// order.
void TranslateDirectly(CVectorTranslation& t, EParallelOpcode operation) {
    // An instruction handled here may have at most four sources; only those it has are passed on.
    std::array<SLirOperand, 4> sources;
    const uint32_t count = t.GetInstruction().GetSourceOperandCount();
    for (uint32_t i = 0; i < count; ++i)
        sources[i] = t.Source(i);
    t.ResultOf(operation, {sources.data(), count});
}

void TranslateNegation(CVectorTranslation& t, EParallelOpcode) {
    t.Result(IMOV, -t.Source(0));
}

// The fraction of a tiny negative number, such as -2^-30, can round up to 1. With clamping,
// exactly 1 becomes the largest float below it, and all other values pass unchanged.
void TranslateFraction(CVectorTranslation& t, EParallelOpcode) {
    constexpr SLirOperand kBelowOne = FloatBits(0x3F7FFFFF);
    const bool clamps = t.Has(EAdapterFlag::ClampFraction);
    const bool dropsSign = t.Has(EAdapterFlag::AbsoluteFraction);
    const SLirOperand x = t.Source(0);
    if (!clamps && !dropsSign)
        return t.Result(FFRC, x);
    SLirOperand fraction = t.Value(FFRC, x);
    if (clamps)
        fraction =
            t.Choose(USEL_I, t.Test(UCMP, NotEqual, fraction, Float(1)), fraction, kBelowOne);
    t.Deliver(fraction.AbsoluteIf(dropsSign));
}

void TranslateWithRoundingMode(CVectorTranslation& t, EParallelOpcode conversion) {
    // The source is fetched before the mode changes, so that whatever this takes is not affected.
    // The mode must be restored afterwards, or later instructions would round by it.
    const SLirOperand x = t.Source(0);
    SetRoundingMode(t, t.GetOpcode());
    t.Result(conversion, x);
    RestoreRoundingMode(t);
}

// ---- Integers

// Translates what has two results: the high and the low half of a product, or a sum or difference
// and its carry.
void TranslateTwoResults(CVectorTranslation& t, EParallelOpcode operation) {
    const SLirOperand a = t.Source(0), b = t.Source(1);
    // When nobody reads the carry, a plain addition will do, with the second source negated for a
    // difference. Products always take the long way.
    if (!t.GetMask(1) && (operation == UADDC || operation == USUBB))
        return t.Result(IADD, a, b.NegatedIf(operation == USUBB));
    // Both results are complete before either is delivered, so a destination that is also a source
    // cannot spoil the operation.
    const SLirOperand first = t.TemporaryFor(0), second = t.TemporaryFor(1);
    t.Compute(operation, {first, second}, {a, b});
    t.Deliver(second, 1);
    t.Deliver(first, 0);
}

void TranslateSignedBitFieldExtract(CVectorTranslation& t, EParallelOpcode) {
    if (!t.Has(EAdapterFlag::ExpandSignedBitFieldExtract))
        return TranslateDirectly(t, IBFE);
    constexpr int kBits = 32;
    // Width and offset count modulo 32. Modifiers are applied by a move first, since masks and
    // shifts work on the bare bits.
    const SLirOperand width = t.Value(UAND_I, t.Unmodified(t.Source(0), IMOV), Int(kBits - 1));
    const SLirOperand offset = t.Value(UAND_I, t.Unmodified(t.Source(1), IMOV), Int(kBits - 1));
    const SLirOperand value = t.Unmodified(t.Source(2), IMOV);
    const SLirOperand end = t.Value(IADD, width, offset);
    // Moves the field to the top, then back down with its sign. Width 8 at offset 4 shifts left by
    // 20 and right by 24, so 0xFF0 gives -1.
    const SLirOperand atTop = t.Value(SHL, value, t.Value(IADD_I, -end, Int(kBits)));
    const SLirOperand inner = t.Value(ISHR, atTop, t.Value(IADD_I, -width, Int(kBits)));
    // A field that reaches or passes bit 31 needs only the right shift; the left shift's count
    // would be 0 or negative.
    const SLirOperand topmost = t.Value(ISHR, value, offset);
    const SLirOperand field = t.Choose(ISEL, t.Test(UCMP, Less, end, Int(kBits)), inner, topmost);
    // A width of 0 would ask for a right shift by 32, so the result is set to 0 instead.
    const SLirOperand hasBits = t.Test(UCMP, NotEqual, width, Int(0));
    t.WriteUnpredicated([&](const CLirBuilder& b, const SLirOperand& place) {
        b.Select(ISEL_I, place, hasBits, field, Int(0));
    });
}

// Adds up how far the bytes of the value are from those of the reference. Bytes of the reference
// that are 0 do not count.
void TranslateMaskedByteDifferenceSum(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand references = t.Source(0), values = t.Source(1);
    const auto getByte = [&](const SLirOperand& bytes, uint32_t shift) {
        return t.Value(UAND_I, shift ? t.Value(SHR_I, bytes, Int(shift)) : bytes, Int(0xFF));
    };
    SLirOperand sum = t.Source(2);
    for (const uint32_t shift : {0, 8, 16, 24}) {
        const SLirOperand reference = getByte(references, shift), value = getByte(values, shift);
        const SLirOperand counts = t.Test(ICMP, NotEqual, reference, Int(0));
        // Where the reference byte is 0 the value becomes 0 too, and the difference vanishes.
        // Reference 0x10 and value 0x30 add 0x20.
        const SLirOperand counted = t.Choose(USEL_I, counts, value, Int(0));
        sum = t.Value(IADD, sum, Abs(t.Value(IADD, reference, -counted)));
    }
    t.Deliver(sum);
}

// ---- Vectors

void TranslateCrossProduct(CVectorTranslation& t, EParallelOpcode) {
    // Computes a.yzx * b.zxy - a.zxy * b.yzx. The second product is negated already, so the
    // multiply-add can simply add it. The swizzles leave w in place, which is why w is left out
    // there and set to 1 on its own.
    constexpr uint8_t kYzx = MakeSwizzle(kY, kZ, kX, kW), kZxy = MakeSwizzle(kZ, kX, kY, kW);
    const SLirOperand a = t.Source(0), b = t.Source(1);
    const SLirOperand subtracted = t.Value(FMUL, a.Swizzled(kZxy), -b.Swizzled(kYzx));
    t.Write(0, [&](const CLirBuilder& predicated, const SLirOperand& place) {
        if (const uint32_t mask = place.mask & MaskOfFirst(3))
            predicated.Alu(
                FMAD, place.Masked(mask), a.Swizzled(kYzx), b.Swizzled(kZxy), subtracted);
        if (place.mask & MaskOf(kW))
            predicated.Alu(MOV_I, place.Masked(MaskOf(kW)), Float(1));
    });
}

void TranslateDotProduct2(CVectorTranslation& t, EParallelOpcode) {
    if (!t.Has(EAdapterFlag::WidenDotProduct2))
        return TranslateDirectly(t, FDP2);
    // Copies are needed because z is overwritten. With z at 0 the wider product adds nothing: (3,
    // 4) by itself still gives 25.
    const SLirOperand a = t.Value(FMOV, t.Source(0)), b = t.Value(FMOV, t.Source(1));
    t.Alu(MOV_I, a.Masked(MaskOf(kZ)), Float(0));
    t.Alu(MOV_I, b.Masked(MaskOf(kZ)), Float(0));
    t.Result(FDP3, a, b);
}

void TranslateHomogeneousDotProduct(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand a = t.Source(0), b = t.Source(1);
    // Equals a four-component product in which the first vector's w is 1.
    t.Result(FADD, t.Value(FDP3, a, b), b.Component(kW));
}

void TranslateNormalize(CVectorTranslation& t, EParallelOpcode dotProduct) {
    const SLirOperand v = t.Source(0);
    // For (0, 3, 4) the product is 25 and the factor 0.2, which gives (0, 0.6, 0.8). The opcode
    // decides how many components count towards the length, but the factor scales them all.
    t.Result(FMUL, v, t.Value(FRSQ, t.Value(dotProduct, v, v)).Component(kX));
}

} // namespace Dovr3D::VectorHandlers
