// What only pixel shaders compute.
#include "dovr3d/compiler/lir/pixel/pixel_alu.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "dovr3d/compiler/lir/channel_serial/message_fixture.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {
namespace {

using enum EPixelOpcode;
using testing::ElementsAreArray;

// Make points flag results here and GetFlag reads them from here, so both must use the same
// number.
constexpr uint32_t kFlag = 1;

class PixelAluTest : public testing::TestWithParam<uint32_t> {
protected:
    const uint32_t generation = GetParam();

    // Registers are numbered right after creation, so that sources and results stand where
    // GetSource and Get look for them: two registers apart, from kFirstSource and kFirstResult on.
    CHolder<CVorn6PSALUInstruction> Make(EPixelOpcode opcode, uint32_t width) {
        CVorn6PSALUInstruction* instruction;
        EXPECT_EQ(CVorn6PSALUInstruction::Create(
                      pool, PlatformOf(generation), opcode, width, instruction),
            kSuccess)
            << GetOpcodeName(opcode);
        NumberRegisters(*instruction);
        // An instruction with a fixed destination answers in a flag instead of a register; it gets
        // the one that GetFlag reads.
        if (instruction->GetFixedDestinationCount())
            instruction->FixedDestinationRegister(0) = kFlag;
        return CHolder<CVorn6PSALUInstruction>(instruction);
    }
    template <class T>
    static std::vector<T> Get(const CEmission& emission, uint32_t result = 0) {
        // Results stand two registers apart at either width. At width 8, result 1 still begins at
        // kFirstResult + 2, and only its first eight elements are read.
        return emission.machine.Get<T>(eu::R(kFirstResult + 2 * result), emission.GetWidth());
    }
    static uint32_t GetFlag(const CEmission& emission) {
        // The flag word has 16 bits, but a thread of 8 pixels answers only for the lower 8; the
        // upper ones are not compared.
        const uint32_t mask = emission.GetWidth() == 8 ? 0xFF : 0xFFFF;
        return emission.machine.GetElement<uint16_t>(eu::kFlag0, kFlag) & mask;
    }
    static constexpr eu::SRegister GetSource(uint32_t source) {
        return eu::R(kFirstSource + 2 * source);
    }

