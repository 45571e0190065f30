/*
 * Builds a table that says for arithmetic opcodes what one channel computes, as functions that run
 * on the host. The usual entry reads its sources as numbers with their modifiers applied, hands
 * them to a small lambda, and lets Store convert, saturate and encode what comes back. Integers
 * are widened to 64 bits on the way, so carries and overflow are still visible when Store decides
 * between wrapping and clamping. Entries that need more than that, such as wide products and half
 * floats, work on the channel directly. The table is made once, on first use.
 */
#include "dovr3d/compiler/lir/alu_meanings.h"

#include <algorithm>
#include <bit>
#include <cfenv>
#include <cmath>
#include <string>
#include <utility>

#include "simulator/eu/real.h"

namespace Dovr3D {
namespace {

using enum EAluOpcode;
using enum EUType;
using enum SAluMeaning::ETraits;

// ---- Values

struct SType {
    uint32_t bits;
    bool isSigned;
};
SType Describe(EUType type) {
    return {8 * ElementOffset(1, type), type == D || type == W || type == B};
}

// Bits above the type are ignored, and a set sign bit is turned into a negative number by
// subtracting 2^bits: 0xFFFE as W is 65534 - 65536 = -2. The absolute value is taken before the
// negation, so with both modifiers the result is never positive. A negated unsigned source becomes
// a truly negative number, which Store wraps, or clamps to 0 when saturating.
int64_t ReadInteger(const SAluValue& value, EUType type) {
    const SType as = Describe(type);
    const int64_t unsignedValue = value.bits & GetValueMask(type);
    const bool isNegative = as.isSigned && unsignedValue >> (as.bits - 1);
    const int64_t number = isNegative ? unsignedValue - (int64_t{1} << as.bits) : unsignedValue;
    const int64_t magnitude = value.isAbsolute ? std::abs(number) : number;
    return value.isNegated ? -magnitude : magnitude;
}

// The modifiers act in the same order as for integers, absolute first.
float ReadFloat(const SAluValue& value) {
    const float number = std::bit_cast<float>(value.bits);
    const float magnitude = value.isAbsolute ? std::fabs(number) : number;
    return value.isNegated ? -magnitude : magnitude;
}

// Declared ahead because the two overloads call each other: integers go to the float one for a
// result of type F, and saturated floats go to the integer one.
uint32_t Store(float value, EUType type, bool saturates);

// The range follows from the width, for example -32768 to 32767 for W and 0 to 255 for UB. The
// result is not cut to a narrow type: -1 as B gives 0xFFFFFFFF, so a comparison must first apply
// GetValueMask.
uint32_t Store(int64_t value, EUType type, bool saturates) {
    if (type == F)
        return Store(float(value), F, saturates);
    const SType as = Describe(type);
    const int64_t lowest = as.isSigned ? -(int64_t{1} << (as.bits - 1)) : 0;
    const int64_t highest = lowest + (int64_t{1} << as.bits) - 1;
    return uint32_t(saturates ? std::clamp(value, lowest, highest) : value);
}

uint32_t Store(float value, EUType type, bool saturates) {
    if (type == F) {
        // NaN and both zeros pass unchanged, so -0 keeps its sign.
        const bool isClamped = saturates && !std::isnan(value) && value != 0;
        return std::bit_cast<uint32_t>(isClamped ? std::clamp(value, 0.0f, 1.0f) : value);
    }
    // The bounds of 2^33 lie outside every 32-bit range but well inside int64_t, which makes the
    // conversion defined even for infinity. The integer overload then clamps to the type: 1e20 as
    // UB becomes 2^33 and then 255.
    if (saturates && !std::isnan(value))
        return Store(int64_t(std::clamp(double(value), -0x1p33, 0x1p33)), type, true);
    // Out of range is the lowest number, which has no low bits in 64.
    const bool isSigned = Describe(type).isSigned;
    // NaN fails this comparison too and gets the value for out of range. In range the fraction is
    // dropped, and a negative number wraps for an unsigned type: -1.5 as UD is 0xFFFFFFFF. The
    // signed limit is that of 32 bits for W and B as well, so 40000 as W keeps its low 16 bits.
    if (std::fabs(value) < (isSigned ? 0x1p31f : 0x1p63f))
        return uint32_t(int64_t(value));
    return isSigned ? 0x80000000 : 0;
}

// ---- Functions of so many values

template <class Value, class Function, size_t... kIndices>
auto Call(Function function, const Value* values, std::index_sequence<kIndices...>) {
    return function(values[kIndices]...);
}

// The pointer only carries the type and is never followed. Only functions that return int64_t or
// float match an overload.
template <class... Values>
constexpr size_t CountArguments(std::function<int64_t(Values...)>*) {
    return sizeof...(Values);
}
template <class... Values>
constexpr size_t CountArguments(std::function<float(Values...)>*) {
    return sizeof...(Values);
}
// std::function deduces its signature from the lambda, and so the number of sources need not be
// written in the table. A lambda that would return int, as one around std::countl_zero, has to
// name int64_t as its return type or this does not compile.
template <class Function>
constexpr size_t kArguments = CountArguments(
    static_cast<decltype(std::function(std::declval<Function>()))*>(nullptr));

// The function returned reads as many sources as the lambda has parameters, so a channel must
// bring at least that many. What the lambda returns picks the overload of Store.
template <class Function>
auto OnIntegers(EUType type, EUType resultType, Function function) {
    return [=](const SAluChannel& channel) {
        std::array<int64_t, kArguments<Function>> values;
        for (size_t i = 0; i < values.size(); ++i)
            values[i] = ReadInteger(channel.sources[i], type);
        const auto indices = std::make_index_sequence<kArguments<Function>>();
        return Store(Call(function, values.data(), indices), resultType, channel.saturates);
    };
}

// The counterpart for floats. The result type may still be an integer one, in which case Store
// does the conversion.
template <class Function>
auto OnFloats(EUType resultType, Function function) {
    return [=](const SAluChannel& channel) {
        std::array<float, kArguments<Function>> values;
        for (size_t i = 0; i < values.size(); ++i)
            values[i] = ReadFloat(channel.sources[i]);
        const auto indices = std::make_index_sequence<kArguments<Function>>();
        return Store(Call(function, values.data(), indices), resultType, channel.saturates);
    };
}

template <class Function>
SAluMeaning Integers(EAluOpcode opcode, EUType type, Function function, uint32_t traits = kPlain) {
    return {opcode, type, type, kArguments<Function>, traits, {OnIntegers(type, type, function)}};
}

template <class Function>
SAluMeaning Floats(EAluOpcode opcode, Function function, uint32_t traits = kPlain) {
    return {opcode, F, F, kArguments<Function>, traits, {OnFloats(F, function)}};
}

// ---- Conversions say in their name what they convert, for example USTOF or ITOF_Z.

EUType GetNamedType(const std::string& name) {
    // The name has to be one of these, as the search result is used without a check.
    const std::pair<const char*, EUType> kTypes[] = {
        {"F", F}, {"I", D}, {"U", UD}, {"S", W}, {"US", UW}, {"B", B}, {"UB", UB}};
    return std::find_if(std::begin(kTypes), std::end(kTypes), [&](const auto& type) {
        return name == type.first;
    })->second;
}

// USTOF splits into US and F. With no underscore the length wraps to a huge number, and substr
// takes all that remains. ITOF_Z has its underscore at 4, so the result's name has 4 - 1 - 2 = 1
// letter. Names with a suffix get the same function as those without, but are marked as not
// folded.
SAluMeaning Conversion(EAluOpcode opcode) {
    const std::string name = GetOpcodeName(opcode);
    const size_t to = name.find("TO");
    const size_t end = name.find('_');
    const EUType from = GetNamedType(name.substr(0, to));
    const EUType result = GetNamedType(name.substr(to + 2, end - to - 2));
    SAluMeaning meaning = {
        opcode, from, result, 1, end == std::string::npos ? kPlain : kIsNotFolded, {}};
    // The lambdas return their argument, since the whole conversion lies in reading the source and
    // storing the result.
    if (from == F)
        meaning.results = {OnFloats(result, [](float value) { return value; })};
    else
        meaning.results = {OnIntegers(from, result, [](int64_t value) { return value; })};
    return meaning;
}

// ---- Integers

int64_t DivideSigned(int64_t dividend, int64_t divisor, bool isRemainder) {
    // Quotient and remainder give the same for a zero divisor, and 0 / 0 counts as positive. The
    // lowest integer divided by -1 does not overflow in 64 bits: it is 2^31, which Store wraps or
    // clamps.
    if (divisor == 0)
        return dividend < 0 ? INT32_MIN : INT32_MAX;
    return isRemainder ? dividend % divisor : dividend / divisor;
}
int64_t DivideUnsigned(int64_t dividend, int64_t divisor, bool isRemainder) {
    if (divisor == 0)
        return UINT32_MAX;
    return isRemainder ? dividend % divisor : dividend / divisor;
}

// Only the low five bits of width and offset count, so a width of 32 is 0 and gives 0. Width 8 at
// offset 4 of 0xABCD gives 0xBC. A field that reaches past the top is just the shifted value,
// where a signed source brings in copies of its sign.
int64_t ExtractField(int64_t width, int64_t offset, int64_t value) {
    const uint32_t bits = width & 31;
    const uint32_t first = offset & 31;
    if (bits == 0)
        return 0;
    return bits + first < 32 ? (value >> first) & ((int64_t{1} << bits) - 1) : value >> first;
}
int64_t ExtractSignedField(int64_t width, int64_t offset, int64_t value) {
    const uint32_t bits = width & 31;
    const int64_t field = ExtractField(width, offset, value);
    // The top bit of the field is its sign: 0xBC in 8 bits is 188, and setting all bits above
    // makes it 188 - 256 = -68. The test for a width of 0 avoids a shift by a wrapped count.
    const bool isNegative = bits && field >> (bits - 1) & 1;
    return isNegative ? field | -(int64_t{1} << bits) : field;
}

// Counts from the highest bit, so 1 gives 31 and 0x80000000 gives 0. Zero has no set bit and gives
// -1, all ones.
int64_t FindFromTop(int64_t value) {
    return value ? std::countl_zero(uint32_t(value)) : -1;
}

// The lowest bit is taken first and so ends up highest: 3 becomes 0xC0000000.
int64_t ReverseBits(int64_t value) {
    int64_t reversed = 0;
    for (int i = 0; i < 32; ++i)
        reversed = reversed * 2 + (value >> i & 1);
    return reversed;
}

// The whole product has more bits than an integer here when it is unsigned.
template <class Wide>
SAluMeaning Product(EAluOpcode opcode, EUType type) {
    // Wide must have the signedness of the type, or the high half comes out wrong.
    const auto multiply = [=](const SAluChannel& channel) {
        return Wide(ReadInteger(channel.sources[0], type)) *
               Wide(ReadInteger(channel.sources[1], type));
    };
    // The first destination gets the high half and the second the low one. For IMUL, -2 * 3 gives
    // 0xFFFFFFFF and 0xFFFFFFFA.
    return {opcode, type, type, 2, kIsNeverSaturated,
        {[=](const SAluChannel& channel) { return uint32_t(multiply(channel) >> 32); },
            [=](const SAluChannel& channel) { return uint32_t(multiply(channel)); }}};
}

// ---- Floats

using eu::Add;
using eu::Canonical;
using eu::Divide;
using eu::Flush;
using eu::Multiply;

// Reads its sources itself instead of using OnFloats, because the choice also depends on the
// generation in the channel.
SAluMeaning Extremum(EAluOpcode opcode, float (*choose)(float, float, bool)) {
    return {opcode, F, F, 2, kPlain, {[=](const SAluChannel& channel) {
                return Store(choose(ReadFloat(channel.sources[0]), ReadFloat(channel.sources[1]),
                                 channel.isGeneration7),
                    F, channel.saturates);
            }}};
}

template <class Read>
SAluMeaning Select(EAluOpcode opcode, EUType type, Read read) {
    // Only the chosen source is read, with its own modifiers: source 0 where the predicate is set,
    // otherwise source 1. The reader fixes whether the value goes through Store as a float or as
    // an integer.
    return {opcode, type, type, 2, kPlain, {[=](const SAluChannel& channel) {
                return Store(
                    read(channel.sources[channel.predicate ? 0 : 1]), type, channel.saturates);
            }}};
}

std::vector<SAluMeaning> MakeMeanings() {
    const auto add = [](int64_t a, int64_t b) { return a + b; };
    const auto subtract = [](int64_t a, int64_t b) { return a - b; };
    const auto multiply = [](int64_t a, int64_t b) { return a * b; };
    // Two large unsigned factors exceed int64_t, where overflow would be undefined. Unsigned
    // arithmetic wraps instead, and the low bits are the same for either sign.
    const auto multiplyAdd = [](int64_t a, int64_t b, int64_t c) {
        return int64_t(uint64_t(a) * uint64_t(b) + uint64_t(c));
    };
    const auto greater = [](int64_t a, int64_t b) { return std::max(a, b); };
    const auto less = [](int64_t a, int64_t b) { return std::min(a, b); };
    const auto move = [](int64_t a) { return a; };
    const auto complement = [](int64_t a) { return ~a; };
    // A count of 33 shifts by 1. The product of a 32-bit number and at most 2^31 fits in 64 bits,
    // also when the number is negative.
    const auto shiftLeft = [](int64_t a, int64_t b) { return a * (int64_t{1} << (b & 31)); };
    // Serves logical and arithmetic shifts, as the type it is read with decides: 0x80000000
    // shifted by 4 is 0x08000000 as UD and 0xF8000000 as D.
    const auto shiftRight = [](int64_t a, int64_t b) { return a >> (b & 31); };
    // Its entries read unsigned types, so that no extended sign is counted.
    const auto countBits = [](int64_t a) -> int64_t { return std::popcount(uint64_t(a)); };
    constexpr uint32_t kProduct = kIsNeverSaturated;
    constexpr uint32_t kMathematical = kTakesNoImmediate;
    constexpr uint32_t kThreeSources = kTakesNoImmediate | kIsNeverSaturated;

    // Parameters stand in the order of the sources. The lambdas leave overflow alone: UADD of
    // 0xFFFFFFFF and 1 returns 2^32, which Store wraps to 0 or clamps to 0xFFFFFFFF, and UADDC
    // takes its carry from bit 32 of the same sum.
    std::vector<SAluMeaning> meanings = {
        Integers(IMOV, D, move),
        Integers(SMOV, W, move),
        Integers(BMOV, B, move),
        Integers(NOT, UD, complement, kIsNeverSaturated),
        Integers(LZD, UD, [](int64_t a) -> int64_t { return std::countl_zero(uint32_t(a)); }),
        Integers(FIRSTBIT_HI, UD, FindFromTop, kIsNeverSaturated),
        Integers(FIRSTBIT_SHI, D, [](int64_t a) { return FindFromTop(a < 0 ? ~a : a); }),
        Integers(
            FIRSTBIT_LO, UD,
            [](int64_t a) -> int64_t { return a ? std::countr_zero(uint64_t(a)) : -1; },
            kIsNeverSaturated),
        Integers(UBCOUNTBITS, UB, countBits),
        Integers(USCOUNTBITS, UW, countBits),
        Integers(COUNTBITS, UD, countBits),
        Integers(BFREV, UD, ReverseBits),

        Integers(AND, UD, [](int64_t a, int64_t b) { return a & b; }),
        Integers(OR, UD, [](int64_t a, int64_t b) { return a | b; }),
        Integers(XOR, UD, [](int64_t a, int64_t b) { return a ^ b; }),
        Integers(SHL, UD, shiftLeft, kIsNeverSaturated),
        Integers(SHR, UD, shiftRight),
        Integers(ASR, D, shiftRight),
        Integers(ISHL, D, shiftLeft, kIsNeverSaturated),
        Integers(ISHR, D, shiftRight),
        Integers(IADD, D, add),
        Integers(TGSM_OFFSET_IADD, D, add),
        Integers(UADD, UD, add),
        Integers(SADD, W, add),
        Integers(USADD, UW, add),
        Integers(BADD, B, add),
        Integers(UBADD, UB, add),
        Integers(USUB, UD, subtract, kIsNotFolded | kTakesNoImmediate),
        Integers(USSUB, UW, subtract, kIsNotFolded | kTakesNoImmediate),
        Integers(UBSUB, UB, subtract, kIsNotFolded | kTakesNoImmediate),
        Integers(SMUL, W, multiply),
        Integers(USMUL, UW, multiply),
        Integers(BMUL, B, multiply),
        Integers(UBMUL, UB, multiply),
        Integers(IMAX, D, greater),
        Integers(UMAX, UD, greater),
        Integers(SMAX, W, greater),
        Integers(USMAX, UW, greater),
        Integers(BMAX, B, greater),
        Integers(UBMAX, UB, greater),
        Integers(IMIN, D, less),
        Integers(UMIN, UD, less),
        Integers(SMIN, W, less),
        Integers(USMIN, UW, less),
        Integers(BMIN, B, less),
        Integers(UBMIN, UB, less),

        Product<int64_t>(IMUL, D),
        Product<uint64_t>(UMUL, UD),
        Integers(IMAD, D, multiplyAdd, kProduct),
        Integers(UMAD, UD, multiplyAdd, kProduct),
        Integers(SMAD, W, multiplyAdd, kIsNotFolded),
        Integers(USMAD, UW, multiplyAdd, kIsNotFolded),
        Integers(BMAD, B, multiplyAdd, kIsNotFolded),
        Integers(UBMAD, UB, multiplyAdd, kIsNotFolded),
        // The divisor is source 0.
        Integers(
            IDIV_Q, D, [](int64_t b, int64_t a) { return DivideSigned(a, b, false); },
            kMathematical),
        Integers(
            IDIV_R, D, [](int64_t b, int64_t a) { return DivideSigned(a, b, true); },
            kMathematical),
        Integers(
            UDIV_Q, UD, [](int64_t b, int64_t a) { return DivideUnsigned(a, b, false); },
            kMathematical),
        Integers(
            UDIV_R, UD, [](int64_t b, int64_t a) { return DivideUnsigned(a, b, true); },
            kMathematical),
        Integers(UBFE, UD, ExtractField, kThreeSources | kIsNotFolded),
        Integers(IBFE, D, ExtractSignedField, kThreeSources | kIsNotFolded),
        Integers(
            BFI, UD,
            [](int64_t width, int64_t offset, int64_t value, int64_t base) {
                // Width 8 at offset 4 gives the mask 0xFF0, so inserting 0xAB into all ones yields
                // 0xFFFFFABF. A width of 0 leaves the base as it is, and mask bits past bit 31 are
                // lost in Store.
                const int64_t mask = ((int64_t{1} << (width & 31)) - 1) << (offset & 31);
                return (value << (offset & 31) & mask) | (base & ~mask);
            },
            kThreeSources),
        {UADDC, UD, UD, 2, kIsNeverSaturated | kIsNotFolded,
            {OnIntegers(UD, UD, add),
                OnIntegers(UD, UD, [](int64_t a, int64_t b) { return (a + b) >> 32; })}},
        {USUBB, UD, UD, 2, kIsNeverSaturated | kIsNotFolded,
            {OnIntegers(UD, UD, subtract),
                OnIntegers(UD, UD, [](int64_t a, int64_t b) { return int64_t{a < b}; })}},

        Floats(FMOV, [](float a) { return a; }),
        Floats(FFRC, [](float a) { return Add(a, -std::floor(a)); }),
        Floats(FRND_NE, eu::RoundToEven, kIsNotFolded),
        Floats(FRND_NI, [](float a) { return std::floor(a); }),
        Floats(FRND_PI, [](float a) { return std::ceil(a); }),
        Floats(FRND_Z, [](float a) { return std::trunc(a); }),
        Floats(
            FCOS, [](float a) { return Canonical(std::cos(a)); }, kMathematical),
        Floats(
            FSIN, [](float a) { return Canonical(std::sin(a)); }, kMathematical),
        Floats(
            FEXP2, [](float a) { return Canonical(std::exp2(a)); }, kMathematical),
        Floats(
            FLOG2, [](float a) { return Canonical(std::log2(Flush(a))); }, kMathematical),
        Floats(
            FSQRT, [](float a) { return Canonical(std::sqrt(Flush(a))); }, kMathematical),
        Floats(
            FRCP, [](float a) { return Divide(1.0f, a); }, kMathematical),
        Floats(
            FRSQ, [](float a) { return Divide(1.0f, std::sqrt(Flush(a))); }, kMathematical),
        Floats(
            FPOW, [](float a, float b) { return Canonical(std::pow(a, b)); }, kMathematical),
        Floats(
            FDIV, [](float a, float b) { return Divide(a, b); }, kMathematical),
        Floats(FADD, [](float a, float b) { return Add(a, b); }),
        Floats(FMUL, [](float a, float b) { return Multiply(a, b); }),
        Floats(
            FMAD, [](float a, float b, float c) { return Add(Multiply(a, b), c); },
            kTakesNoImmediate),
        Floats(
            FLERP,
            [](float a, float b, float c) {
                // The first source is the weight of the second: 0.25, 8 and 4 give 2 + 3 = 5.
                return Add(Multiply(a, b), Multiply(Add(1.0f, -a), c));
            },
            kTakesNoImmediate | kIsNotFolded),
        Floats(
            FDP3,
            [](float a, float b, float c, float d, float e, float f) {
                // Sources are multiplied in neighbouring pairs and summed from the first pair on.
                // Floating-point sums depend on their order, so regrouping could change the last
                // bits.
                return Add(Multiply(e, f), Add(Multiply(c, d), Multiply(a, b)));
            },
            kTakesNoImmediate | kIsNotFolded),
        Floats(
            FDP4,
            [](float a, float b, float c, float d, float e, float f, float g, float h) {
                return Add(
                    Multiply(g, h), Add(Multiply(e, f), Add(Multiply(c, d), Multiply(a, b))));
            },
            kTakesNoImmediate | kIsNotFolded),
        Extremum(FMAX, eu::Maximum<float>),
        Extremum(FMIN, eu::Minimum<float>),

        Select(FSEL, F, ReadFloat),
        Select(ISEL, D, [](const SAluValue& value) { return ReadInteger(value, D); }),
        Select(USEL, UD, [](const SAluValue& value) { return ReadInteger(value, UD); }),
    };
    // Relies on the order of the enumeration: whatever stands between these two opcodes must be a
    // conversion with a name that Conversion can split.
    for (uint32_t opcode = uint32_t(FTOI); opcode <= uint32_t(UBTOUS); ++opcode)
        meanings.push_back(Conversion(EAluOpcode(opcode)));
    for (const EAluOpcode opcode : {F32TO16, F32TO16_NE, F32TO16_NI, F32TO16_PI}) {
        // Only the plain opcode is worked out with truncation and carries the trait for it. The
        // others are computed with rounding to nearest and are not folded.
        const bool isTruncated = opcode == F32TO16;
        meanings.push_back(
            {opcode, F, UD, 1, kIsNeverSaturated | (isTruncated ? kRoundsToZero : kIsNotFolded),
                {[=](const SAluChannel& channel) {
                    // The mode is set around the conversion alone. It holds for the whole thread,
                    // so leaving truncation on would change the float results computed afterwards.
                    std::fesetround(isTruncated ? FE_TOWARDZERO : FE_TONEAREST);
                    const uint32_t half = eu::ToHalf(ReadFloat(channel.sources[0]));
                    std::fesetround(FE_TONEAREST);
                    return half;
                }}});
    }
    meanings.push_back({F16TO32, UW, F, 1, kPlain, {[](const SAluChannel& channel) {
                            // The half is widened first and the modifiers are applied to the
                            // float, because on the integer bits they would not act as a sign:
                            // 0x3C00 negated is -1.0. The copy keeps the modifiers for ReadFloat
                            // while its bits are replaced.
                            SAluValue value = channel.sources[0];
                            value.bits =
                                std::bit_cast<uint32_t>(eu::FromHalf(uint16_t(value.bits)));
                            return Store(ReadFloat(value), F, channel.saturates);
                        }}});
    return meanings;
}

} // namespace

// The table is built by the first call and lives until the program ends, so references into it may
// be kept.
const std::vector<SAluMeaning>& GetAluMeanings() {
    static const std::vector<SAluMeaning> meanings = MakeMeanings();
    return meanings;
}

} // namespace Dovr3D
