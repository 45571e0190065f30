/*
 * Builds a table that says, for one opcode after another, how its results follow from its sources,
 * which domains those sources are drawn from, how the result is to be compared and how far it may
 * be off. Small lambdas hold the arithmetic. Helpers such as Each, OfVectors, Comparing and
 * OfDoubles wrap them into functions that take raw 32-bit words, read them as the wanted type and
 * write the results back as words. The List functions gather the rows by area, and the Add
 * templates make runs of rows whose opcodes have consecutive numbers. GetMeanings joins everything
 * on its first call and hands out the same vector from then on.
 */
#include "support/il_meaning/meanings.h"

#include <algorithm>
#include <bit>
#include <cfenv>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <type_traits>

namespace il_meaning {

namespace {

using Dovr3D::EComparison;
using Op = Dovr3D::EShaderOpcode;
using enum EDomain;
using CDomains = std::vector<EDomain>;
using CResults = std::array<CVector, 2>;
using CFloats = std::array<float, 4>;
using CDoubles = std::array<double, 2>;
using U = uint32_t;
using I = int32_t;

// About eight times the spacing of floats just above 1, which is 2^-23 or 1.2e-7.
constexpr double kRounded = 1e-6; // sums of products
// Also serves divisions, dot products and a * b + c, where the result depends on how many times
// the steps in between are rounded.
constexpr double kFunction = 1e-5;
// Wide enough for a coarse approximation; the arc functions are the rows that use it.
constexpr double kPolynomial = 2e-3;

// A float takes over the bits of the word, an integer its low bits. So 0x12345F78 read as int8_t
// is 0x78, or 120, and 0xC0DE8091 is 0x91, or -111. This lets the narrow types share the Integer
// domain with the wide ones.
template <class T>
T Read(U bits) {
    if constexpr (std::is_same_v<T, float>)
        return std::bit_cast<float>(bits);
    else
        return static_cast<T>(bits);
}
// Turns a result back into a word. A double is rounded to float first, true becomes 32 set bits,
// and a negative narrow integer is sign-extended, so an int8_t of -1 fills the whole word. What
// stands above a narrow result is therefore a by-product, and EResult::Byte and EResult::Short
// keep it out of the comparison.
template <class T>
U Write(T value) {
    if constexpr (std::is_floating_point_v<T>)
        return std::bit_cast<U>(static_cast<float>(value));
    else if constexpr (std::is_same_v<T, bool>)
        return value ? ~0u : 0;
    else
        return static_cast<U>(value);
}

template <class T>
bool Holds(EComparison comparison, T a, T b) {
    // The number of the enumerator is the index, so the order here must follow EComparison. The
    // index works as a set of bits: 1 for greater, 2 for equal, 4 for less. Thus 3 is greater or
    // equal, and 5 is greater or less, which is unequal.
    const bool answers[] = {false, a > b, a == b, a >= b, a < b, a != b, a <= b};
    return answers[static_cast<U>(comparison)];
}

// Calls the function with as many values as it takes.
template <class Function, class T>
auto Call(const Function& function, T a, T b, T c, T d) {
    // The smallest count that fits wins, so a function with default arguments would be called with
    // one value. Narrow T also matches wider parameters, as ExtractField needs for its width and
    // offset.
    if constexpr (std::is_invocable_v<Function, T>)
        return function(a);
    else if constexpr (std::is_invocable_v<Function, T, T>)
        return function(a, b);
    else if constexpr (std::is_invocable_v<Function, T, T, T>)
        return function(a, b, c);
    else
        return function(a, b, c, d);
}

// Component by component, reading T. A pair is two results.
template <class T, class Function>
SMeaning Each(
    Op opcode, CDomains domains, EResult result, Function function, double tolerance = 0) {
    // The function is captured by value because the SMeaning outlives this call.
    return {opcode, domains, result,
        [function](const SArguments& arguments) {
            // Starts at zero, so an opcode with one result leaves the second vector zero.
            CResults results{};
            for (U c = 0; c < 4; ++c) {
                // All four sources are read whatever the function takes. Those the opcode lacks
                // are the zeros that SArguments starts with.
                const auto get = [&](U source) { return Read<T>(arguments.sources[source][c]); };
                const auto value = Call(function, get(0), get(1), get(2), get(3));
                // A pair is recognized by its member second. Its first half goes to the first
                // destination and its second half to the other, so an unsigned 7 / 2 writes 3 to
                // one register and 1 to the next.
                if constexpr (requires { value.second; }) {
                    results[0][c] = Write(value.first);
                    results[1][c] = Write(value.second);
                } else {
                    results[0][c] = Write(value);
                }
            }
            return results;
        },
        tolerance};
}
// With the tolerance left at 0 the result must be the same number, though 0 and -0 still agree,
// since IsRight looks at the difference of the values and not at their bits.
template <class Function>
SMeaning OfFloats(Op opcode, CDomains domains, Function function, double tolerance = 0) {
    return Each<float>(opcode, domains, EResult::Float, function, tolerance);
}
template <class T, class Function>
SMeaning OfIntegers(Op opcode, Function function, CDomains domains = {Integer}) {
    // The size of T decides how much of the word counts. For int8_t a sum of 127 + 1 is written as
    // 128, and the comparison looks at its low byte 0x80 alone.
    constexpr EResult kResult = sizeof(T) == 1   ? EResult::Byte
                                : sizeof(T) == 2 ? EResult::Short
                                                 : EResult::Bits;
    return Each<T>(opcode, domains, kResult, function);
}

using FOfVectors = CFloats (*)(const CFloats& a, const CFloats& b);
// For opcodes that mix components, which Each cannot express. The function gets the first two
// sources whole, and being a plain pointer it can be a template instance or a lambda without
// captures.
SMeaning OfVectors(Op opcode, EDomain domain, FOfVectors function, double tolerance = kRounded) {
    return {opcode, {domain}, EResult::Float,
        [function](const SArguments& arguments) {
            return CResults{
                std::bit_cast<CVector>(function(std::bit_cast<CFloats>(arguments.sources[0]),
                    std::bit_cast<CFloats>(arguments.sources[1])))};
        },
        tolerance};
}
// The product of two floats is exact in a double, so the rounding to float at the end is nearly
// the only error of the sum. Components from kCount on are ignored.
template <U kCount>
float Dot(const CFloats& a, const CFloats& b) {
    double sum = 0;
    for (U c = 0; c < kCount; ++c)
        sum += double{a[c]} * b[c];
    return static_cast<float>(sum);
}
CFloats All(float value) {
    return {value, value, value, value};
}
template <U kCount>
CFloats DotInAll(const CFloats& a, const CFloats& b) {
    return All(Dot<kCount>(a, b));
}
// The length comes from the first kCount components, yet all four are divided by it: Normalize<2>
// of (3, 4, 5, 10) has length 5 and gives (0.6, 0.8, 1, 2). A length of 0 would give no usable
// number, hence the NonZero domain in the table. The unnamed parameter is there to match
// FOfVectors.
template <U kCount>
CFloats Normalize(const CFloats& v, const CFloats&) {
    const float length = std::sqrt(Dot<kCount>(v, v));
    return {v[0] / length, v[1] / length, v[2] / length, v[3] / length};
}

// Writes the mask, or selects source 2 or 3 by it.
template <class T>
SMeaning Comparing(Op opcode, EDomain domain, bool selects = false) {
    const bool isFloat = std::is_same_v<T, float>;
    // A mask must be compared as bits even when floats were compared to get it: 0xFFFFFFFF read as
    // a float is a NaN, which IsRight would find unequal to itself. Selected floats are values
    // again, so they are Float.
    const EResult result = selects && isFloat ? EResult::Float
                           : sizeof(T) == 1   ? EResult::Byte
                           : sizeof(T) == 2   ? EResult::Short
                                              : EResult::Bits;
    return {opcode, {domain}, result, [selects](const SArguments& arguments) {
                // When a mask is written, first and second are bound but not used.
                const auto& [a, b, first, second] = arguments.sources;
                CResults results{};
                for (U c = 0; c < 4; ++c) {
                    const bool holds = Holds(arguments.comparison, Read<T>(a[c]), Read<T>(b[c]));
                    // Source 2 is taken where the comparison holds and source 3 elsewhere. The
                    // chosen word is copied as it is, without passing through Read and Write.
                    results[0][c] = !selects ? Write(holds) : holds ? first[c] : second[c];
                }
                return results;
            }};
}

// Double by double. What is no double stands in x and y.
template <class From = double, class Function>
SMeaning OfDoubles(Op opcode, CDomains domains, Function function, double tolerance = 0) {
    using To = decltype(Call(function, From{}, From{}, From{}, From{}));
    // The return type of the function decides the kind of result, so a lambda must return exactly
    // the type meant: float(a) makes FloatsOfDoubles, U(a) makes BitsOfDoubles.
    const EResult result = std::is_same_v<To, double>  ? EResult::Double
                           : std::is_same_v<To, float> ? EResult::FloatsOfDoubles
                                                       : EResult::BitsOfDoubles;
    return {opcode, domains, result,
        [function](const SArguments& arguments) {
            CDoubles doubles{};
            CVector others{};
            for (U i = 0; i < 2; ++i) {
                const auto get = [&](U source) {
                    // Double i lies in words 2i and 2i + 1 of the source. Other types are taken
                    // from word i, so the second one is in y and not in z.
                    if constexpr (std::is_same_v<From, double>)
                        return std::bit_cast<CDoubles>(arguments.sources[source])[i];
                    else
                        return Read<From>(arguments.sources[source][i]);
                };
                const To value = Call(function, get(0), get(1), get(2), get(3));
                // Both forms are filled here, and the return below keeps the one that fits To.
                doubles[i] = value;
                others[i] = Write(value);
            }
            // Two doubles take up all four words, while other results leave z and w zero.
            return CResults{std::is_same_v<To, double> ? std::bit_cast<CVector>(doubles) : others};
        },
        tolerance};
}

// Splits the low 16 bits into a sign, 5 bits of exponent and 10 of fraction; higher bits are
// ignored. The bias of 15 and the 10 fraction bits make the 25: 0x3C00 has exponent 15 and gives
// 1024 * 2^-10 = 1. Exponent 0 marks the subnormals in steps of 2^-24. Exponent 31 is not treated
// as infinity or NaN, and the Half domain stops at 0x7BFF, which is 2047 * 2^5 = 65504.
float FromHalf(U half) {
    const int exponent = half >> 10 & 31;
    const float magnitude = exponent ? std::ldexp(float(1024 + (half & 1023)), exponent - 25)
                                     : std::ldexp(float(half & 1023), -24);
    return half & 0x8000 ? -magnitude : magnitude;
}

// For numbers that are neither too large nor too small.
U ToHalf(float value, int mode) {
    // A float has 23 fraction bits and a half 10, so 13 bits are dropped. They are kept in rest to
    // decide the rounding.
    const U bits = std::bit_cast<U>(value), sign = bits >> 31, rest = bits & 0x1FFF;
    // Zero has exponent field 0, which the change of bias below would make wrap around.
    if (value == 0)
        return sign << 15;
    // Moves the exponent from bias 127 to bias 15. For 1.0f, 0x3F800000 >> 13 is 0x1FC00, and less
    // 0x1C000 that is 0x3C00.
    const U truncated = ((bits & 0x7FFFFFFF) >> 13) - ((127 - 15) << 10);
    // 0x1000 is exactly half a step, and then the even neighbour wins.
    const bool growsToNearest = rest > 0x1000 || (rest == 0x1000 && truncated & 1);
    // Growing means away from zero, so rounding down grows negative numbers and rounding up
    // positive ones. FE_TOWARDZERO matches neither and just truncates. For 0.1f the truncated half
    // is 0x2E66 and rest is 0xCCD: to nearest it stays, upward it becomes 0x2E67.
    const bool grows =
        mode == FE_TONEAREST ? growsToNearest : rest && mode == (sign ? FE_DOWNWARD : FE_UPWARD);
    // A carry out of the fraction runs into the exponent, which is right: the next half after the
    // largest fraction is the next power of two.
    return sign << 15 | (truncated + grows);
}
SMeaning ToHalfs(Op opcode, int mode) {
    return Each<float>(opcode, {Float}, EResult::Short, [=](float a) { return ToHalf(a, mode); });
}

// Finds the directed roundings from the nearest float instead of switching the rounding mode of
// the processor. The nearest float is one of the two neighbours of an inexact value, so at most
// one step is needed.
template <class T>
SMeaning ToFloats(Op opcode, int mode) {
    return Each<T>(opcode, {Integer}, EResult::Float, [=](T a) {
        const auto nearest = static_cast<float>(a);
        // Every 32-bit integer is exact in a double, so the sign of the error tells reliably on
        // which side of the integer the float lies.
        const double error = double{nearest} - a;
        const bool goesDown = mode == FE_DOWNWARD || (mode == FE_TOWARDZERO && nearest > 0);
        // An exact float, or one already on the wanted side, stays.
        if (mode == FE_TONEAREST || (goesDown ? error <= 0 : error >= 0))
            return nearest;
        // Rounding 0x7FFFFFFF down shows the step: the nearest float is 2147483648 with an error
        // of 1, and the float below it is 2147483520.
        return std::nextafter(nearest, goesDown ? -INFINITY : INFINITY);
    });
}

template <class From, class To>
SMeaning Converting(Op opcode) {
    constexpr bool kIsSigned = std::is_signed_v<From> && std::is_signed_v<To>;
    // Keeps each conversion within the range of its target, as C++ leaves the others undefined.
    // Small values fit every integer type here, Whole adds negative floats for signed targets, and
    // Natural leaves them out for unsigned ones.
    const EDomain domain = !std::is_same_v<From, float> ? Small : kIsSigned ? Whole : Natural;
    SMeaning meaning = Each<From>(opcode, {domain}, EResult::Float, [](From a) { return To(a); });
    // Each was told Float above. For integers the kind follows from the size of To, and OfIntegers
    // is called just to reuse its choice.
    if (!std::is_same_v<To, float>)
        meaning.result = OfIntegers<To>(opcode, [](To a) { return a; }).result;
    return meaning;
}

// Six opcodes in a row convert the type to each of the others, in this order.
template <class From>
void AddConversions(std::vector<SMeaning>& meanings, U opcode) {
    // The argument carries nothing but its type. The opcode number moves on only when a row is
    // added, so a type takes up no number for a conversion to itself.
    const auto add = [&]<class To>(To) {
        if (!std::is_same_v<From, To>)
            meanings.push_back(Converting<From, To>(Op{opcode++}));
    };
    // The narrow types begin with float and take six numbers. The 32-bit ones have separate
    // opcodes for float, one for each rounding, and take five.
    if (sizeof(From) < 4)
        add(float{});
    add(I{}), add(U{}), add(int16_t{}), add(uint16_t{}), add(int8_t{}), add(uint8_t{});
}

// Seven opcodes in a row; the signed types end with a negation, the others have a subtraction.
template <class T>
void AddNarrowArithmetic(std::vector<SMeaning>& meanings, Op first) {
    // The order of the calls below is the order of the opcodes. Moving or leaving out one of them
    // would shift the numbers of those after it.
    U opcode = static_cast<U>(first);
    const auto add = [&](auto function, CDomains domains = {Integer}) {
        meanings.push_back(OfIntegers<T>(Op{opcode++}, function, domains));
    };
    // Both operands are promoted to int, so the sum cannot overflow. As uint8_t, 255 + 1 gives
    // 256, and its low byte is the 0 that is wanted.
    add([](T a, T b) { return a + b; });
    if (std::is_unsigned_v<T>)
        add([](T a, T b) { return a - b; });
    // The values of SmallDivisor fit into int8_t, so none of them turns into 0 when it is read as
    // T.
    add([](T a, T b) { return std::pair(a / b, a % b); }, {Small, SmallDivisor});
    // Multiplied as U because 65535 * 65535 does not fit into the int that uint16_t is promoted
    // to. The low bits are the same for signed and unsigned factors.
    add([](T a, T b, T c) { return U(a) * U(b) + U(c); });
    add([](T a, T b) { return std::max(a, b); });
    add([](T a, T b) { return std::min(a, b); });
    add([](T a, T b) { return U(a) * U(b); });
    if (std::is_signed_v<T>)
        add([](T a) { return -a; });
}

template <class T>
T ExtractField(U width, U offset, T value) {
    // Five bits of each count, so a width of 32 means 0.
    width &= 31, offset &= 31;
    // Without this the last line would shift by 32, which is undefined.
    if (!width)
        return 0;
    // The field reaches the top bit, so one shift is enough. For a signed T it is arithmetic and
    // copies the sign.
    if (width + offset >= 32)
        return value >> offset;
    // Pushes the field up against the top bit and brings it down again, so that a signed T extends
    // the field's own highest bit. With width 4, offset 4 and value 0xF0, the first shift gives
    // 0xF0000000 and the second 15 for U and -1 for I.
    return T(U(value) << (32 - width - offset)) >> (32 - width);
}

// The comparing rows take their operator from SArguments at each call, so one row serves every
// suffix MakeTrials tries. Conditions are tested as integers: 0x3F800000 counts as set just as 1
// does.
std::vector<SMeaning> ListSelections() {
    return {
        OfFloats(Op::Move, {Float}, [](float a) { return a; }),
        Comparing<float>(Op::CompareSelect, Float, true),
        Comparing<I>(Op::SignedCompareSelect, Integer, true),
        Comparing<U>(Op::UnsignedCompareSelect, Integer, true),
        {Op::ConditionalSelect, {Condition, Float}, EResult::Float,
            [](const SArguments& in) {
                // Source 1 is chosen where the condition being zero agrees with testsForZero. With
                // a condition of 0 this is source 1 when testing for zero and source 2 otherwise.
                CResults results{};
                for (U c = 0; c < 4; ++c)
                    results[0][c] = in.sources[!in.sources[0][c] == in.testsForZero ? 1 : 2][c];
                return results;
            }},
        {Op::ComponentMove, {Float}, EResult::Float,
            [](const SArguments& in) {
                // Component c of the result is component c of source c, so each of the four
                // sources supplies one.
                const auto& s = in.sources;
                return CResults{CVector{s[0][0], s[1][1], s[2][2], s[3][3]}};
            }},
        OfIntegers<U>(Op::ConditionalSwap,
            [](U swaps, U a, U b) { return swaps ? std::pair(b, a) : std::pair(a, b); },
            {Condition, Integer}),
        Comparing<float>(Op::SetCompare, Float),
        Comparing<I>(Op::SetSignedCompare, Integer),
        Comparing<U>(Op::SetUnsignedCompare, Integer),
        Comparing<int16_t>(Op::SetSignedShortCompare, Integer),
        Comparing<uint16_t>(Op::SetUnsignedShortCompare, Integer),
        Comparing<int8_t>(Op::SetSignedByteCompare, Integer),
        Comparing<uint8_t>(Op::SetUnsignedByteCompare, Integer),
    };
}

std::vector<SMeaning> ListFloats() {
    using F = float;
    using V = const CFloats&;
    // The domains keep results finite: NonZero for divisors, Positive for roots, logarithms and
    // the base of a power. An infinity or a NaN would not even match itself in IsRight, as their
    // differences are NaN.
    return {
        OfFloats(Op::Add, {Float}, [](F a, F b) { return a + b; }),
        OfFloats(Op::Multiply, {Float}, [](F a, F b) { return a * b; }),
        OfFloats(
            Op::MultiplyAdd, {Float}, [](F a, F b, F c) { return a * b + c; }, kFunction),
        OfFloats(
            Op::Interpolate, {Float}, [](F a, F b, F c) { return a * b + (1 - a) * c; }, kFunction),
        OfFloats(Op::Maximum, {Float}, [](F a, F b) { return std::max(a, b); }),
        OfFloats(Op::Minimum, {Float}, [](F a, F b) { return std::min(a, b); }),
        OfFloats(Op::Clamp, {Float}, [](F a, F b, F c) { return std::min(std::max(a, b), c); }),
        OfFloats(Op::Sign, {Float}, [](F a) { return F((a > 0) - (a < 0)); }),
        OfFloats(
            Op::Fraction, {Float}, [](F a) { return a - std::floor(a); }, kRounded),
        OfFloats(Op::RoundNearest, {Float}, [](F a) { return std::nearbyint(a); }),
        OfFloats(Op::RoundDown, {Float}, [](F a) { return std::floor(a); }),
        OfFloats(Op::RoundUp, {Float}, [](F a) { return std::ceil(a); }),
        OfFloats(Op::RoundTowardZero, {Float}, [](F a) { return std::trunc(a); }),

        OfFloats(
            Op::Divide, {Float, NonZero}, [](F a, F b) { return a / b; }, kFunction),
        OfFloats(
            Op::Reciprocal, {NonZero}, [](F a) { return 1 / a; }, kFunction),
        OfFloats(
            Op::SquareRoot, {Positive}, [](F a) { return std::sqrt(a); }, kFunction),
        OfFloats(
            Op::ReciprocalSquareRoot, {Positive}, [](F a) { return 1 / std::sqrt(a); }, kFunction),
        OfFloats(
            Op::Exponent2, {Float}, [](F a) { return std::exp2(a); }, kFunction),
        OfFloats(
            Op::ExponentE, {Float}, [](F a) { return std::exp(a); }, kFunction),
        OfFloats(
            Op::Logarithm2, {Positive}, [](F a) { return std::log2(a); }, kFunction),
        OfFloats(
            Op::LogarithmE, {Positive}, [](F a) { return std::log(a); }, kFunction),
        OfFloats(
            Op::Power, {Positive, Float}, [](F a, F b) { return std::pow(a, b); }, kFunction),
        OfFloats(
            Op::Sine, {Angle}, [](F a) { return std::sin(a); }, kFunction),
        OfFloats(
            Op::Cosine, {Angle}, [](F a) { return std::cos(a); }, kFunction),
        OfFloats(
            Op::Tangent, {Angle}, [](F a) { return std::tan(a); }, kFunction),
        OfFloats(
            Op::SineCosine, {Angle}, [](F a) { return std::pair(std::sin(a), std::cos(a)); },
            kFunction),
        OfFloats(
            Op::ArcSine, {Unit}, [](F a) { return std::asin(a); }, kPolynomial),
        OfFloats(
            Op::ArcCosine, {Unit}, [](F a) { return std::acos(a); }, kPolynomial),
        OfFloats(
            Op::ArcTangent, {Float}, [](F a) { return std::atan(a); }, kPolynomial),

        OfVectors(
            Op::SineCosineVector, Angle,
            [](V a, V) {
                // The cosine reads x and the sine y. The trials put the same value into every
                // component of this source.
                return CFloats{std::cos(a[0]), std::sin(a[1]), 0, 1};
            },
            kFunction),
        OfVectors(Op::DotProduct2, Float, DotInAll<2>, kFunction),
        OfVectors(Op::DotProduct3, Float, DotInAll<3>, kFunction),
        OfVectors(Op::DotProduct4, Float, DotInAll<4>, kFunction),
        OfVectors(
            Op::HomogeneousDotProduct, Float, [](V a, V b) { return All(Dot<3>(a, b) + b[3]); },
            kFunction),
        OfVectors(
            Op::CrossProduct, Float,
            [](V a, V b) {
                // The last component is the constant 1, not a product.
                return CFloats{a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2],
                    a[0] * b[1] - a[1] * b[0], 1};
            },
            kFunction),
        OfVectors(Op::Normalize2, NonZero, Normalize<2>, kFunction),
        OfVectors(Op::Normalize3, NonZero, Normalize<3>, kFunction),
        OfVectors(Op::Normalize4, NonZero, Normalize<4>, kFunction),
    };
}

std::vector<SMeaning> ListIntegers() {
    // The high word goes to the first destination and the low word to the second. Whether the
    // factors were widened as signed matters for the high word alone: 0xFFFFFFFF times 1 has the
    // high word 0xFFFFFFFF when signed and 0 when unsigned.
    const auto halves = [](uint64_t product) { return std::pair(U(product >> 32), U(product)); };
    // Counts from the top bit, so 1 gives 31, and 0 gives all ones. The signed opcode inverts
    // negative numbers first and so finds the highest bit that differs from the sign: -2 becomes 1
    // and gives 31, while -1 becomes 0 and gives all ones.
    const auto firstHigh = [](U a) { return a ? U(std::countl_zero(a)) : ~0u; };
    // Signed sums and products are computed as U, where overflow wraps instead of being undefined,
    // with the same low 32 bits. Shift counts keep five bits, as C++ does not define shifts of 32
    // or more: 0xFFFFFFF9 shifts by 25. A carry shows in a sum smaller than its first operand, so
    // 0xFFFFFFFF + 1 gives 0 and carry 1. The Divisor domain avoids division by 0 and the one
    // quotient that overflows, the lowest integer by -1.
    return {
        OfIntegers<U>(Op::SignedAdd, [](U a, U b) { return a + b; }),
        OfIntegers<U>(Op::UnsignedAdd, [](U a, U b) { return a + b; }),
        OfIntegers<U>(Op::UnsignedSubtract, [](U a, U b) { return a - b; }),
        OfIntegers<U>(Op::SignedNegate, [](U a) { return 0 - a; }),
        OfIntegers<U>(Op::SignedMultiplyAdd, [](U a, U b, U c) { return a * b + c; }),
        OfIntegers<U>(Op::UnsignedMultiplyAdd, [](U a, U b, U c) { return a * b + c; }),
        OfIntegers<I>(Op::SignedMultiply, [=](I a, I b) { return halves(int64_t{a} * b); }),
        OfIntegers<U>(Op::UnsignedMultiply, [=](U a, U b) { return halves(uint64_t{a} * b); }),
        OfIntegers<I>(
            Op::SignedDivide, [](I a, I b) { return std::pair(a / b, a % b); }, {Integer, Divisor}),
        OfIntegers<U>(Op::UnsignedDivide, [](U a, U b) { return std::pair(a / b, a % b); },
            {Integer, Divisor}),
        OfIntegers<I>(Op::SignedMaximum, [](I a, I b) { return std::max(a, b); }),
        OfIntegers<I>(Op::SignedMinimum, [](I a, I b) { return std::min(a, b); }),
        OfIntegers<U>(Op::UnsignedMaximum, [](U a, U b) { return std::max(a, b); }),
        OfIntegers<U>(Op::UnsignedMinimum, [](U a, U b) { return std::min(a, b); }),
        OfIntegers<U>(Op::AddCarry, [](U a, U b) { return std::pair(a + b, U(a + b < a)); }),
        OfIntegers<U>(Op::SubtractBorrow, [](U a, U b) { return std::pair(a - b, U(a < b)); }),

        OfIntegers<U>(Op::And, [](U a, U b) { return a & b; }),
        OfIntegers<U>(Op::Or, [](U a, U b) { return a | b; }),
        OfIntegers<U>(Op::ExclusiveOr, [](U a, U b) { return a ^ b; }),
        OfIntegers<U>(Op::Not, [](U a) { return ~a; }),
        OfIntegers<U>(Op::ShiftLeft, [](U a, U b) { return a << (b & 31); }),
        OfIntegers<U>(Op::SignedShiftLeft, [](U a, U b) { return a << (b & 31); }),
        OfIntegers<U>(Op::ShiftRight, [](U a, U b) { return a >> (b & 31); }),
        OfIntegers<I>(Op::ArithmeticShiftRight, [](I a, I b) { return a >> (b & 31); }),
        OfIntegers<I>(Op::SignedShiftRight, [](I a, I b) { return a >> (b & 31); }),

        OfIntegers<U>(Op::FirstBitHigh, firstHigh),
        OfIntegers<I>(Op::FirstBitSignedHigh, [=](I a) { return firstHigh(a < 0 ? ~a : a); }),
        OfIntegers<U>(Op::FirstBitLow, [](U a) { return a ? U(std::countr_zero(a)) : ~0u; }),
        OfIntegers<U>(Op::LeadingZeros, [](U a) { return std::countl_zero(a); }),
        OfIntegers<uint16_t>(Op::ShortLeadingZeros, [](uint16_t a) { return std::countl_zero(a); }),
        OfIntegers<uint8_t>(Op::ByteLeadingZeros, [](uint8_t a) { return std::countl_zero(a); }),
        OfIntegers<U>(Op::BitCount, [](U a) { return std::popcount(a); }),
        OfIntegers<uint16_t>(Op::ShortBitCount, [](uint16_t a) { return std::popcount(a); }),
        OfIntegers<uint8_t>(Op::ByteBitCount, [](uint8_t a) { return std::popcount(a); }),
        OfIntegers<U>(Op::BitReverse,
            [](U a) {
                U reversed = 0;
                // Bit n moves to 31 - n, so 1 becomes 0x80000000.
                for (U bit = 0; bit < 32; ++bit)
                    reversed |= (a >> bit & 1) << (31 - bit);
                return reversed;
            }),
        OfIntegers<U>(Op::UnsignedBitFieldExtract, ExtractField<U>),
        OfIntegers<I>(Op::SignedBitFieldExtract, ExtractField<I>),
        OfIntegers<U>(Op::BitFieldInsert,
            [](U width, U offset, U value, U base) {
                // Width 4 and offset 8 make the field 0xF00. A width of 0 or 32 makes it empty,
                // which returns the base unchanged, and a field that passes the top bit is cut off
                // there.
                const U field = ((1u << (width & 31)) - 1) << (offset & 31);
                return (value << (offset & 31) & field) | (base & ~field);
            }),
        OfIntegers<U>(Op::MaskedDifferenceSum,
            [](U references, U values, U sum) {
                // A reference byte of 0 adds nothing, so the loop can end as soon as no set bits
                // remain. For references 0xFF00FF01 and values 0x00107F00 the bytes from the
                // lowest add 1, 128, 0 and 255, which is 384.
                for (; references; references >>= 8, values >>= 8)
                    sum += references & 255 ? std::abs(I(references & 255) - I(values & 255)) : 0;
                return sum;
            },
            {Bytes, Bytes, Small}),
    };
}

// The FE_ constants are mere labels for ToFloats and ToHalfs; the floating-point environment is
// left as it is.
std::vector<SMeaning> ListConversions() {
    std::vector<SMeaning> meanings = {
        Converting<float, I>(Op::FloatToSigned),
        Converting<float, U>(Op::FloatToUnsigned),
        Converting<float, int16_t>(Op::FloatToSignedShort),
        Converting<float, uint16_t>(Op::FloatToUnsignedShort),
        Converting<float, int8_t>(Op::FloatToSignedByte),
        Converting<float, uint8_t>(Op::FloatToUnsignedByte),
        ToFloats<I>(Op::SignedToFloat, FE_TONEAREST),
        ToFloats<I>(Op::SignedToFloatDown, FE_DOWNWARD),
        ToFloats<I>(Op::SignedToFloatUp, FE_UPWARD),
        ToFloats<I>(Op::SignedToFloatTowardZero, FE_TOWARDZERO),
        ToFloats<U>(Op::UnsignedToFloat, FE_TONEAREST),
        ToFloats<U>(Op::UnsignedToFloatDown, FE_DOWNWARD),
        ToFloats<U>(Op::UnsignedToFloatUp, FE_UPWARD),
        ToFloats<U>(Op::UnsignedToFloatTowardZero, FE_TOWARDZERO),
        ToHalfs(Op::FloatToHalfNearest, FE_TONEAREST),
        ToHalfs(Op::FloatToHalfDown, FE_DOWNWARD),
        ToHalfs(Op::FloatToHalfUp, FE_UPWARD),
        ToHalfs(Op::FloatToHalfTowardZero, FE_TOWARDZERO),
        Each<U>(Op::HalfToFloat, {Half}, EResult::Float, FromHalf),
    };
    AddConversions<I>(meanings, U(Op::SignedToUnsigned));
    AddConversions<U>(meanings, U(Op::UnsignedToSigned));
    AddConversions<int16_t>(meanings, U(Op::SignedShortToFloat));
    AddConversions<uint16_t>(meanings, U(Op::UnsignedShortToFloat));
    AddConversions<int8_t>(meanings, U(Op::SignedByteToFloat));
    AddConversions<uint8_t>(meanings, U(Op::UnsignedByteToFloat));
    return meanings;
}

std::vector<SMeaning> ListDoubles() {
    using D = double;
    return {
        OfDoubles(Op::DoubleMove, {Double}, [](D a) { return a; }),
        OfDoubles(Op::DoubleAdd, {Double}, [](D a, D b) { return a + b; }),
        OfDoubles(Op::DoubleMultiply, {Double}, [](D a, D b) { return a * b; }),
        OfDoubles(Op::DoubleMultiplyAdd, {Double}, [](D a, D b, D c) { return std::fma(a, b, c); }),
        OfDoubles(Op::DoubleDivide, {Double}, [](D a, D b) { return a / b; }),
        OfDoubles(
            Op::DoubleReciprocal, {Double}, [](D a) { return 1 / a; }, 0x1p-52),
        OfDoubles(Op::DoubleMinimum, {Double}, [](D a, D b) { return std::min(a, b); }),
        OfDoubles(Op::DoubleMaximum, {Double}, [](D a, D b) { return std::max(a, b); }),
        OfDoubles(Op::DoubleToFloat, {NaturalDouble}, [](D a) { return float(a); }),
        OfDoubles(Op::DoubleToUnsigned, {NaturalDouble}, [](D a) { return U(a); }),
        OfDoubles(Op::DoubleToSigned, {NaturalDouble}, [](D a) { return I(a); }),
        OfDoubles<float>(Op::FloatToDouble, {Float}, [](float a) { return D{a}; }),
        OfDoubles<U>(Op::UnsignedToDouble, {Integer}, [](U a) { return D(a); }),
        OfDoubles<I>(Op::SignedToDouble, {Integer}, [](I a) { return D(a); }),
        {Op::DoubleConditionalSelect, {Condition, Double}, EResult::Double,
            [](const SArguments& in) {
                // Condition word 0 decides the first double and word 1 the second. As c / 2 is the
                // same for both halves of a double, they come from the same source.
                CResults results{};
                for (U c = 0; c < 4; ++c)
                    results[0][c] = in.sources[in.sources[0][c / 2] ? 1 : 2][c];
                return results;
            }},
        {Op::SetDoubleCompare, {Double}, EResult::BitsOfDoubles,
            [](const SArguments& in) {
                // Two doubles give two masks, in x and y; z and w stay zero.
                const auto a = std::bit_cast<CDoubles>(in.sources[0]);
                const auto b = std::bit_cast<CDoubles>(in.sources[1]);
                return CResults{CVector{Write(Holds(in.comparison, a[0], b[0])),
                    Write(Holds(in.comparison, a[1], b[1]))}};
            }},
    };
}

} // namespace

// Built on the first call, which C++ makes safe among threads, and kept until the program ends.
// Trials hold pointers to the entries, so the vector must not grow or move afterwards.
const std::vector<SMeaning>& GetMeanings() {
    static const std::vector<SMeaning> meanings = [] {
        std::vector<SMeaning> all;
        for (const auto list :
            {ListSelections, ListFloats, ListIntegers, ListConversions, ListDoubles})
            std::ranges::move(list(), std::back_inserter(all));
        // Each call fills seven consecutive opcodes, starting with the addition of its type.
        AddNarrowArithmetic<int8_t>(all, Op::SignedByteAdd);
        AddNarrowArithmetic<uint8_t>(all, Op::UnsignedByteAdd);
        AddNarrowArithmetic<int16_t>(all, Op::SignedShortAdd);
        AddNarrowArithmetic<uint16_t>(all, Op::UnsignedShortAdd);
        return all;
    }();
    return meanings;
}

} // namespace il_meaning
