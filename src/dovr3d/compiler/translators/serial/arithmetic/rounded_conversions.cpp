// The conversions that name their rounding, and those of half floats. From generation 7 on each is
// an instruction under the thread's rounding mode; generation 6 spells them out on the bits.

#include "dovr3d/compiler/translators/rounding_mode.h"
#include "dovr3d/compiler/translators/serial/serial_handlers.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum EComparison;
using Operand = const SLirOperand&;

// Translate pairs two ways of doing a conversion and picks one by the hardware generation; the
// table at the end ties each opcode to its pair. For generation 6 the Expand functions take one
// component at a time: they split it into sign and magnitude, work out each possible result and
// let Choose select among them, so the emitted code has no branches. A directed rounding comes
// down to one bit from LeadsAway, which is added to a magnitude that was cut short. The later
// generations emit one conversion for a component, and the directed ones stand between setting and
// restoring the rounding mode.
enum class ERounding { Nearest, TowardZero, Up, Down };

constexpr uint32_t kFloatSign = 0x80000000;
constexpr uint32_t kFloatExponent = 0x7F800000;
constexpr uint32_t kFloatMantissa = 0x007FFFFF;
constexpr uint32_t kFloatMantissaBits = 23;
constexpr uint32_t kQuietFloatNaN = 0x7FC00000;

constexpr uint32_t kHalfSign = 0x8000;
constexpr uint32_t kHalfExponent = 0x7C00;
constexpr uint32_t kHalfMantissa = 0x03FF;
constexpr uint32_t kHalfMantissaBits = 10;
constexpr uint32_t kHalfQuietBit = 0x0200;
constexpr uint32_t kLargestHalf = 0x7BFF;

constexpr uint32_t kSignDistance = 16;
constexpr uint32_t kMantissaDistance = kFloatMantissaBits - kHalfMantissaBits;
// The exponent biases of the two formats, 127 and 15, differ by 112.
constexpr uint32_t kBiasDistance = 127 - 15;

// Chooses by an unsigned comparison.
SLirOperand Choose(CSerialEmitter& e, EComparison comparison, Operand left, Operand right,
    Operand ifHolds, Operand otherwise) {
    return e.Select(USEL, e.Compare(UCMP, comparison, left, right), ifHolds, otherwise);
}

// 1 where a directed rounding leads away from zero for a value of this sign bit, else 0.
SLirOperand LeadsAway(CSerialEmitter& e, ERounding rounding, Operand sign) {
    if (rounding == ERounding::TowardZero)
        return Int(0);
    // The sign is compared with zero alone, so it may sit at bit 15 or at bit 31, and the callers
    // do pass both. Nearest must not come here, as it would be taken for Down.
    return Choose(e, rounding == ERounding::Up ? Equal : NotEqual, sign, Int(0), Int(1), Int(0));
}

// ---- Generation 6

void ExpandHalfToFloat(CSerialEmitter& e) {
    // A normal float's leading one, which is not stored, belongs at bit 23 and has 8 zeros above
    // it.
    constexpr uint32_t kZerosOfNormal = 31 - kFloatMantissaBits;
    constexpr uint32_t kExponentOfUnshifted = 126;
    const auto half = e.Source(0).Plain();
    const auto exponent = e.Alu(AND, half, Bits(kHalfExponent));
    const auto mantissa = e.Alu(AND, half, Bits(kHalfMantissa));

    // A denormal's leading one moves up until it drops out of the mantissa.
    const auto shift = e.Alu(IADD, e.Alu(LZD, mantissa), -Int(kZerosOfNormal));
    // The mask removes the leading one, now at bit 23, because a float implies it.
    const auto shifted = e.Alu(AND, e.Alu(SHL, mantissa, shift), Bits(kFloatMantissa));
    // A half denormal is worth mantissa * 2^-24, so its float exponent is 126 - shift. Mantissa 1
    // has 31 leading zeros: the shift is 23 and the exponent 103, which is 2^-24.
    const auto lowered = e.Alu(IADD, -shift, Int(kExponentOfUnshifted));
    const auto denormal = e.Alu(OR, e.Alu(SHL, lowered, Int(kFloatMantissaBits)), shifted);
    // A zero mantissa has no leading one to move, so zero is chosen apart.
    const auto tiny = Choose(e, NotEqual, mantissa, Int(0), denormal, Int(0));

    const auto widened = e.Alu(SHL, mantissa, Int(kMantissaDistance));
    // The payload moves along to the top of the wider mantissa, and the quiet bit is set whatever
    // the half had there.
    const auto nan = e.Alu(OR, widened, Bits(kQuietFloatNaN));
    const auto special = Choose(e, NotEqual, mantissa, Int(0), nan, Bits(kFloatExponent));

    // The exponent is still at bit 10, so the bias is added there. For 1.0, 0x3C00 + 0x1C000 =
    // 0x1FC00, and 13 places up that is 0x3F800000.
    const auto biased = e.Alu(IADD, exponent, Int(kBiasDistance << kHalfMantissaBits));
    auto magnitude = e.Alu(OR, e.Alu(SHL, biased, Int(kMantissaDistance)), widened);
    // The normal result is computed for every input and replaced here for infinity and NaN, and
    // below for zero and denormals.
    magnitude = Choose(e, Equal, exponent, Bits(kHalfExponent), special, magnitude);
    magnitude = Choose(e, Equal, exponent, Int(0), tiny, magnitude);
    const auto sign = e.Alu(SHL, e.Alu(AND, half, Bits(kHalfSign)), Int(kSignDistance));
    e.WriteFloat(e.Alu(OR, sign, magnitude));
}

