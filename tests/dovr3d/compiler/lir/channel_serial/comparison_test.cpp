/*
 * Runs comparisons and pixel discards on the simulated machine and checks flags, registers and the
 * header's pixel mask against results worked out in C++. The fixture makes an instruction and
 * fills two sources with values that are often equal or special; Holds then says for each channel
 * what the opcode should find. Other tests simplify comparisons with constant sources, where
 * exchanging the sources has to mirror the condition, and compare the keys used for value
 * numbering. Sources and expectations share one register layout, so a test reads its operands back
 * from the machine after the run.
 */
#include "dovr3d/compiler/lir/channel_serial/comparison.h"

#include <gmock/gmock.h>

#include <bit>
#include <random>

#include "dovr3d/compiler/lir/channel_serial/alu_fixture.h"
#include "dovr3d/compiler/lir/comparisons.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "services/adapter_flag.h"
#include "simulator/eu/real.h"

namespace Dovr3D {
namespace {

using enum EAluOpcode;
using testing::ElementsAre;
using CInstructions = std::vector<CVorn4LIRInstruction*>;

// Counted in 16-bit words of the header register. Each bit of this word stands for a pixel that is
// still drawn.
constexpr uint32_t kMaskWord = 14;
constexpr uint32_t kHeader = 30;
constexpr uint32_t kWidths[] = {8, 16};

// Reads both as the opcode does.
bool Holds(EAluOpcode opcode, EComparison comparison, uint32_t a, uint32_t b) {
    switch (opcode) {
    case FCMP:
    case FCMPN:
    case DISCARD_FCMP:
        // 0x80 is among the test values and is a denormal when read as a float, so both sides pass
        // through eu::Flush before they are compared.
        return Holds(
            comparison, eu::Flush(std::bit_cast<float>(a)), eu::Flush(std::bit_cast<float>(b)));
    case ICMP:
    case DISCARD_ICMP:
        return Holds(comparison, int32_t(a), int32_t(b));
    case SCMP:
        // The cast keeps the low 16 bits: 0x8000 is -32768 here but 32768 for USCMP.
        return Holds(comparison, int16_t(a), int16_t(b));
    case USCMP:
        return Holds(comparison, uint16_t(a), uint16_t(b));
    case BCMP:
        // Just the low byte counts: 0x80 is -128 here but 128 for UBCMP.
        return Holds(comparison, int8_t(a), int8_t(b));
    case UBCMP:
        return Holds(comparison, uint8_t(a), uint8_t(b));
    default:
        // UCMP and DISCARD_UCMP end up here and compare all 32 bits as unsigned numbers.
        return Holds(comparison, a, b);
    }
}

class ComparisonTest : public testing::TestWithParam<uint32_t> {
protected:
    const uint32_t generation = GetParam();

    // Numbers the registers in the fixture's way, so that GetSource finds the operands, and then
    // sets the condition. The caller owns the result.
    CHolder<CVorn6CSComparisonInstruction> Make(
        EAluOpcode opcode, uint32_t width, EComparison comparison, bool hasResult = false) {
        CVorn6CSComparisonInstruction* instruction;
        EXPECT_EQ(CVorn6CSComparisonInstruction::Create(pool, PlatformOf(generation), opcode, width,
                      width / 8, hasResult, instruction),
            kSuccess);
        NumberRegisters(*instruction);
        instruction->SetConditionalModifier(comparison);
        return CHolder<CVorn6CSComparisonInstruction>(instruction);
    }

    // Values that are near each other whatever is read of them.
    void FillSources(CEmission& emission, uint32_t width) {
        // With eleven values equal pairs are frequent. 0x7FC00000 and 0xFFFFFFFF are no numbers as
        // floats. 0x3F800080 differs from 0x3F800000 in the low byte alone, so the comparisons of
        // words and bytes see 0x80 against 0.
        constexpr uint32_t kValues[] = {0, 0x3F800000, 0xBF800000, 0x40000000, 0x7FC00000,
            0xFFFFFFFF, 0x80, 0x7F, 0x8000, 0x7FFF, 0x3F800080};
        for (const uint32_t reg : {kFirstSource, kFirstSource + 2}) {
            for (uint32_t i = 0; i < width; ++i)
                emission.machine.SetElement(eu::R(reg), i, kValues[random() % std::size(kValues)]);
        }
    }
    // Gives the raw bits of a channel's operand; Holds decides how to read them.
    static uint32_t GetSource(const CEmission& emission, uint32_t source, uint32_t channel) {
        return emission.machine.GetElement<uint32_t>(eu::R(kFirstSource + 2 * source), channel);
    }

