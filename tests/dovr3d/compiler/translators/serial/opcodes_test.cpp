// The table of what opcodes mean, on the pixel side: text in, through translator, passes and
// machine, values out. Then the values that the table does not try.
#include <cmath>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/translators/serial/pixel_run.h"
#include "services/adapter_flag.h"
#include "support/il_meaning/trials.h"
#include "support/seeds.h"

namespace Dovr3D {
namespace {

using namespace il_meaning;
using namespace shader_run;
using enum EShaderOpcode;

// Runs the opcodes on the pixel side against a table of their meanings, then tries by hand what
// depends on neighbouring pixels or on rounding. Try makes trials from a meaning, fills the
// registers for each pixel and lets the trial judge r4 and r5. NeedsGeneration7 tells Try which
// opcodes generation 6 must refuse; as it goes by ranges, it depends on the order of
// EShaderOpcode, and an opcode added within a range is taken in with it. The later tests build
// their own runs with chosen inputs.
bool NeedsGeneration7(EShaderOpcode op) {
    return IsBetween(op, DoubleMove, ConditionalSwap) || IsBetween(op, DoubleAdd, DoubleMaximum) ||
           IsBetween(op, AddCarry, FirstBitSignedHigh) ||
           IsBetween(op, SignedShiftLeft, BitFieldInsert) ||
           IsBetween(op, DoubleToFloat, SignedToDouble) || op == SetDoubleCompare ||
           op == MaskedDifferenceSum;
}

class PixelOpcodes : public EachGeneration {
protected:
    void Try(const SMeaning& meaning, const SSetup& setup, uint32_t seed) {
        for (const STrial& trial : MakeTrials(meaning, kMostPixels, seed)) {
            CPixelRun run(trial.text, setup);
            if (IsGeneration6() && NeedsGeneration7(meaning.opcode)) {
                EXPECT_EQ(run.GetResult(), kInvalidRequest) << trial.text;
                // One refusal is enough, as it hangs on the opcode and not on the trial's values.
                return;
            }
            for (uint32_t reg = 0; reg < kRegisterCount; ++reg)
                run.Fill(reg, [&](uint32_t i) { return SVector{trial.items[i].registers[reg]}; });
            // An opcode with one destination leaves nothing to judge in r5, so the wanted second
            // result is handed back as if computed and cannot count as a fault.
            const bool hasSecond = GetOpcodeInfo(meaning.opcode).destinationCount > 1;
            try {
                run.Check([&](uint32_t i, SVector r4, SVector r5) {
                    const CVector second = hasSecond ? r5.bits : trial.items[i].results[1];
                    EXPECT_EQ(trial.FindFault(i, r4.bits, second), "") << "seed " << seed;
                });
            } catch (const std::runtime_error& error) {
                // An exception is turned into a failure that shows the text, and the remaining
                // trials still run.
                ADD_FAILURE() << trial.text << error.what();
            }
        }
    }
};
INSTANTIATE_TEST_SUITE_P(Generations, PixelOpcodes, testing::ValuesIn(kGenerations));

TEST_P(PixelOpcodes, ComputeWhatTheyMean) {
    for (const uint32_t seed : GetSeeds(1)) {
        // Adding the generation gives each one different trials from the same seed.
        for (const SMeaning& meaning : GetMeanings())
            Try(meaning, GetSetup(), 3 * seed + GetParam());
    }
}

TEST_P(PixelOpcodes, ComputeTheSameWhereAnAdapterNeedsADetour) {
    using enum EAdapterFlag;
    // These flags send the four opcodes below through other instructions, and the results have to
    // meet the same table.
    const SSetup setup = GetSetup({ExpandPower, ExactCosineOfSmallAngles, AbsoluteFraction,
        ClampFraction, ExpandSignedBitFieldExtract});
    for (const SMeaning& meaning : GetMeanings()) {
        for (const EShaderOpcode opcode : {Power, SineCosine, Fraction, SignedBitFieldExtract}) {
            if (meaning.opcode == opcode)
                Try(meaning, setup, GetParam());
        }
    }
}

// A width that silently dropped out would not make other tests fail, so the widths themselves are
// checked here on a kernel short enough to have them all.
TEST_P(PixelOpcodes, AreTriedAtEveryWidth) {
    const std::vector<uint32_t> widths = CPixelRun("mad r4, r0, r1, r2", GetSetup()).GetWidths();
    EXPECT_EQ(widths, IsGeneration6() ? std::vector({8u, 16u, 32u}) : std::vector({8u, 16u}));
}

TEST_P(PixelOpcodes, DerivativesAreDifferencesWithinASquareOfFour) {
    struct SCase {
        const char* opcode;
        // The two pixels of the square, for each of its own.
        std::array<uint32_t, 4> to, from;
    };
    // Squares grow unevenly, so the rows and columns of a square have different slopes and coarse
    // can be told from fine. Pixels 4 to 7 hold 16, 25, 36 and 49: dsx gives 9 to all four,
    // dsx_fine gives 9 to the upper two and 13 to the lower two.
    const auto value = [](uint32_t pixel) { return float(pixel * pixel); };
    for (const SCase& c : {SCase{"dsx", {1, 1, 1, 1}, {}}, {"dsy", {2, 2, 2, 2}, {}},
             {"dsx_coarse", {1, 1, 1, 1}, {}}, {"dsy_coarse", {2, 2, 2, 2}, {}},
             {"dsx_fine", {1, 1, 3, 3}, {0, 0, 2, 2}}, {"dsy_fine", {2, 3, 2, 3}, {0, 1, 0, 1}}}) {
        CPixelRun run(std::string(c.opcode) + " r4, -r0.y", GetSetup());
        if (IsGeneration6() && std::string_view(c.opcode).ends_with("fine")) {
            EXPECT_EQ(run.GetResult(), kInvalidRequest);
            continue;
        }
        // The input is negated here and again in the text, so the operand's sign has to be applied
        // before the difference is taken.
        run.Fill(0, [&](uint32_t i) { return Floats(0, -value(i), 0, 0); });
        run.Expect([&](uint32_t i) {
            return Floats(value(i / 4 * 4 + c.to[i % 4]) - value(i / 4 * 4 + c.from[i % 4]));
        });
    }
}

// ---- Half floats

float FromHalf(uint32_t half) {
    // A normal half has an implied leading bit, and 25 is the bias of 15 plus the ten bits of
    // mantissa: 0x3C01 is 1025 / 1024. With exponent 0 there is no such bit, and the mantissa
    // counts steps of 2 to the power -24.
    const int exponent = half >> 10 & 31, mantissa = half & 1023;
    const float magnitude = exponent == 31 ? (mantissa ? NAN : INFINITY)
                            : exponent     ? std::ldexp(float(1024 + mantissa), exponent - 25)
                                           : std::ldexp(float(mantissa), -24);
    return half & 0x8000 ? -magnitude : magnitude;
}

// Zero, denormals, the first and last of some exponents, and the largest.
constexpr uint32_t kHalves[] = {0, 1, 2, 3, 0x200, 0x3FE, 0x3FF, 0x400, 0x401, 0x7FF, 0x3C00,
    0x3C01, 0x3FFF, 0x7800, 0x7BFE, 0x7BFF};

TEST_P(PixelOpcodes, HalvesWidenExactly) {
    CPixelRun run("htof r4, r0", GetSetup());
    run.Fill(0, [](uint32_t i) {
        // Two pixels share each entry, one for each sign. The channels try the half alone, with
        // rubbish in the upper bits that must be ignored, as an infinity or NaN, and as a denormal
        // with a single bit set.
        const uint32_t half = kHalves[i / 2] | i % 2 << 15;
        return Ints(half, half | 0xABCD0000, half | 0x7C00, (1 << i % 10) | i % 2 << 15);
    });
    run.Check([&](uint32_t i, SVector r4, SVector) {
        for (uint32_t c = 0; c < 4; ++c) {
            const float wanted = FromHalf(run.At(i, 0).bits[c]);
            // Bits are compared so that -0 differs from 0 and no denormal is lost; for a NaN any
            // NaN will do.
            EXPECT_TRUE(std::isnan(wanted) ? std::isnan(r4[c])
                                           : std::bit_cast<uint32_t>(wanted) == r4.bits[c])
                << r4;
        }
    });
}

TEST_P(PixelOpcodes, FloatsBetweenTwoHalvesRoundAsTheOpcodeSays) {
    // How many halves away from zero: for a quarter, a half and three quarters of the way.
    struct SCase {
        const char* opcode;
        // Adding 1 to a half's bits moves it away from zero under either sign. For ftoh_ne the sum
        // exceeds 2 at three quarters, and at the middle only if the half is odd: 0x3C01 goes to
        // 0x3C02 there, while 0x3C00 stays.
        std::function<uint32_t(uint32_t half, uint32_t quarters)> getStep;
    };
    for (const SCase& c :
        {SCase{"ftoh_z", [](uint32_t, uint32_t) { return 0u; }},
            {"ftoh_pi", [](uint32_t half, uint32_t quarters) { return quarters && half < 0x8000; }},
            {"ftoh_ni",
                [](uint32_t half, uint32_t quarters) { return quarters && half >= 0x8000; }},
            {"ftoh_ne",
                [](uint32_t half, uint32_t quarters) { return quarters + half % 2 > 2; }}}) {
        CPixelRun run(std::string(c.opcode) + " r4, r0\nand r4, r4, 0xFFFF", GetSetup());
        const auto getHalf = [](uint32_t i) { return kHalves[i / 2] | i % 2 << 15; };
        run.Fill(0, [&](uint32_t i) {
            const uint32_t half = getHalf(i);
            const float low = FromHalf(half);
            // The two halves differ in the last bit only, so the gap is that of the half's own
            // exponent even for the last one, such as 0x7FF. It is negative for negative halves
            // and so leads away from zero too.
            const float quarter = (FromHalf(half | 1) - FromHalf(half & ~1)) / 4;
            return Floats(low, low + quarter, low + 2 * quarter, low + 3 * quarter);
        });
        run.Expect([&](uint32_t i) {
            const auto get = [&](uint32_t quarters) {
                return getHalf(i) + c.getStep(getHalf(i), quarters);
            };
            return Ints(get(0), get(1), get(2), get(3));
        });
    }
}

TEST_P(PixelOpcodes, FloatsBeyondTheHalvesBecomeTheirEnds) {
    // Rounding towards a side gives infinity on that side and the largest finite half on the
    // other. The tiny 1e-20 becomes the smallest denormal, 1, only when rounding up, and a true
    // infinity stays one in each mode.
    for (const auto& [opcode, wanted] : {std::pair("ftoh_z", Ints(0x7BFF, 0xFBFF, 0, 0xFC00)),
             {"ftoh_ne", Ints(0x7C00, 0xFC00, 0, 0xFC00)},
             {"ftoh_pi", Ints(0x7C00, 0xFBFF, 1, 0xFC00)},
             {"ftoh_ni", Ints(0x7BFF, 0xFC00, 0, 0xFC00)}}) {
        CPixelRun run(opcode + std::string(" r4, r0\nand r4, r4, 0xFFFF"), GetSetup());
        run.Fill(0, [](uint32_t) { return Floats(1e9f, -1e9f, 1e-20f, -INFINITY); });
        run.Expect([&](uint32_t) { return wanted; });
    }
}

TEST_P(PixelOpcodes, RoundingsOfOneValueStayApart) {
    CPixelRun run(R"(
        ftoh_z r4.x, r0.x
        ftoh_pi r4.y, r0.x
        and r4.xy, r4, 0xFFFF
        utof_pi r4.z, r0.y
        utof r4.w, r0.y)",
        GetSetup());
    // The first value lies just below 0x3C01, the second is 2 to the power 24 plus 1, halfway
    // between two floats. Each pair of conversions differs only in its rounding, so a pass that
    // took them for the same would give equal results.
    run.Fill(0, [](uint32_t) { return Ints(0x3F801FFF, 0x1000001, 0, 0); });
    run.Expect([](uint32_t) { return Ints(0x3C00, 0x3C01, 0x4B800001, 0x4B800000); });
}

} // namespace
} // namespace Dovr3D
