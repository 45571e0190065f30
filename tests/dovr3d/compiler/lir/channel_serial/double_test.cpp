// Doubles of pixel and compute shaders, on the machine.
#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <functional>

#include "dovr3d/compiler/lir/channel_serial/alu_fixture.h"
#include "dovr3d/compiler/lir/channel_serial/double_alu.h"
#include "dovr3d/compiler/lir/channel_serial/double_comparison.h"
#include "dovr3d/compiler/lir/channel_serial/double_join_split.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {
namespace {

using enum EAluOpcode;
using CInstructions = std::vector<CVorn4LIRInstruction*>;

// The tests build instructions of this width in a thread of 16 channels, so one instruction covers
// half of the thread.
constexpr uint32_t kChannels = 8;
// 2^-1040 lies below the smallest normal double, 2^-1022, so a step that flushes denormals would
// leave 0 in its place. Channel 3 carries it through the select and through the split and join.
constexpr double kSmall = 0x1p-1040; // a denormal
// A row is one source and a column is one channel. Column 1 holds -2.5 in the first two rows, so
// Less meets two equal values there and has to answer false.
constexpr double kValues[][kChannels] = {
    {1, -2.5, 1e100, kSmall, 3, 0, -7.75, 4000000000},
    {0.25, -2.5, -1e90, 0x1p-60, 0, 5, 1e10, 3},
    {7, 0, 1, kSmall, -1, 2, 0.5, -4},
};

// The halves of eight channels; the second eight of a dispatch have theirs as well.
class DoubleTest : public testing::TestWithParam<uint32_t> {
protected:
    // Quarter 1 moves the instruction to channels 8 to 15 of the thread. Channel i of a test is
    // therefore bit 8 + i of the machine's mask, which is why the tests shift their masks by 8.
    template <class Instruction>
    CHolder<Instruction> Own(uint32_t result, Instruction* instruction) {
        EXPECT_EQ(result, kSuccess);
        NumberRegisters(*instruction);
        instruction->SetQuarter(1);
        return CHolder<Instruction>(instruction);
    }
    CHolder<CVorn7CSALUDPInstruction> Make(EAluOpcode opcode) {
        CVorn7CSALUDPInstruction* instruction;
        const uint32_t result = CVorn7CSALUDPInstruction::Create(
            pool, PlatformOf(GetParam()), opcode, 8, 2, instruction);
        return Own(result, instruction);
    }
    testing::AssertionResult Run(CVorn4LIRInstruction& instruction) {
        return emission.Run(CInstructions{&instruction});
    }
    // Destinations stand two registers apart because eight doubles fill two registers of eight
    // doublewords. The channel counts in elements of T, so double 5 is read from the second
    // register while doubleword 5 is still in the first.
    template <class T>
    T Get(uint32_t channel, uint32_t destination = 0) const {
        return emission.machine.GetElement<T>(eu::R(kFirstResult + 2 * destination), channel);
    }
    void SetSources() {
        for (uint32_t i = 0; i < std::size(kValues); ++i)
            emission.machine.Set(eu::R(kFirstSource + 2 * i), std::span<const double>(kValues[i]));
    }