    CLIRPool pool;
    std::mt19937 random{14102};
};

INSTANTIATE_TEST_SUITE_P(Generations, ComparisonTest, kGenerations);

TEST_P(ComparisonTest, SetsAFlagAndARegisterWhereItHolds) {
    constexpr uint32_t kFlag = 1;
    for (const auto& flags :
        {std::initializer_list<EAdapterFlag>{}, {EAdapterFlag::SplitComparisons}}) {
        for (const uint32_t width : kWidths) {
            // This relies on the comparison opcodes from FCMP to UBCMP following one another
            // without gaps.
            for (uint32_t opcode = uint32_t(FCMP); opcode <= uint32_t(UBCMP); ++opcode) {
                for (const EComparison comparison : kComparisons) {
                    SCOPED_TRACE(GetOpcodeName(EAluOpcode(opcode)));
                    CEmission emission(generation, width, flags);
                    FillSources(emission, width);
                    // Comparisons with and without a result register are both covered over the
                    // many rounds.
                    const bool hasResult = random() % 2;
                    const auto instruction = Make(EAluOpcode(opcode), width, comparison, hasResult);
                    instruction->FixedDestinationRegister(0) = kFlag;
                    std::vector<SEUInstruction> code;
                    // The instruction is emitted once on its own to count the machine
                    // instructions, and then emitted and run below.
                    ASSERT_EQ(emission.Emit(CInstructions{instruction.get()}, code), kSuccess);
                    // The adapter flag splits a comparison of 16 channels into two; at width 8
                    // there is nothing to split.
                    EXPECT_EQ(code.size(), flags.size() && width == 16 ? 2u : 1u);
                    ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
                    const auto set = emission.machine.GetElement<uint16_t>(eu::kFlag0, kFlag);
                    for (uint32_t i = 0; i < width; ++i) {
                        const uint32_t a = GetSource(emission, 0, i), b = GetSource(emission, 1, i);
                        // FCMPN also holds where the second source is no number, whatever the
                        // condition: 1.0 against a NaN sets the flag.
                        const bool isPreferred =
                            EAluOpcode(opcode) == FCMPN && std::isnan(std::bit_cast<float>(b));
                        const bool holds =
                            isPreferred || Holds(EAluOpcode(opcode), comparison, a, b);
                        ASSERT_EQ(set >> i & 1, holds) << std::hex << a << ", " << b;
                        if (hasResult) {
                            // The register gets all ones where the comparison holds and 0
                            // elsewhere, beside the flag.
                            ASSERT_EQ(emission.machine.GetElement<uint32_t>(eu::R(kFirstResult), i),
                                holds ? ~0u : 0);
                        }
                    }
                }
            }
        }
    }
}

// Simplifies a Less with none, one or both sources constant. A constant in first place can become
// an immediate only by moving to second place, and then Less has to turn into Greater.
TEST_P(ComparisonTest, StaysTheSameWhenItsSourcesAreExchangedOrConstant) {
    constexpr uint32_t kConstant = 0x3F800000;
    // In the UCMP case both are constants, yet just the second becomes an immediate. FCMPN treats
    // its sources differently when one is no number, so a first constant stays in its register.
    // BCMP takes no immediate either.
    const struct {
        EAluOpcode opcode;
        bool isConstant[2];
        // Which source is an immediate afterwards, and what it is then compared with.
        bool hasImmediate;
        EComparison comparison;
    } kCases[] = {
        {FCMP, {false, true}, true, EComparison::Less},
        {FCMP, {true, false}, true, EComparison::Greater},
        {UCMP, {true, true}, true, EComparison::Less},
        {SCMP, {true, false}, true, EComparison::Greater},
        {DISCARD_ICMP, {true, false}, true, EComparison::Greater},
        {FCMPN, {true, false}, false, EComparison::Less},
        {FCMPN, {false, true}, true, EComparison::Less},
        {BCMP, {false, true}, false, EComparison::Less},
        {ICMP, {false, false}, false, EComparison::Less},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(GetOpcodeName(test.opcode));
        CEmission emission(generation, 8);
        FillSources(emission, 8);
        const auto instruction = Make(test.opcode, 8, EComparison::Less);
        CVorn4RegImmedMap known;
        for (const uint32_t source : {0u, 1u}) {
            if (test.isConstant[source]) {
                known.Insert(kFirstSource + 2 * source, kConstant);
                // The machine holds the same constant as the map, so the registers can still serve
                // as operands when the expected flags are worked out.
                emission.machine.Fill(eu::R(kFirstSource + 2 * source), kConstant);
            }
        }
        const auto before = instruction->SourceRegisters(0)[0];
        CVorn4SSAMappingTable table(100);
        // The table must know the uses before Simplify runs; otherwise it could not show that one
        // was given up.
        table.SetActive(true);
        instruction->AddToSSAMappingTable(table);
        CVorn4LIRInstruction* replacement;
        ASSERT_EQ(instruction->Simplify(replacement, table, known), kSuccess);
        EXPECT_EQ(replacement, nullptr);
        EXPECT_EQ(instruction->IsImmediate(1), test.hasImmediate);
        EXPECT_FALSE(instruction->IsImmediate(0));
        EXPECT_EQ(instruction->GetConditionalModifier(), test.comparison);
        // After an exchange the first register has become the immediate and is no longer a use.
        // Without one it is still read, even if its value is known.
        EXPECT_EQ(table.IsUse(before, instruction.get()), test.comparison == EComparison::Less)
            << "it reads the register no more";
        // A discard changes the header's pixel mask rather than a flag, so there is no flag to
        // read back.
        if (instruction->IsDiscard())
            continue;
        ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
        const auto set = emission.machine.GetElement<uint16_t>(eu::kFlag0, 0);
        for (uint32_t i = 0; i < 8; ++i) {
            // The operands are taken in their first order and compared with Less, although the
            // instruction may now read them the other way round with Greater.
            const uint32_t a = GetSource(emission, 0, i), b = GetSource(emission, 1, i);
            const bool isPreferred = test.opcode == FCMPN && std::isnan(std::bit_cast<float>(b));
            EXPECT_EQ(set >> i & 1, isPreferred || Holds(test.opcode, EComparison::Less, a, b));
        }
    }
    // A deferred comparison has no direction yet, so exchanging the sources leaves it as it is.
    const auto deferred = Make(FCMP, 8, kDeferredComparison);
    EXPECT_EQ(deferred->SwapSources(0, 1), kSuccess);
    EXPECT_EQ(deferred->GetConditionalModifier(), kDeferredComparison);
}

TEST_P(ComparisonTest, DiscardsThePixelsForWhichItHolds) {
    // Bits 1, 6 and 11 are already clear. Those pixels must stay dropped even if their comparison
    // fails.
    constexpr uint16_t kDrawn = 0xF7BD;
    for (const uint32_t width : kWidths) {
        for (const EAluOpcode opcode : {DISCARD_FCMP, DISCARD_ICMP, DISCARD_UCMP}) {
            for (const EComparison comparison : kComparisons) {
                SCOPED_TRACE(GetOpcodeName(opcode));
                CEmission emission(generation, width);
                FillSources(emission, width);
                emission.machine.SetElement(eu::R(kHeader), kMaskWord, kDrawn);
                // Some channels are off, and the mask is cut to the width: eight channels leave
                // 0xB7. Pixels of channels that are off keep their bit.
                const uint32_t active = 0xDEB7 & ((1u << width) - 1);
                emission.machine.SetChannels(active);
                const auto instruction = Make(opcode, width, comparison);
                // The third source is the header, which the instruction copies into its result
                // with the mask changed.
                instruction->SourceRegisters(2)[0] = kHeader;
                instruction->SetFlags(kNoMask);
                ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
                // The expectation starts as the whole header, so a change to another word is
                // noticed too.
                std::vector<uint16_t> expected = emission.machine.Get<uint16_t>(eu::R(kHeader));
                for (uint32_t i = 0; i < width; ++i) {
                    const float a = std::bit_cast<float>(GetSource(emission, 0, i));
                    const float b = std::bit_cast<float>(GetSource(emission, 1, i));
                    // A pixel stays when the opposite holds, and that cannot be known of no number.
                    const bool isUnordered = opcode == DISCARD_FCMP && std::isunordered(a, b) &&
                                             comparison != EComparison::Equal;
                    // With a NaN, Less drops the pixel because its opposite, greater or equal, is
                    // false. Equal keeps it because not equal is true.
                    const bool isDropped =
                        isUnordered || Holds(opcode, comparison, GetSource(emission, 0, i),
                                           GetSource(emission, 1, i));
                    if (active >> i & 1 && isDropped)
                        expected[kMaskWord] &= uint16_t(~(1u << i));
                }
                EXPECT_EQ(emission.machine.Get<uint16_t>(eu::R(kFirstResult)), expected);
            }
        }
    }
}

// The sampler's mask or a flag takes the place of the comparison here, so the instructions are
// made with no condition. Both start from a header mask of 0x7FFF, in which pixel 15 is already
// gone.
TEST_P(ComparisonTest, DiscardsWhatTheSamplerOrAPredicateDrops) {
    const struct {
        EAluOpcode opcode;
        uint32_t width;
        bool isUpperHalf;
        bool isInverted;
        uint16_t drawn;
    } kCases[] = {
        // All pixels but those of the other half keep what the sampler says.
        {DISCARD_KILLPIX, 8, false, false, 0xFF0F & 0x7FFF},
        {DISCARD_KILLPIX, 8, true, false, 0x0FFF},
        {DISCARD_KILLPIX, 16, false, false, 0x330F & 0x7FFF},
        // Pixels with the flag 0x5555 stay, and those where the predicate 0x00FF does not hold.
        {DISCARD_KILLPIX_PREDICATED, 16, false, false, 0x7F55},
        {DISCARD_KILLPIX_PREDICATED, 16, false, true, 0x55FF},
    };
    for (const auto& test : kCases) {
        CEmission emission(generation, 16);
        emission.machine.SetElement(eu::R(kHeader), kMaskWord, uint16_t{0x7FFF});
        emission.machine.SetElement(eu::R(kFirstSource + 2), 0, uint16_t{0x330F});
        emission.machine.SetElement(eu::kFlag0, 0, uint16_t{0x5555});
        emission.machine.SetElement(eu::kFlag0, 1, uint16_t{0x00FF});
        const auto instruction = Make(test.opcode, test.width, EComparison::None);
        // These opcodes take the header as their first source, unlike the discards that compare,
        // where it is the third.
        instruction->SourceRegisters(0)[0] = kHeader;
        if (test.opcode == DISCARD_KILLPIX_PREDICATED) {
            // The first fixed source names the flag of pixels that stay, the second the flag of
            // the predicate.
            instruction->FixedSourceRegister(0) = 0;
            instruction->FixedSourceRegister(1) = 1;
        }
        instruction->SetPredicateInverse(test.isInverted);
        instruction->SetQuarter(test.isUpperHalf);
        std::vector<uint16_t> expected = emission.machine.Get<uint16_t>(eu::R(kHeader));
        expected[kMaskWord] = test.drawn;
        ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
        EXPECT_EQ(emission.machine.Get<uint16_t>(eu::R(kFirstResult)), expected);
    }
}

// Two comparisons with equal keys count as the same value, so the immediate and the condition both
// have to be part of the key.
TEST_P(ComparisonTest, HasNoTwinWithAnotherImmediateOrCondition) {
    const auto describe = [&](EComparison comparison, uint32_t immediate) {
        const auto instruction = Make(ICMP, 16, comparison);
        instruction->SetSourceImmediate(1, immediate);
        SVorn6CSComparisonValueNumberingHashKey key = {};
        EXPECT_EQ(instruction->GetValueNumberingHashKey(key), kSuccess);
        // Comparing the bytes takes in the whole key without naming its fields.
        return std::bit_cast<std::array<uint8_t, sizeof(key)>>(key);
    };
    // Two separately made but equal instructions must match; otherwise the inequalities below
    // would prove nothing.
    EXPECT_EQ(describe(EComparison::Less, 1), describe(EComparison::Less, 1));
    EXPECT_NE(describe(EComparison::Less, 1), describe(EComparison::Less, 2));
    EXPECT_NE(describe(EComparison::Less, 1), describe(EComparison::Greater, 1));
}

} // namespace
} // namespace Dovr3D