// Rounds a magnitude from 2^-25 to below 2^16. A carry out of the mantissa raises the exponent.
SLirOperand RoundToHalf(
    CSerialEmitter& e, ERounding rounding, Operand exponent, Operand mantissa, Operand away) {
    // How many places the value lies below the half's normal range. An exponent of 113, for 2^-14,
    // gives 0; 102, for 2^-25, gives 11.
    const auto missing =
        e.Alu(IADD, -e.Alu(SHR, exponent, Int(kFloatMantissaBits)), Int(kBiasDistance + 1));
    const auto rebiased = e.Alu(IADD, exponent, -Int(kBiasDistance << kFloatMantissaBits));
    const auto isNormal = e.Compare(ICMP, LessEqual, missing, Int(0));
    // A normal value keeps its exponent above the mantissa, so both move down together into the
    // half's layout. A denormal result has exponent 0, so the leading one must be written out at
    // bit 23 instead.
    const auto top = e.Select(USEL, isNormal, rebiased, Bits(kFloatMantissa + 1));
    const auto bits = e.Alu(OR, top, mantissa);

    // A normal value loses 13 bits, a denormal up to 11 more. Below 2^-25 the shift would go on
    // growing beyond the width of the value, which is why the caller replaces those results.
    const auto shift = e.Alu(IADD, e.Alu(IMAX, missing, Int(0)), Int(kMantissaDistance));
    const auto kept = e.Alu(SHR, bits, shift);
    if (rounding == ERounding::TowardZero)
        return kept;
    const auto unit = e.Alu(SHL, Int(1), shift);
    // What the shift cuts off, from 0 to unit - 1.
    const auto dropped = e.Alu(AND, bits, e.Alu(IADD, unit, Int(-1)));
    if (rounding != ERounding::Nearest)
        return e.Alu(IADD, kept, Choose(e, NotEqual, dropped, Int(0), away, Int(0)));
    // A tie goes to the even value.
    const auto weight = e.Alu(IADD, dropped, e.Alu(AND, kept, Int(1)));
    // An odd kept value adds one to the weight, so exactly half a unit rounds up for odd and stays
    // for even. 65520 keeps 0x7BFF and drops 0x1000 of a unit of 0x2000: 0x1001 is greater than
    // 0x1000, and the carry makes it 0x7C00, infinity.
    return e.Alu(IADD, kept, Choose(e, Greater, weight, e.Alu(SHR, unit, Int(1)), Int(1), Int(0)));
}

// Computes the results for ordinary, huge, special and tiny magnitudes side by side, then picks by
// the magnitude's bits. Those of floats without a sign are ordered like unsigned integers, which
// is what lets Choose compare them.
template <ERounding kRounding>
void ExpandFloatToHalf(CSerialEmitter& e) {
    constexpr bool kIsNearest = kRounding == ERounding::Nearest;
    const auto source = e.Source(0);
    // The steps below work on bits, so a modifier has to be applied by a float move first.
    const auto value = source.HasModifiers() ? e.Alu(FMOV, source) : source;
    const auto sign = e.Alu(SHR, e.Alu(AND, value, Bits(kFloatSign)), Int(kSignDistance));
    const auto magnitude = e.Alu(AND, value, Bits(~kFloatSign));
    const auto exponent = e.Alu(AND, value, Bits(kFloatExponent));
    const auto mantissa = e.Alu(AND, value, Bits(kFloatMantissa));
    const auto away = kIsNearest ? Int(0) : LeadsAway(e, kRounding, sign);

    // From 2^16 on, nearest gives infinity. A directed rounding gives the largest half, or one
    // more than that, 0x7BFF + 1 = 0x7C00, where it leads away from zero.
    const auto huge = kIsNearest ? Bits(kHalfExponent) : e.Alu(IADD, away, Bits(kLargestHalf));
    const auto payload = e.Alu(SHR, mantissa, Int(kMantissaDistance));
    // The payload may lose its last set bit in the shift: mantissa 1 becomes 0. Without the quiet
    // bit such a NaN would turn into infinity.
    const auto nan = e.Alu(OR, payload, Bits(kHalfExponent | kHalfQuietBit));
    const auto special = Choose(e, NotEqual, mantissa, Int(0), nan, Bits(kHalfExponent));
    // A nonzero value below 2^-25 becomes 0 or, when rounding away, the smallest denormal, whose
    // bits are 1. A true zero stays zero.
    const auto tiny = Choose(e, NotEqual, magnitude, Int(0), away, Int(0));

    auto half = RoundToHalf(e, kRounding, exponent, mantissa, away);
    half = Choose(e, Less, magnitude, Float(0x1p16f), half, huge);
    // This has to follow the choice of huge, because infinity and NaN are above 2^16 too.
    half = Choose(e, Equal, exponent, Bits(kFloatExponent), special, half);
    half = Choose(e, Less, magnitude, Float(0x1p-25f), tiny, half);
    e.WriteBits(e.Alu(OR, sign, half));
}