    CLIRPool pool;
    CEmission emission{GetParam(), 16};
};

INSTANTIATE_TEST_SUITE_P(Generations, DoubleTest, testing::Values(kGeneration7, kGeneration7_5));

TEST_P(DoubleTest, ComputesAndKeepsDenormals) {
    const struct {
        EAluOpcode opcode;
        std::function<double(double, double, double)> compute;
    } kCases[] = {
        {DMOV, [](double a, double, double) { return a; }},
        {DADD, [](double a, double b, double) { return a + b; }},
        {DMUL, [](double a, double b, double) { return a * b; }},
        {DMAD, [](double a, double b, double c) { return std::fma(a, b, c); }},
        {DMIN, [](double a, double b, double) { return std::min(a, b); }},
        {DMAX, [](double a, double b, double) { return std::max(a, b); }},
    };
    constexpr double kUnwritten = 99;
    // 0xB6 is 10110110 in binary: channels 1, 2, 4, 5 and 7 run, and channels 0, 3 and 6 must keep
    // kUnwritten.
    constexpr uint32_t kActive = 0xB6;
    emission.machine.SetChannels(kActive << 8);
    for (const auto& test : kCases) {
        for (const bool isScalar : {false, true}) {
            SCOPED_TRACE(GetOpcodeName(test.opcode));
            SetSources();
            // The results of the round before are still in these registers, so they are filled
            // again; otherwise a channel that is off would show an old result instead of
            // kUnwritten.
            emission.machine.Fill(eu::R(kFirstResult), kUnwritten, kChannels);
            const auto instruction = Make(test.opcode);
            instruction->SetSourceNegate(0, true);
            // The last source differs by opcode: 0 for DMOV, where the scalar is also the negated
            // source, 1 for DADD and 2 for DMAD.
            const uint32_t last = instruction->GetSourceCount() - 1;
            // The second double of a register is its third doubleword.
            if (isScalar)
                instruction->SetScalarSource(last, kFirstSource + 2 * last, 2);
            ASSERT_TRUE(Run(*instruction));
            for (uint32_t i = 0; i < kChannels; ++i) {
                double values[3];
                for (uint32_t source = 0; source < 3; ++source)
                    values[source] = kValues[source][isScalar && source == last ? 1 : i];
                // For DADD with a source per channel, channel 1 expects -(-2.5) + -2.5 = 0. With a
                // scalar last source, channel 2 expects -1e100 + -2.5, since all channels then
                // take column 1 of that row.
                EXPECT_EQ(Get<double>(i),
                    kActive >> i & 1 ? test.compute(-values[0], values[1], values[2]) : kUnwritten)
                    << i;
            }
        }
    }
    std::vector<SEUInstruction> code;
    const auto sum = Make(DADD);
    // An addition for eight channels becomes two machine instructions, so two of them give four,
    // plus one for the control register. Setting that register again for the second addition would
    // make six.
    ASSERT_EQ(emission.Emit(CInstructions{sum.get(), sum.get()}, code), kSuccess);
    EXPECT_EQ(code.size(), 1u + 2 + 2) << "the control register is set once";
}

TEST_P(DoubleTest, ComparesAndSelects) {
    SetSources();
    CVorn7CSComparisonDPInstruction* created;
    const uint32_t result =
        CVorn7CSComparisonDPInstruction::Create(pool, PlatformOf(GetParam()), DCMP, 8, 2, created);
    const auto comparison = Own(result, created);
    comparison->FixedDestinationRegister(0) = 1;
    comparison->SetConditionalModifier(EComparison::Less);
    ASSERT_TRUE(Run(*comparison));
    // The answer is a doubleword of all ones or zero for a channel, not a double. Channel 0 gives
    // 0 because 1 is not below 0.25, and channel 3 gives all ones because 2^-1040 is below 2^-60.
    for (uint32_t i = 0; i < kChannels; ++i)
        EXPECT_EQ(Get<uint32_t>(i), kValues[0][i] < kValues[1][i] ? ~0u : 0) << i;

    const auto select = Make(DMOVC);
    select->FixedDestinationRegister(0) = 1;
    // The condition is a doubleword for each channel and overwrites the start of the first row;
    // the other two rows stay as the values to choose from. Both 1 and 2 count as true, so channel
    // 2 takes -1e90 from the second row and channel 3 takes kSmall from the third.
    for (uint32_t i = 0; i < kChannels; ++i)
        emission.machine.SetElement(eu::R(kFirstSource), i, i % 3);
    ASSERT_TRUE(Run(*select));
    for (uint32_t i = 0; i < kChannels; ++i)
        EXPECT_EQ(Get<double>(i), kValues[i % 3 ? 1 : 2][i]) << i;

    // A comparison that still has the deferred modifier cannot be encoded. The emission must
    // refuse it and add no instruction to the code.
    comparison->SetConditionalModifier(kDeferredComparison);
    std::vector<SEUInstruction> code;
    EXPECT_EQ(emission.Emit(CInstructions{comparison.get()}, code), kInvalidRequest);
    EXPECT_TRUE(code.empty());
}

TEST_P(DoubleTest, ConvertsFromAndToSingleValues) {
    for (const bool isScalar : {false, true}) {
        for (const EAluOpcode opcode : {FTOD, UTOD, ITOD}) {
            SCOPED_TRACE(GetOpcodeName(opcode));
            const auto instruction = Make(opcode);
            const bool isUnsigned = opcode == UTOD;
            instruction->SetSourceNegate(0, !isUnsigned);
            if (isScalar)
                instruction->SetScalarSource(0, kFirstSource, 5);
            // The unsigned values lie above 2^31 yet below 2^32, so reading them as signed would
            // give negative doubles. The others run from 3 down to -4 and cover both signs and
            // zero.
            const auto getValue = [&](uint32_t i) {
                return isUnsigned ? 4000000000.0 + i : 3.0 - i;
            };
            for (uint32_t i = 0; i < kChannels; ++i) {
                // The step through int64_t is needed because converting a negative double straight
                // to uint32_t is undefined. This way -4 becomes 0xFFFFFFFC, the bits that ITOD has
                // to read as -4.
                const uint32_t bits = opcode == FTOD ? std::bit_cast<uint32_t>(float(getValue(i)))
                                                     : uint32_t(int64_t(getValue(i)));
                emission.machine.SetElement(eu::R(kFirstSource), i, bits);
            }
            ASSERT_TRUE(Run(*instruction));
            for (uint32_t i = 0; i < kChannels; ++i) {
                // The scalar is element 5, so all channels expect 4000000005 from UTOD and, after
                // the negation, 2 from FTOD and ITOD.
                const double value = getValue(isScalar ? 5 : i);
                EXPECT_EQ(Get<double>(i), isUnsigned ? value : -value) << i;
            }
        }
    }
    // The fractions show that integers are cut towards zero: 1.75 gives 1 from DTOU and, negated,
    // -1 from DTOI, where rounding down would give -2. All values are exact as floats, so DTOF can
    // be compared for equality.
    constexpr double kDoubles[kChannels] = {0, 1.75, 2.5, 300, 4.25, 77777, 6, 7.5};
    emission.machine.Set(eu::R(kFirstSource), std::span<const double>(kDoubles));
    for (const EAluOpcode opcode : {DTOF, DTOU, DTOI}) {
        SCOPED_TRACE(GetOpcodeName(opcode));
        const auto instruction = Make(opcode);
        // DTOU keeps its sign because a negative value has no unsigned counterpart.
        instruction->SetSourceNegate(0, opcode != DTOU);
        ASSERT_TRUE(Run(*instruction));
        for (uint32_t i = 0; i < kChannels; ++i) {
            if (opcode == DTOF)
                EXPECT_EQ(Get<float>(i), -float(kDoubles[i]));
            else
                EXPECT_EQ(Get<int32_t>(i), int32_t(opcode == DTOU ? kDoubles[i] : -kDoubles[i]));
        }
    }
}

TEST_P(DoubleTest, TakesDoublesApartAndPutsThemTogether) {
    constexpr uint32_t kActive = 0x6D;
    emission.machine.SetChannels(kActive << 8);
    SetSources();
    CVorn7CSSplitDPInstruction* createdSplit;
    uint32_t result = CVorn7CSSplitDPInstruction::Create(pool, PlatformOf(GetParam()), SPLIT_DP, 8,
        {.sourceRegisters = 2, .destinationRegisters = 1}, createdSplit);
    const auto split = Own(result, createdSplit);
    CVorn7CSJoinDPInstruction* createdJoin;
    result = CVorn7CSJoinDPInstruction::Create(pool, PlatformOf(GetParam()), JOIN_DP, 8,
        {.sourceRegisters = 1, .destinationRegisters = 2}, createdJoin);
    const auto join = Own(result, createdJoin);
    // Both halves go straight from the split to the join, so the split has to run first. The same
    // counter picks the low or high source of the join and the first or second register of its
    // result, 60 or 61.
    for (const uint32_t half : {0u, 1u}) {
        join->SourceRegisters(half)[0] = split->DestinationRegisters(half)[0];
        join->DestinationRegisters(0)[half] = 60 + half;
    }
    ASSERT_TRUE(emission.Run(CInstructions{split.get(), join.get()}));
    for (uint32_t i = 0; i < kChannels; ++i) {
        if (!(kActive >> i & 1)) {
            // Double i begins at doubleword 2 * i, so a channel that is off must still show the
            // initial content there. For channel 7 that is doubleword 14, which is element 6 of
            // register 61.
            EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::R(60), 2 * i),
                CEmission::GetInitial(60 + i / 4, 2 * i % 8));
            continue;
        }
        const auto bits = std::bit_cast<uint64_t>(kValues[0][i]);
        // The first destination takes the low half and the second the high half: 1.0 splits into 0
        // and 0x3FF00000.
        EXPECT_EQ(Get<uint32_t>(i, 0), uint32_t(bits));
        EXPECT_EQ(Get<uint32_t>(i, 1), uint32_t(bits >> 32));
        EXPECT_EQ(emission.machine.GetElement<double>(eu::R(60), i), kValues[0][i]);
    }

    SVorn7CSJoinDPValueNumberingHashKey key = {}, other = {};
    // The two keys differ in nothing but the immediate value, 1 against 2. If they came out equal,
    // value numbering could replace one join by another with different bits.
    join->SetSourceImmediate(1, 1);
    EXPECT_EQ(join->GetValueNumberingHashKey(key), kSuccess);
    join->SetImmediate(1, 2);
    EXPECT_EQ(join->GetValueNumberingHashKey(other), kSuccess);
    EXPECT_NE(std::memcmp(&key, &other, sizeof(key)), 0);
}

TEST(DoubleCreation, NeedsAGenerationAndAnOpcodeWithDoubles) {
    CLIRPool pool;
    CVorn7CSALUDPInstruction* instruction;
    // These opcodes have no place in this class: DCMP is made by the comparison class, and FADD
    // works on single values. A refusal must also set the pointer to null, so that a caller never
    // sees a stale one.
    for (const EAluOpcode opcode : {DDIV, DRCP, DCMP, FADD}) {
        EXPECT_EQ(CVorn7CSALUDPInstruction::Create(
                      pool, PlatformOf(kGeneration7), opcode, 8, 2, instruction),
            kInvalidRequest);
        EXPECT_EQ(instruction, nullptr);
    }
    EXPECT_EQ(
        CVorn7CSALUDPInstruction::Create(pool, PlatformOf(kGeneration6), DADD, 8, 2, instruction),
        kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