    // As a member, the pool outlives the instructions made from it, whose holders are locals of
    // the test bodies.
    CLIRPool pool;
};

INSTANTIATE_TEST_SUITE_P(Generations, PixelAluTest, kGenerations);

constexpr uint32_t kWidths[] = {8, 16};

TEST_P(PixelAluTest, KnowsWhereAPixelLies) {
    // Each square of four pixels has the place of its upper left one, in words from 4 on.
    const uint16_t kCorners[] = {100, 40, 102, 40, 100, 42, 1920, 1080};
    for (const uint32_t width : kWidths) {
        std::vector<float> x, y;
        // A pixel lies at the corner of its square plus its place within the square. Pixel 7
        // belongs to the second square, at (102, 40), so its x is 102 + 7 % 2 = 103 and its y is
        // 40 + 7 % 4 / 2 = 41.
        for (uint32_t i = 0; i < width; ++i) {
            x.push_back(float(kCorners[i / 4 * 2] + i % 2));
            y.push_back(float(kCorners[i / 4 * 2 + 1] + i % 4 / 2));
        }
        for (const EPixelOpcode opcode : {FX, FY}) {
            CEmission emission(generation, width);
            for (uint32_t i = 0; i < std::size(kCorners); ++i)
                emission.machine.SetElement(GetSource(0), 4 + i, kCorners[i]);
            // Neighbours ask a pixel that does not run for its place, too.
            emission.machine.SetChannels(1);
            const auto instruction = Make(opcode, width);
            ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
            // Results of the whole width are compared although only channel 0 runs, so the
            // instruction has to write regardless of the channel mask.
            EXPECT_EQ(Get<float>(emission), opcode == FX ? x : y);
        }
    }
}

TEST_P(PixelAluTest, ThickensFogWithTheDistance) {
    // End × slope and slope, then the densities.
    constexpr float kEnd = 1.5f, kSlope = 0.125f, kDensity = 0.25f, kSquareDensity = 0.375f;
    for (const uint32_t width : kWidths) {
        for (const EPixelOpcode opcode : {PIXELFOGLINEAR, PIXELFOGEXP, PIXELFOGEXP2}) {
            CEmission emission(generation, width);
            // The parameters stand in elements 4 to 7. The nines before them would spoil the
            // densities if the wrong half were read.
            emission.machine.Set(
                GetSource(1), {9.0f, 9.0f, 9.0f, 9.0f, kEnd, kSlope, kDensity, kSquareDensity});
            std::vector<float> distances, expected;
            for (uint32_t i = 0; i < width; ++i) {
                // Odd pixels get negative distances (0, -1, 2, -3 and so on), so a result is right
                // only if the sign is dropped first.
                const float distance = float(i) * (i % 2 ? -1.0f : 1.0f);
                distances.push_back(distance);
                const float far = std::abs(distance);
                // For linear fog, distance -3 gives 1.5 - 3 * 0.125 = 1.125, which is clamped to
                // 1, and -5 gives 0.875. Only the wide thread gets below zero: -13 gives -0.125,
                // clamped to 0. For the exponential forms, distance 4 gives 2^-1 with the plain
                // density, and distance 8 gives 2^-9 with the squared one.
                expected.push_back(
                    opcode == PIXELFOGLINEAR ? std::clamp(kEnd - far * kSlope, 0.0f, 1.0f)
                    : opcode == PIXELFOGEXP
                        ? std::exp2(-far * kDensity)
                        : std::exp2(-(far * kSquareDensity) * (far * kSquareDensity)));
            }
            emission.machine.Set(GetSource(0), distances);
            const auto instruction = Make(opcode, width);
            ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
            // The densities go through exp2, whose last bits may differ between the machine and
            // the host, so nearly equal floats are accepted.
            EXPECT_THAT(Get<float>(emission), testing::Pointwise(testing::FloatEq(), expected))
                << GetOpcodeName(opcode);
            // Only what is written once can go into another's message.
            EXPECT_EQ(instruction->passState.payloadLength != 0, opcode != PIXELFOGLINEAR);
        }
    }
}

TEST_P(PixelAluTest, BlendsTwoColors) {
    for (const uint32_t width : kWidths) {
        CEmission emission(generation, width);
        std::vector<float> weights, expected;
        for (uint32_t i = 0; i < width; ++i) {
            weights.push_back(float(i) / 16);
            // Source 0 weighs source 1 against source 2. The sum comes to 24 - i, for example 0.25
            // * 8 + 0.75 * 24 = 20 for pixel 4. Sixteenths are exact in binary, so the results can
            // be compared without tolerance.
            expected.push_back(weights[i] * 8 + (1 - weights[i]) * 24);
        }
        emission.machine.Set(GetSource(0), weights);
        emission.machine.Fill(GetSource(1), 8.0f, width);
        emission.machine.Fill(GetSource(2), 24.0f, width);
        const auto instruction = Make(LRP, width);
        ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
        EXPECT_EQ(Get<float>(emission), expected);
    }
}

TEST_P(PixelAluTest, TellsTheFrontFromTheBack) {
    for (const uint32_t width : kWidths) {
        for (const bool isBack : {false, true}) {
            CEmission emission(generation, width);
            // The value for the front has each bit set except bit 15, and the one for the back has
            // bit 15 set. So bit 15 of the low word decides, and the upper word must not count.
            emission.machine.SetElement(GetSource(0), 0, isBack ? 0x1234FFFE : 0xFFFF7FFF);
            const auto instruction = Make(FRONTFACING, width);
            ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
            EXPECT_EQ(GetFlag(emission), isBack ? 0u : (1u << width) - 1);
        }
    }
}

TEST_P(PixelAluTest, MakesZeroOfWhatIsNoNumber) {
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    // Bits 3, 10 and 11 are clear, so a NaN in those channels has to stay. Channel 3 holds one in
    // components 0 and 3, channel 10 in component 1 and channel 11 in component 2.
    constexpr uint32_t kMask = 0xF3F7;
    for (const uint32_t width : kWidths) {
        CEmission emission(generation, width);
        // The first channel decides nothing for the others.
        emission.machine.SetChannels(0xFFFE & ((1u << width) - 1));
        for (uint32_t component = 0; component < 4; ++component) {
            std::vector<float> values(width, float(component) + 1);
            // The NaNs start at another channel for each component, so a result that mixes up
            // components or channels is noticed.
            for (uint32_t i = component; i < width; i += 3)
                values[i] = kNaN;
            emission.machine.Set(GetSource(component), values);
        }
        emission.machine.SetElement(GetSource(4), 5, kMask);
        const auto instruction = Make(SIMD_CLAMP_NAN, width);
        // The mask is one scalar for the whole thread: element 5 of the register that GetSource(4)
        // names, written just above.
        instruction->SetScalarSource(4, kFirstSource + 8, 5);
        ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
        for (uint32_t component = 0; component < 4; ++component) {
            const std::vector<float> results = Get<float>(emission, component);
            // Channel 0 is switched off, so nothing is expected of its result.
            for (uint32_t i = 1; i < width; ++i) {
                // The first comparison guards the unsigned subtraction. For channel 1 of component
                // 2 it would wrap to 0xFFFFFFFF, which 3 divides, and the channel would wrongly
                // count as NaN.
                const bool wasNaN = i >= component && (i - component) % 3 == 0;
                if (wasNaN && !(kMask >> i & 1))
                    EXPECT_TRUE(std::isnan(results[i]));
                else
                    EXPECT_EQ(results[i], wasNaN ? 0.0f : float(component) + 1) << i;
            }
        }
    }
}

TEST_P(PixelAluTest, ReadsMasks) {
    for (const EPixelOpcode opcode : {PIXELMASK, SAMPLEMASK}) {
        // Create refuses this opcode for generation 6, as the test of refusals below shows.
        if (opcode == SAMPLEMASK && generation == kGeneration6)
            continue;
        CEmission emission(generation, 16);
        emission.machine.SetElement(GetSource(0), 7, 0xABCD8421);
        emission.machine.SetElement(GetSource(1), 3, 0xFFFF0101);
        // Only channel 1 runs, yet 16 bits of the flag are expected.
        emission.machine.SetChannels(2);
        const auto instruction = Make(opcode, 16);
        if (opcode == SAMPLEMASK)
            instruction->SetScalarSource(1, kFirstSource + 2, 3);
        ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
        // Only the low words count. SAMPLEMASK joins both sources: 0x8421 | 0x0101 = 0x8521.
        EXPECT_EQ(GetFlag(emission), opcode == PIXELMASK ? 0x8421u : 0x8521u);
    }
}

TEST_P(PixelAluTest, NumbersSamples) {
    // With a sample for each square, threads of 8 pixels draw two of them, those of 16 four.
    for (const uint32_t width : kWidths) {
        for (const EPixelOpcode opcode : {SIMD_VORN6_SAMPLEINDEX, SIMD_VORN7_SAMPLEINDEX}) {
            const bool isVorn7 = opcode == SIMD_VORN7_SAMPLEINDEX;
            if (isVorn7 && generation == kGeneration6)
                continue;
            for (const uint32_t pair : {0, 1, 2, 3}) {
                CEmission emission(generation, width);
                emission.machine.Set<uint8_t>(GetSource(0), {0, 1, 2, 3});
                // The number of the pair stands in bits 6 and 7. The bits around it are set, so
                // that reading too many of them gives a wrong sample.
                emission.machine.SetElement(GetSource(1), 0, 0xFFFFFF3F | pair << 6);
                const auto instruction = Make(opcode, width);
                ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
                // The newer form starts at twice the pair at either width: pair 3 begins at sample
                // 6. The older one knows only four samples, so at width 8 pair 3 counts as pair 1
                // and begins at sample 2, and at width 16 it always begins at 0.
                const uint32_t first = isVorn7 ? 2 * pair : width == 8 ? 2 * (pair & 1) : 0;
                std::vector<uint32_t> expected;
                for (uint32_t i = 0; i < width; ++i)
                    expected.push_back(first + i / 4);
                EXPECT_EQ(Get<uint32_t>(emission), expected) << GetOpcodeName(opcode);
            }
        }
    }
}

TEST_P(PixelAluTest, WritesPlacesIntoAMessage) {
    if (generation != kGeneration6)
        return;
    CEmission emission(generation, 16);
    for (uint32_t i = 0; i < 4; ++i)
        emission.machine.SetElement(GetSource(0), 4 + 2 * i, uint16_t(10 * i));
    const auto instruction = Make(FX, 16);
    // The two halves of the result go to message registers that are not neighbours, so each half
    // needs its own register from the list.
    instruction->passState.writesPayload = 2;
    instruction->passState.payloadRegisters[0] = 5;
    instruction->passState.payloadRegisters[1] = 9;
    ASSERT_TRUE(emission.Run(CMessageInstructions{instruction.get()}));
    // Element 5 of the first half is pixel 5, in the square at 10, so its x is 11. Element 7 of
    // the second half is pixel 15, in the square at 30, so its x is 31.
    EXPECT_EQ(emission.machine.GetElement<float>(eu::M(5), 5), 11.0f);
    EXPECT_EQ(emission.machine.GetElement<float>(eu::M(9), 7), 31.0f);
}

// Two instructions may share a value number only if opcode, width, source registers and immediates
// agree. Each check below changes one of these and leaves the rest alone.
TEST_P(PixelAluTest, IsNumberedByAllThatItReads) {
    using Key = SVorn4PSALUValueNumberingHashKey;
    const auto first = Make(PIXELFOGLINEAR, 16);
    EXPECT_TRUE(first->IsValueNumberingCandidate());
    EXPECT_TRUE(HaveEqualKeys<Key>(*first, *Make(PIXELFOGLINEAR, 16)));
    EXPECT_FALSE(HaveEqualKeys<Key>(*first, *Make(PIXELFOGEXP, 16)));
    EXPECT_FALSE(HaveEqualKeys<Key>(*first, *Make(PIXELFOGLINEAR, 8)));
    const auto other = Make(PIXELFOGLINEAR, 16);
    other->SourceRegisters(1)[0] = 100;
    EXPECT_FALSE(HaveEqualKeys<Key>(*first, *other));
    const auto immediates = {Make(PIXELFOGLINEAR, 16), Make(PIXELFOGLINEAR, 16)};
    // Both have an immediate in the same source, with values 0 and 1, so the key must hold the
    // value and not merely the fact that there is one.
    for (uint32_t i = 0; i < 2; ++i)
        immediates.begin()[i]->SetSourceImmediate(0, i);
    EXPECT_FALSE(HaveEqualKeys<Key>(*immediates.begin()[0], *immediates.begin()[1]));
}

TEST(PixelAluCreation, RefusesWhatDoesNotExist) {
    CLIRPool pool;
    const struct {
        uint32_t generation;
        EPixelOpcode opcode;
        uint32_t width;
        uint32_t result;
    } kCases[] = {
        {kGeneration6 - 1, FX, 8, kOutOfMemory},
        {kGeneration6, SAMPLEMASK, 8, kInvalidRequest},
        {kGeneration6, SIMD_VORN7_SAMPLEINDEX, 8, kInvalidRequest},
        {kGeneration7, WRITERT_SIMD16, 16, kInvalidRequest},
        {kGeneration7, SIMD_VORN8_SAMPLEINDEX, 16, kInvalidRequest},
        {kGeneration7, FX, 32, kInvalidRequest},
    };
    for (const auto& test : kCases) {
        // Left without a value on purpose of the last check: Create itself has to store null when
        // it refuses.
        CVorn6PSALUInstruction* instruction;
        EXPECT_EQ(CVorn6PSALUInstruction::Create(
                      pool, PlatformOf(test.generation), test.opcode, test.width, instruction),
            test.result);
        EXPECT_EQ(instruction, nullptr);
    }
}

} // namespace
} // namespace Dovr3D