// Without the bits that a float has no room for the conversion is exact, and the next float is one
// more as an integer.
template <ERounding kRounding, bool kIsSigned>
void ExpandIntegerToFloat(CSerialEmitter& e) {
    constexpr uint32_t kSurplusBits = 31 - kFloatMantissaBits;
    const auto value = e.Alu(IMOV, e.Source(0));
    const auto sign = kIsSigned ? e.Alu(AND, value, Bits(kFloatSign)) : Int(0);
    // The magnitude is unsigned from here on, so that of the lowest integer, 2^31, fits.
    const auto magnitude = kIsSigned ? e.Alu(IMOV, Abs(value)) : value;
    // Counts the bits beyond the 24 that a float holds. 0x01000001 has 7 leading zeros, so the
    // shift is 1; with 8 or more zeros nothing is cut.
    const auto shift = e.Alu(IMAX, e.Alu(IADD, -e.Alu(LZD, magnitude), Int(kSurplusBits)), Int(0));
    const auto kept = e.Alu(SHL, e.Alu(SHR, magnitude, shift), shift);
    // For 0x01000001, kept is 0x01000000, so something was lost and a rounding away from zero
    // takes one step, to 2^24 + 2.
    const auto step = Choose(e, NotEqual, kept, magnitude, LeadsAway(e, kRounding, sign), Int(0));
    // The sign goes in last, so that the step enlarges the magnitude for negative values as well.
    e.WriteFloat(e.Alu(OR, e.Alu(IADD, e.Alu(UTOF, kept), step), sign));
}

// ---- From generation 7 on

void ConvertHalfToFloat(CSerialEmitter& e) {
    e.Write(F16TO32, e.Source(0).Plain());
}

template <EAluOpcode kConversion>
void Convert(CSerialEmitter& e) {
    e.Write(kConversion, e.Source(0));
}

template <EAluOpcode kConversion>
void ConvertInRoundingMode(CSerialEmitter& e) {
    // The mode is set once around the conversions of all components and must be restored after
    // them, or later instructions would round this way too.
    SetRoundingMode(e.GetBuilder(), e.GetOpcode());
    EachComponent<Convert<kConversion>>(e);
    RestoreRoundingMode(e.GetBuilder());
}

// The expansion gets its loop over the components here. The other handler is called as it is,
// since ConvertInRoundingMode has to keep its loop inside the change of mode.
template <CSerialHandler kExpansion, CSerialHandler kFromGeneration7>
void Translate(CSerialEmitter& e) {
    e.IsGeneration6() ? EachComponent<kExpansion>(e) : kFromGeneration7(e);
}

} // namespace

CSerialHandler FindConversionHandler(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    using enum ERounding;
    // Rounding to nearest names its rounding in the low-level opcode, F32TO16_NE, so it leaves the
    // mode alone.
    static constexpr SSerialHandler kHandlers[] = {
        {HalfToFloat, Translate<ExpandHalfToFloat, EachComponent<ConvertHalfToFloat>>},
        {FloatToHalfNearest,
            Translate<ExpandFloatToHalf<Nearest>, EachComponent<Convert<F32TO16_NE>>>},
        {FloatToHalfTowardZero,
            Translate<ExpandFloatToHalf<TowardZero>, ConvertInRoundingMode<F32TO16>>},
        {FloatToHalfUp, Translate<ExpandFloatToHalf<Up>, ConvertInRoundingMode<F32TO16_PI>>},
        {FloatToHalfDown, Translate<ExpandFloatToHalf<Down>, ConvertInRoundingMode<F32TO16_NI>>},
        {SignedToFloatTowardZero,
            Translate<ExpandIntegerToFloat<TowardZero, true>, ConvertInRoundingMode<ITOF_Z>>},
        {SignedToFloatUp,
            Translate<ExpandIntegerToFloat<Up, true>, ConvertInRoundingMode<ITOF_PI>>},
        {SignedToFloatDown,
            Translate<ExpandIntegerToFloat<Down, true>, ConvertInRoundingMode<ITOF_NI>>},
        {UnsignedToFloatTowardZero,
            Translate<ExpandIntegerToFloat<TowardZero, false>, ConvertInRoundingMode<UTOF_Z>>},
        {UnsignedToFloatUp,
            Translate<ExpandIntegerToFloat<Up, false>, ConvertInRoundingMode<UTOF_PI>>},
        {UnsignedToFloatDown,
            Translate<ExpandIntegerToFloat<Down, false>, ConvertInRoundingMode<UTOF_NI>>},
    };
    return FindIn(kHandlers, opcode);
}

} // namespace Dovr3D
