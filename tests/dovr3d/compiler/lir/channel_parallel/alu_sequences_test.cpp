// Arithmetic on vectors that the table of meanings does not cover.
#include <gmock/gmock.h>

#include <bit>
#include <cmath>

#include "dovr3d/compiler/lir/channel_parallel/alu.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_fixture.h"
#include "dovr3d/compiler/lir/vector_float.h"
#include "simulator/eu/real.h"

namespace Dovr3D {
namespace {

using enum EParallelOpcode;
using testing::ElementsAre;
using CInstructions = std::vector<CVorn4LIRInstruction*>;

// Runs single vector instructions on the simulated machine and compares the registers with values
// computed here. Each test builds an instruction with Make, sets the source registers channel by
// channel, runs it and reads the result back. Four channels are the components of one vertex, so a
// width of 8 holds two vertices. At width 4 the compiler counts halves of registers, which the
// tests must allow for when they look at the machine directly.
constexpr uint32_t kSource = 20; // and the next ones
constexpr uint32_t kResult = 40;
constexpr uint32_t kTemporary = 50;

class VectorSequenceTest : public VectorTest {
protected:
    // Sources count up from 20, the first destination starts at 40 and each further one at 50, so
    // a third destination would share its registers with the second.
    CHolder<CVorn4CPALUInstruction> Make(
        EParallelOpcode opcode, uint32_t simdWidth, uint32_t registerCount = 1) {
        CVorn4CPALUInstruction* instruction;
        EXPECT_EQ(CVorn4CPALUInstruction::Create(pool, PlatformOf(generation), opcode, simdWidth,
                      registerCount, false, instruction),
            kSuccess);
        for (uint32_t i = 0; i < instruction->GetSourceCount(); ++i)
            instruction->SourceRegisters(i)[0] = kSource + i;
        for (uint32_t i = 0; i < instruction->GetDestinationCount(); ++i) {
            for (uint32_t part = 0; part < instruction->Destination(i).count; ++part)
                instruction->DestinationRegisters(i)[part] = (i ? kTemporary : kResult) + part;
        }
        return CHolder<CVorn4CPALUInstruction>(instruction);
    }
    CHolder<CVorn4CPALUInstruction> Make(EParallelOpcode opcode) { return Make(opcode, width); }

