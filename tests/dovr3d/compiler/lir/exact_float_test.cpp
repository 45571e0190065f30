/*
 * Pins the exact bits that the software versions of float arithmetic return. Sums, products,
 * quotients, maxima and minima run over the same nine operands paired with each other, and a table
 * for each operation says what a pair must give; where a table marks a result as ordinary, the
 * host's own float arithmetic supplies it. Denormals count as zeros of their sign in the
 * arithmetic, yet leave maximum and minimum with their bits intact. Conversion to half floats and
 * back is checked apart, with chosen values and a round trip over all 65536 halves.
 */
#include "dovr3d/compiler/lir/exact_float.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <iterator>

namespace Dovr3D {
namespace {

constexpr uint32_t N = 0x40490FDB; // a normal number
constexpr uint32_t D = 0x00000003; // a denormal one
constexpr uint32_t kMinus = 0x80000000;
constexpr uint32_t kInfinity = 0x7F800000;
constexpr uint32_t kMinusInfinity = kInfinity | kMinus;

// The tables below are indexed in this order, so moving or adding an operand means changing all
// five of them.
constexpr uint32_t kOperands[] = {
    kMinusInfinity, N | kMinus, D | kMinus, kMinus, 0, D, N, kInfinity, 0x7FC12345};
constexpr size_t kCount = std::size(kOperands);

constexpr uint32_t I = kInfinity, J = kMinusInfinity, Q = kNotANumber, M = kMinus;
// An ordinary result.
constexpr uint32_t C = 1;

// Rows are the first operand, columns the second, in the order above.
constexpr uint32_t kSums[kCount][kCount] = {
    {J, J, J, J, J, J, J, Q, Q},
    {J, C, C, C, C, C, C, I, Q},
    {J, C, M, M, 0, 0, C, I, Q},
    {J, C, M, M, 0, 0, C, I, Q},
    {J, C, 0, 0, 0, 0, C, I, Q},
    {J, C, 0, 0, 0, 0, C, I, Q},
    {J, C, C, C, C, C, C, I, Q},
    {Q, I, I, I, I, I, I, I, Q},
    {Q, Q, Q, Q, Q, Q, Q, Q, Q},
};
// A denormal multiplies as a zero: infinity times D is not a number, and N times −D is −0.
constexpr uint32_t kProducts[kCount][kCount] = {
    {I, I, Q, Q, Q, Q, J, J, Q},
    {I, C, 0, 0, M, M, C, J, Q},
    {Q, 0, 0, 0, M, M, M, Q, Q},
    {Q, 0, 0, 0, M, M, M, Q, Q},
    {Q, M, M, M, 0, 0, 0, Q, Q},
    {Q, M, M, M, 0, 0, 0, Q, Q},
    {J, C, M, M, 0, 0, C, I, Q},
    {J, J, Q, Q, Q, Q, I, I, Q},
    {Q, Q, Q, Q, Q, Q, Q, Q, Q},
};
// The row is divided by the column. N / D is infinity and D / D is not a number, as if D were 0.
constexpr uint32_t kQuotients[kCount][kCount] = {
    {Q, I, I, I, J, J, J, Q, Q},
    {0, C, I, I, J, J, C, M, Q},
    {0, 0, Q, Q, Q, Q, M, M, Q},
    {0, 0, Q, Q, Q, Q, M, M, Q},
    {M, M, Q, Q, Q, Q, 0, 0, Q},
    {M, M, Q, Q, Q, Q, 0, 0, Q},
    {M, C, J, J, I, I, C, 0, Q},
    {Q, J, J, J, I, I, I, Q, Q},
    {Q, Q, Q, Q, Q, Q, Q, Q, Q},
};
// Whether the maximum and the minimum are the first operand; equal normal numbers stand apart.
constexpr bool kIsFirstGreatest[kCount][kCount] = {
    {1, 0, 0, 0, 0, 0, 0, 0, 1},
    {1, 1, 0, 0, 0, 0, 0, 0, 1},
    {1, 1, 1, 1, 1, 1, 0, 0, 1},
    {1, 1, 1, 1, 1, 1, 0, 0, 1},
    {1, 1, 1, 1, 1, 1, 0, 0, 1},
    {1, 1, 1, 1, 1, 1, 0, 0, 1},
    {1, 1, 1, 1, 1, 1, 1, 0, 1},
    {1, 1, 1, 1, 1, 1, 1, 1, 1},
    {0, 0, 0, 0, 0, 0, 0, 0, 0},
};
// Zeros and denormals tie with each other, and a tie gives the first operand as maximum but the
// second as minimum: for D and +0 that is D, then +0. One operand that is not a number yields the
// other.
constexpr bool kIsFirstLeast[kCount][kCount] = {
    {0, 1, 1, 1, 1, 1, 1, 1, 1},
    {0, 0, 1, 1, 1, 1, 1, 1, 1},
    {0, 0, 0, 0, 0, 0, 1, 1, 1},
    {0, 0, 0, 0, 0, 0, 1, 1, 1},
    {0, 0, 0, 0, 0, 0, 1, 1, 1},
    {0, 0, 0, 0, 0, 0, 1, 1, 1},
    {0, 0, 0, 0, 0, 0, 0, 1, 1},
    {0, 0, 0, 0, 0, 0, 0, 0, 1},
    {0, 0, 0, 0, 0, 0, 0, 0, 0},
};

TEST(ExactFloat, SpecialValuesHaveTheResultsOfTheHardware) {
    for (size_t i = 0; i < kCount; ++i) {
        for (size_t j = 0; j < kCount; ++j) {
            SCOPED_TRACE(testing::Message() << "row " << i << ", column " << j);
            const uint32_t a = kOperands[i], b = kOperands[j];
            const float x = std::bit_cast<float>(a), y = std::bit_cast<float>(b);
            // C is a marker, not a result: a sum, product or quotient of 1 would be a denormal,
            // which no cell expects.
            const auto expect = [](uint32_t cell, float ordinary) {
                return cell == C ? std::bit_cast<uint32_t>(ordinary) : cell;
            };
            EXPECT_EQ(AddHardwareExact(a, b), expect(kSums[i][j], x + y));
            EXPECT_EQ(MultiplyHardwareExact(a, b), expect(kProducts[i][j], x * y));
            EXPECT_EQ(DivideHardwareExact(a, b), expect(kQuotients[i][j], x / y));

            // −0 and +0, in this order, are different for generation 7.
            const bool areOrdered = a == kMinus && b == 0;
            EXPECT_EQ(MaxHardwareExact(a, b, false), kIsFirstGreatest[i][j] ? a : b);
            // Only −0 before +0 needs the exception. With +0 first, the tie rule already picks +0
            // as maximum and −0 as minimum.
            EXPECT_EQ(MaxHardwareExact(a, b, true), kIsFirstGreatest[i][j] && !areOrdered ? a : b);
            EXPECT_EQ(MinHardwareExact(a, b, false), kIsFirstLeast[i][j] ? a : b);
            EXPECT_EQ(MinHardwareExact(a, b, true), kIsFirstLeast[i][j] || areOrdered ? a : b);
        }
    }
}

TEST(ExactFloat, HalvesAreCutOffAndComeBackUnchanged) {
    const struct {
        float value;
        uint32_t half;
    } kCases[] = {{1, 0x3C00}, {-2, 0xC000}, {65504, 0x7BFF}, {65520, 0x7BFF}, {65536, 0x7BFF},
        {-INFINITY, 0xFC00}, {0x1p-14f, 0x0400}, {0x1.8p-15f, 0x0300}, {0x1.8p-24f, 1},
        {0x1.fp-25f, 0}, {1e-8f, 0}, {-0.0f, 0x8000}};
    for (const auto& test : kCases)
        EXPECT_EQ(FloatToHalf(std::bit_cast<uint32_t>(test.value)), test.half) << test.value;

    EXPECT_EQ(HalfToFloat(1), std::bit_cast<uint32_t>(0x1p-24f));
    // The counter is wider than a half because a 16-bit one could never exceed 0xFFFF and the loop
    // would not end.
    for (uint32_t half = 0; half <= 0xFFFF; ++half)
        ASSERT_EQ(FloatToHalf(HalfToFloat(half)), half);
}

} // namespace
} // namespace Dovr3D