    std::vector<float> GetResult(const CVectorEmission& emission, uint32_t reg = kResult) const {
        std::vector<float> result;
        for (uint32_t channel = 0; channel < width; ++channel)
            result.push_back(emission.Get<float>(reg, channel));
        return result;
    }
};

INSTANTIATE_TEST_SUITE_P(Platforms, VectorSequenceTest,
    testing::Combine(testing::Values(kGeneration6, kGeneration7, kGeneration7_5), kWidths));

TEST_P(VectorSequenceTest, AddsTheProductsOfComponents) {
    for (const EParallelOpcode opcode : {FDP2, FDP3, FDP4}) {
        CVectorEmission emission(generation, width);
        const auto instruction = Make(opcode);
        instruction->Source(0).swizzle = 0x1B; // wzyx
        instruction->SetSourceNegate(1, true);
        std::vector<float> expected;
        for (uint32_t channel = 0; channel < width; ++channel) {
            const float vertex = float(channel / kComponents);
            emission.Set(kSource, channel, float(channel % kComponents) + vertex);
            emission.Set(kSource + 1, channel, float(1 << channel % kComponents));
            float sum = 0;
            // The swizzle makes x read w, so component i of the first source is 3 - i + vertex,
            // and that of the second is 2 to the power of i, negated. FDP2 gives -(3 * 1 + 2 * 2)
            // = -7 for the first vertex, in all four channels. The count of components follows
            // from the opcodes being consecutive.
            for (uint32_t i = 0; i < 2 + uint32_t(opcode) - uint32_t(FDP2); ++i)
                sum -= (3 - float(i) + vertex) * float(1 << i);
            expected.push_back(sum);
        }
        ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
        EXPECT_EQ(GetResult(emission), expected) << GetOpcodeName(opcode);
    }
}

TEST_P(VectorSequenceTest, MovesImmediates) {
    CVectorEmission emission(generation, width);
    const auto pattern = Make(MOV_I);
    pattern->SetImmediate(0, 0x12345678);
    // Writes x and z. The channel width - 2 looked at below is the z of the last vertex.
    pattern->Destination(0).writeMask = 0x5;
    ASSERT_TRUE(emission.Run(CInstructions{pattern.get()}));
    EXPECT_EQ(emission.Get(kResult, 0), 0x12345678u);
    EXPECT_NE(emission.Get(kResult, 1), 0x12345678u);
    EXPECT_EQ(emission.Get(kResult, width - 2), 0x12345678u);

    const auto saturated = Make(MOV_I);
    saturated->SetImmediate(0, std::bit_cast<uint32_t>(2.5f));
    saturated->SetDestinationSaturate(0, true);
    ASSERT_TRUE(emission.Run(CInstructions{saturated.get()}));
    EXPECT_THAT(GetResult(emission), testing::Each(1.0f));

    const auto packed = Make(VFMOV_I);
    const std::array<uint32_t, 4> values = {std::bit_cast<uint32_t>(1.0f),
        std::bit_cast<uint32_t>(-2.5f), 0, std::bit_cast<uint32_t>(15.5f)};
    packed->SetImmediate(0, PackVectorFloatImmediate(values).value());
    ASSERT_TRUE(emission.Run(CInstructions{packed.get()}));
    for (uint32_t channel = 0; channel < width; ++channel)
        EXPECT_EQ(emission.Get(kResult, channel), values[channel % kComponents]);

    const auto nowhere = Make(MOV_I);
    // Nothing reads the result, so the emission succeeds without producing an instruction.
    nowhere->Destination(0).liveMask = 0;
    std::vector<SEUInstruction> code;
    EXPECT_EQ(emission.Emit(CInstructions{nowhere.get()}, code), kSuccess);
    EXPECT_TRUE(code.empty());
}

TEST_P(VectorSequenceTest, MultipliesNumbersOf16Bits) {
    CVectorEmission emission(generation, width);
    const auto instruction = Make(IMUL_I_16BITRESULT);
    instruction->SetImmediate(0, 12);
    // 0x55 reads y everywhere. Only the y of each vertex is set, channel 1 and, at width 8,
    // channel 5, so reading another component would not give 12 * 1000.
    instruction->Source(0).swizzle = 0x55;
    emission.Set(kSource, 1, 1000u);
    emission.Set(kSource, width - 3, 1000u);
    ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
    for (uint32_t channel = 0; channel < width; ++channel)
        EXPECT_EQ(emission.Get(kResult, channel), 12000u);
}

// Generation 6 builds messages in registers of their own. The result then has no other place.
TEST_P(VectorSequenceTest, WritesIntoMessages) {
    if (generation != kGeneration6)
        return;
    CVectorEmission emission(generation, width);
    const auto instruction = Make(IADD_I);
    instruction->SetImmediate(0, 5);
    instruction->passState.writesPayload = 1;
    instruction->passState.payloadRegisters[0] = 7;
    instruction->RemoveWrittenRegister(0);
    for (uint32_t channel = 0; channel < width; ++channel)
        emission.Set(kSource, channel, channel);
    ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
    // With four channels the compiler counts halves of registers.
    const auto result = emission.machine.Get<uint32_t>(eu::M(width == 4 ? 3 : 7));
    // Payload register 7 counted in halves is the second half of register 3, so at width 4 the
    // result starts at element 4. At width 8 it is register 7 itself.
    for (uint32_t channel = 0; channel < width; ++channel)
        EXPECT_EQ(result[width == 4 ? channel + 4 : channel], channel + 5);
}

// The cosine has the second half of the registers.
TEST_P(VectorSequenceTest, ComputesSineAndCosineAtOnce) {
    // The sine starts at 40 and the cosine at 40 + group / 2: 42 at width 4, where a register
    // number is half a register, and 41 at width 8.
    const uint32_t group = width == 4 ? 4 : 2;
    for (const uint32_t mask : {0xFu, 0x6u}) {
        CVectorEmission emission(generation, width);
        const auto instruction = Make(FSINCOS, width, group);
        instruction->Destination(0).writeMask = uint8_t(mask);
        for (uint32_t channel = 0; channel < width; ++channel) {
            emission.Set(kSource, channel, 0.5f * float(channel));
            // Different markers for sine and cosine show that the mask 0x6 keeps x and w of both
            // halves as they were.
            emission.Set(kResult, channel, 7.0f);
            emission.Set(kResult + group / 2, channel, 9.0f);
        }
        ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
        for (uint32_t channel = 0; channel < width; ++channel) {
            const bool isWritten = mask >> channel % kComponents & 1;
            const float angle = 0.5f * float(channel);
            EXPECT_EQ(emission.Get<float>(kResult, channel), isWritten ? std::sin(angle) : 7.0f);
            EXPECT_EQ(emission.Get<float>(kResult + group / 2, channel),
                isWritten ? std::cos(angle) : 9.0f);
        }
    }
}

TEST_P(VectorSequenceTest, ReadsOneByte) {
    CVectorEmission emission(generation, width);
    const auto instruction = Make(READSUBREGISTER, 1);
    // Byte 6 lies in element 1, which holds bytes 4 to 7 with the lowest first: DD, CC, BB, AA.
    instruction->Source(0).subRegister = 6;
    emission.Set(kSource, 1, 0xAABBCCDD);
    ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
    EXPECT_EQ(emission.Get(kResult, 0), 0xBBu);
    CVorn4CPALUInstruction* wide;
    EXPECT_EQ(CVorn4CPALUInstruction::Create(
                  pool, PlatformOf(generation), READSUBREGISTER, width, 1, false, wide),
        kInvalidRequest);
}

// ---- Arc cosine and arc tangent

class InverseTrigonometryTest : public VectorSequenceTest {
protected:
    // Fills or cuts the values to the width, with 0.25 for channels that are not given. Each call
    // has an emission of its own, so runs do not see each other's registers.
    std::vector<float> Compute(CVorn4CPALUInstruction& instruction, std::vector<float> values) {
        CVectorEmission emission(generation, width);
        values.resize(width, 0.25f);
        for (uint32_t channel = 0; channel < width; ++channel)
            emission.Set(kSource, channel, values[channel]);
        // Make numbers only the ordinary destinations; the fixed register that these functions
        // also write gets its number here.
        instruction.FixedDestinationRegister(0) = 1;
        EXPECT_TRUE(emission.Run(CInstructions{&instruction}));
        return GetResult(emission);
    }
};

// GoogleTest instantiates by fixture, so the derived class needs its own set of platforms or its
// tests would not run.
INSTANTIATE_TEST_SUITE_P(Platforms, InverseTrigonometryTest,
    testing::Combine(testing::Values(kGeneration6, kGeneration7, kGeneration7_5), kWidths));

TEST_P(InverseTrigonometryTest, ComesCloseToTheFunctions) {
    for (int i = -200; i <= 200; ++i) {
        // Dividing by 201 keeps the ratio between -1 and 1, at most 200 / 201; the ends have
        // values of their own and are tested below.
        const float ratio = float(i) / 201;
        const float tangent = float(i) / 16;
        const std::vector<float> cosines = {ratio, -ratio, ratio / 2, ratio / 3};
        const std::vector<float> tangents = {tangent, -tangent, tangent / 8, tangent * 1000};
        const auto angles = Compute(*Make(FACOS), cosines);
        const auto slopes = Compute(*Make(FATAN), tangents);
        for (uint32_t component = 0; component < kComponents; ++component) {
            ASSERT_NEAR(angles[component], std::acos(cosines[component]), 1e-4);
            ASSERT_NEAR(slopes[component], std::atan(tangents[component]), 2e-6);
        }
    }
}

TEST_P(InverseTrigonometryTest, HasItsOwnValuesAtTheEnds) {
    const auto angles = Compute(*Make(FACOS), {1.0f, 0.999999f, -1.0f, 0.5f});
    EXPECT_EQ(angles[0], 0);
    // The true arc cosine of 0.999999 is about 0.0014, but so close to 1 the sequence gives
    // exactly 0. Likewise -1 gives a number slightly below pi, and the arc tangent of 0 is
    // slightly below 0.
    EXPECT_EQ(angles[1], 0);
    EXPECT_EQ(angles[2], 3.1415925f);
    EXPECT_NEAR(angles[3], 1.0472, 5e-5);
    const auto slopes = Compute(*Make(FATAN), {0.0f, 2.0f, -3.0f, 0.5f});
    EXPECT_EQ(slopes[0], -1e-14f);
    EXPECT_NEAR(slopes[1], 1.1071, 5e-5);
    EXPECT_NEAR(slopes[2], -1.2490, 5e-5);
    EXPECT_NEAR(slopes[3], 0.46365, 5e-6);
}

TEST_P(InverseTrigonometryTest, AppliesModifiersAndMask) {
    const auto instruction = Make(FATAN);
    instruction->SetSourceNegate(0, true);
    instruction->Source(0).swizzle = 0x1B; // wzyx
    instruction->SetDestinationSaturate(0, true);
    instruction->Destination(0).writeMask = 0x7;
    const auto slopes = Compute(*instruction, {5.0f, 0.5f, -0.5f, -2.0f});
    // The swizzle and the negation turn the input into 2, 0.5, -0.5 and -5. The arc tangent of 2
    // is 1.107 and saturates to 1, that of -0.5 is negative and saturates to 0.
    EXPECT_EQ(slopes[0], 1);
    EXPECT_NEAR(slopes[1], 0.46365, 5e-6);
    EXPECT_EQ(slopes[2], 0);
    // The mask leaves out w, which keeps what the machine started with. At width 4 register 40 is
    // the first half of register 20.
    EXPECT_EQ(std::bit_cast<uint32_t>(slopes[3]),
        width == 4 ? CEmission::GetInitial(kResult / 2, 3) : CEmission::GetInitial(kResult, 3));
}

} // namespace
} // namespace Dovr3D
