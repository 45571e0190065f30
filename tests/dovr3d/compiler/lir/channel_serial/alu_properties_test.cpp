// What the passes learn of arithmetic instructions, and how they come into the world.
#include <gmock/gmock.h>

#include <bit>

#include "dovr3d/compiler/lir/channel_serial/alu_fixture.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using enum EAluOpcode;
using testing::ElementsAre;
using CInstructions = std::vector<CVorn4LIRInstruction*>;

using AluPropertiesTest = AluTest;
INSTANTIATE_TEST_SUITE_P(Generations, AluPropertiesTest, kGenerations);

// The refusals are of three kinds: a generation outside the range at either end, an opcode that
// this generation lacks (UBFE on 6), and a number that stands for no arithmetic here, be it
// another instruction's opcode or none at all.
TEST(AluCreation, AnswersWhyThereIsNoInstruction) {
    const struct {
        uint32_t generation;
        EAluOpcode opcode;
        uint32_t result;
    } kCases[] = {
        {kGeneration5_75, FADD, kUnsupportedGeneration},
        {12, FADD, kUnsupportedGeneration},
        {kGeneration6, FADD, kSuccess},
        {kLastCompilerGeneration, UBFE, kSuccess},
        {kGeneration6, UBFE, kInvalidRequest},
        {kGeneration7, FCMP, kInvalidRequest},
        {kGeneration7, SAMPLE_L, kInvalidRequest},
        {kGeneration7, EAluOpcode(5000), kInvalidRequest},
    };
    CLIRPool pool;
    for (const auto& test : kCases) {
        // Nothing sets the pointer beforehand, so Create itself has to write null when it refuses;
        // the comparison with null below depends on that.
        CVorn4CSALUInstruction* instruction;
        EXPECT_EQ(CVorn4CSALUInstruction::Create(
                      pool, PlatformOf(test.generation), test.opcode, 8, 1, false, instruction),
            test.result);
        EXPECT_EQ(instruction != nullptr, test.result == kSuccess);
        SafeReleaseToPool(instruction);
    }
    // The lambda makes a pool of its own on each run, so that memory kept by an earlier one can't
    // take the place of an allocation that should fail.
    const uint32_t allocations = WithEachAllocationFailing([] {
        CLIRPool failing;
        CVorn4CSALUInstruction* instruction;
        const uint32_t result = CVorn4CSALUInstruction::Create(
            failing, PlatformOf(kGeneration7), FDP4, 16, 2, true, instruction);
        // Holds for runs that fail and for one that succeeds: the status has to agree with the
        // pointer, whichever allocation failed.
        EXPECT_EQ(result, instruction ? kSuccess : kOutOfMemory);
        SafeReleaseToPool(instruction);
    });
    // Without a lower limit the test would also pass if nothing were allocated and so nothing ever
    // failed.
    EXPECT_GT(allocations, 2u);
}

TEST_P(AluPropertiesTest, RefusesWhatNoNativeInstructionCanDo) {
    CEmission emission(generation, 16);
    std::vector<SEUInstruction> code;
    const auto emit = [&](CVorn4LIRInstruction& instruction) {
        const uint32_t result = emission.Emit(CInstructions{&instruction}, code);
        // A refused instruction must leave no part of its code behind. The vector isn't cleared
        // between calls, which works because all three calls below are refused.
        EXPECT_EQ(code.empty(), !Succeeded(result));
        return result;
    };
    // Twice the width of the emission. The two that follow have the right width but an immediate
    // where it can't stand: as the first source of SHL, and as a factor of FMAD.
    EXPECT_EQ(emit(*Make(FADD, 32)), kInvalidRequest);
    const auto shift = Make(SHL, 8);
    shift->SetSourceImmediate(0, 1);
    EXPECT_EQ(emit(*shift), kInvalidRequest);
    const auto blend = Make(FMAD, 8);
    blend->SetSourceImmediate(1, 1);
    EXPECT_EQ(emit(*blend), kInvalidRequest);
}

TEST_P(AluPropertiesTest, ExchangesSourcesWithAllThatBelongsToThem) {
    const auto instruction = Make(IADD, 16);
    // Source 0 gives up its pair 10, 11 for the single register 99, of which all channels read
    // element 5. After the exchange the registers therefore read 12, 13, 99: the pair of the
    // former source 1 comes first.
    instruction->SetScalarSource(0, 99, 5);
    instruction->SetSourceNegate(0, true);
    instruction->SetSourceAbsolute(1, true);
    ASSERT_EQ(instruction->SwapSources(0, 1), kSuccess);
    EXPECT_THAT(instruction->ReadRegisters(), ElementsAre(12, 13, 99));
    EXPECT_TRUE(instruction->Source(1).isScalar);
    EXPECT_EQ(instruction->Source(1).subRegister, 5u);
    EXPECT_TRUE(instruction->IsSourceNegated(1) && !instruction->IsSourceNegated(0));
    EXPECT_TRUE(instruction->IsSourceAbsolute(0) && !instruction->IsSourceAbsolute(1));

    // An immediate takes the place of registers 12 and 13, which leaves 99 as the only register
    // read. The arguments are in the other order this time, which must make no difference.
    instruction->SetSourceImmediate(0, 7);
    ASSERT_EQ(instruction->SwapSources(1, 0), kSuccess);
    EXPECT_THAT(instruction->ReadRegisters(), ElementsAre(99));
    EXPECT_TRUE(instruction->IsImmediate(1) && !instruction->IsImmediate(0));
    EXPECT_EQ(instruction->GetImmediate(1), 7u);
    // IADD has sources 0 and 1 only.
    EXPECT_EQ(instruction->SwapSources(0, 2), kInvalidRequest);

    // There are no modifiers beyond.
    instruction->SetSourceNegate(8, true);
    // Setting a modifier past the last operand has no effect, and asking for one answers false.
    instruction->SetDestinationSaturate(3, true);
    EXPECT_FALSE(instruction->IsSourceNegated(8) || instruction->IsSourceAbsolute(8) ||
                 instruction->IsDestinationSaturated(3));
}

TEST_P(AluPropertiesTest, KnowsWhichResultsAreMultiples) {
    // What the sources are: a multiple of 8, any number, or the immediate that stands there.
    constexpr int kMultiple = -1, kAny = -2;
    // The answers lean to one side: a result counts as a multiple only where the operation proves
    // it. A shift by 3 multiplies by 8 and does, a shift by 2 doesn't. IMUL writes its high half
    // first, so a factor of 8 vouches for the second result alone. AND of two multiples is
    // expected among the non-multiples, although its value would be one.
    const struct {
        EAluOpcode opcode;
        std::vector<int> sources;
        std::vector<bool> areMultiples;
    } kCases[] = {
        {MOV_I, {24}, {true}},
        {MOV_I, {12}, {false}},
        {IMOV, {kMultiple}, {true}},
        {IADD, {kMultiple, kMultiple}, {true}},
        {IADD, {kMultiple, 4}, {false}},
        {TGSM_OFFSET_IADD, {kMultiple, kAny}, {false}},
        {TGSM_OFFSET_IADD, {kMultiple, 16}, {true}},
        {IMUL, {kAny, 8}, {false, true}},
        {UMUL, {kAny, kAny}, {false, false}},
        {IMAD, {kMultiple, kAny, kMultiple}, {true}},
        {IMAD, {kMultiple, kAny, kAny}, {false}},
        {SHL, {kAny, 3}, {true}},
        {SHL, {kAny, 2}, {false}},
        {SHL, {kMultiple, kAny}, {true}},
        {AND, {kMultiple, kMultiple}, {false}},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(GetOpcodeName(test.opcode));
        const auto instruction = Make(test.opcode, 8);
        // A register that is missing from the set counts as a multiple of 8, so sources given as
        // kMultiple need no entry.
        CRegisterSet nonMultiples;
        for (uint32_t i = 0; i < test.sources.size(); ++i) {
            // MOV_I keeps its constant apart from the sources, and hence takes it through another
            // setter.
            if (test.opcode == MOV_I)
                instruction->SetImmediate(0, test.sources[i]);
            else if (test.sources[i] >= 0)
                instruction->SetSourceImmediate(i, test.sources[i]);
            else if (test.sources[i] == kAny)
                nonMultiples.SetBit(kFirstSource + 2 * i);
        }
        // Tells whether the call has added a register. For IMUL with {kAny, 8} the set begins with
        // 10 and gains 40, the high half, but not 42, so this becomes true; for IMOV of a multiple
        // it stays false.
        bool changed = false;
        instruction->UpdateNonMultipleSet(8, nonMultiples, changed);
        bool expectsChange = false;
        for (uint32_t i = 0; i < test.areMultiples.size(); ++i) {
            EXPECT_EQ(nonMultiples.IsSet(kFirstResult + 2 * i), !test.areMultiples[i]) << i;
            expectsChange |= !test.areMultiples[i];
        }
        EXPECT_EQ(changed, expectsChange);
    }
}

// An instruction of eight channels needs no copy: it is itself made to ignore the mask, and
// success with a null copy says so. A wider one stays as it was and hands out a narrower copy,
// which the caller owns.
TEST_P(AluPropertiesTest, RunsOnceForAllChannels) {
    const auto narrow = Make(FADD, 8);
    CVorn4CSALUInstruction* copy;
    EXPECT_EQ(narrow->CreateUnmaskedSIMD8Copy(copy), kSuccess);
    EXPECT_EQ(copy, nullptr);
    EXPECT_TRUE(narrow->IsNoMask());

    CEmission emission(generation, 16);
    // With all channels off, a result can appear only if the copy ignores the mask. It has to keep
    // the modifiers and the scalar source too: −5 times element 6 of register 12, which is 3,
    // gives −15 in each element.
    emission.machine.SetChannels(0);
    emission.machine.Fill(eu::R(kFirstSource), 5.0f);
    emission.machine.SetElement(eu::R(kFirstSource + 2), 6, 3.0f);
    const auto wide = Make(FMUL, 16);
    wide->SetSourceNegate(0, true);
    wide->SetScalarSource(1, kFirstSource + 2, 6);
    ASSERT_EQ(wide->CreateUnmaskedSIMD8Copy(copy), kSuccess);
    const CHolder<CVorn4CSALUInstruction> holder(copy);
    ASSERT_TRUE(emission.Run(CInstructions{copy}));
    EXPECT_THAT(emission.machine.Get<float>(eu::R(kFirstResult)), testing::Each(-15.0f));
    EXPECT_FALSE(wide->IsNoMask());
}

// Two instructions may share one result only if their keys are equal, so each property that
// affects the result has to show in the key. FDP4 has sources 0 to 7; AddPartialWriteSources
// appends source 8, the old values of the channels that the predicate leaves out.
TEST_P(AluPropertiesTest, HasATwinOnlyInWhatComputesTheSame) {
    using CBytes = std::array<uint8_t, sizeof(SVorn6CSALUValueNumberingHashKey)>;
    const auto describe = [&](auto change) {
        const auto instruction = Make(FDP4, 16, true);
        instruction->AddPartialWriteSources();
        change(*instruction);
        SVorn6CSALUValueNumberingHashKey key = {};
        EXPECT_EQ(instruction->GetValueNumberingHashKey(key), kSuccess);
        // As raw bytes, so that a difference in any field makes the keys unequal without naming
        // the fields here.
        return std::bit_cast<CBytes>(key);
    };
    const CBytes plain = describe([](auto&) {});
    // Two separate instructions that are built alike must agree, so the key can hold nothing that
    // belongs to one object, such as its address.
    EXPECT_EQ(describe([](auto&) {}), plain);
    EXPECT_NE(describe([](auto& it) { it.SetSourceNegate(7, true); }), plain);
    EXPECT_NE(describe([](auto& it) { it.SetDestinationSaturate(0, true); }), plain);
    EXPECT_NE(describe([](auto& it) { it.SetPredicateInverse(true); }), plain);
    EXPECT_NE(describe([](auto& it) { it.SourceRegisters(8)[1] = 3; }), plain)
        << "what the predicate keeps counts too";
    // Compared with each other rather than with `plain`: the value of the immediate has to count,
    // not just that there is one.
    EXPECT_NE(describe([](auto& it) { it.SetSourceImmediate(7, 1); }),
        describe([](auto& it) { it.SetSourceImmediate(7, 2); }));
}

// ---- Constants

TEST_P(AluPropertiesTest, RecordsTheConstantsThatItMoves) {
    // What is recorded is the value after saturation, so 2.5 is found as 1.0, and for each half of
    // the result: the lookup asks for register 41, the second one. Under a predicate nothing may
    // be recorded, since some channels can keep what they had.
    CVorn4SSAMappingTable table(0);
    CVorn4RegImmedMap known;
    CVorn4LIRInstruction* replacement;
    const auto saturated = Make(MOV_I, 16);
    saturated->SetImmediate(0, std::bit_cast<uint32_t>(2.5f));
    saturated->SetDestinationSaturate(0, true);
    ASSERT_EQ(saturated->Simplify(replacement, table, known), kSuccess);
    EXPECT_EQ(known.Lookup(kFirstResult + 1), std::bit_cast<uint32_t>(1.0f));

    const auto predicated = Make(MOV_I, 8, true);
    predicated->SetImmediate(0, 3);
    // The first instruction has already recorded register 40, so the second needs another one for
    // the lookup to tell anything.
    predicated->DestinationRegisters(0)[0] = 70;
    ASSERT_EQ(predicated->Simplify(replacement, table, known), kSuccess);
    EXPECT_EQ(known.Lookup(70), std::nullopt);
}

// Simplify either changes the instruction in place and leaves `replacement` null, or hands out a
// new one. Of the cases that keep their opcode, some still turn a constant into an immediate: FMUL
// by 2 reads one register afterwards, while SHL of the constant 1 reads both, as its first source
// can't be immediate.
TEST_P(AluPropertiesTest, BecomesWhatIsLeftOfIt) {
    constexpr uint32_t kOne = 0x3F800000, kMinusOne = 0xBF800000, kTwo = 0x40000000, kAny = 77;
    constexpr uint32_t kCopy = ~0u; // the common copy, not an arithmetic opcode
    // FMAD shows the steps: {2, 2, x} becomes 4 + x, {x, −1, y} becomes y − x, and {0, x, 2} is
    // the constant 2. IDIV_Q with −1 and the least integer stays a division, because the quotient
    // 2147483648 doesn't fit into 32 signed bits.
    const struct {
        EAluOpcode opcode;
        std::vector<uint32_t> constants; // kAny is none
        uint32_t becomes;                // the same opcode: changed in place
        uint32_t readRegisters;
    } kCases[] = {
        {FADD, {kAny, 0x80000000}, kCopy, 1},
        {FMUL, {kOne, kAny}, kCopy, 1},
        {FMUL, {kAny, kMinusOne}, uint32_t(FMOV), 1},
        {FMUL, {kAny, 0}, uint32_t(MOV_I), 0},
        {FMUL, {kTwo, kAny}, uint32_t(FMUL), 1},
        {IADD, {0, kAny}, kCopy, 1},
        {SHL, {kAny, 0}, kCopy, 1},
        {SHR, {0, kAny}, uint32_t(MOV_I), 0},
        {SHL, {1, kAny}, uint32_t(SHL), 2},
        {IDIV_Q, {2, kAny}, uint32_t(IDIV_Q), 2},
        {IDIV_Q, {0xFFFFFFFF, 0x80000000}, uint32_t(IDIV_Q), 2},
        {USEL, {5, 5}, uint32_t(MOV_I), 0},
        {USEL, {5, 6}, uint32_t(USEL), 1},
        {FMAD, {kTwo, kTwo, kAny}, uint32_t(FADD), 1},
        {FMAD, {kAny, kMinusOne, kAny}, uint32_t(FADD), 2},
        {FMAD, {kAny, kAny, 0}, uint32_t(FMUL), 2},
        {FMAD, {0, kAny, kAny}, kCopy, 1},
        {FMAD, {0, kAny, kTwo}, uint32_t(MOV_I), 0},
        {FMAD, {kTwo, kAny, kTwo}, uint32_t(FMAD), 3},
        {IMAD, {3, 4, kAny}, uint32_t(IADD), 1},
        {UMAD, {3, kAny, kAny}, uint32_t(UMAD), 2},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(GetOpcodeName(test.opcode));
        CHolder<CVorn4LIRInstruction> instruction = Make(test.opcode, 8);
        CVorn4RegImmedMap known;
        for (uint32_t i = 0; i < test.constants.size(); ++i) {
            if (test.constants[i] != kAny)
                known.Insert(kFirstSource + 2 * i, test.constants[i]);
        }
        // Flags and quarter are set to unusual values to show below that a replacement takes them
        // over.
        instruction->SetFlags(kPartialPrecision);
        instruction->SetQuarter(2);
        CVorn4SSAMappingTable table(100);
        CVorn4LIRInstruction* replacement;
        ASSERT_EQ(instruction->Simplify(replacement, table, known), kSuccess);
        EXPECT_EQ(replacement != nullptr, test.becomes != uint32_t(test.opcode));
        // The checks that follow then apply to what is left, whether it is new or the old
        // instruction changed in place.
        if (replacement)
            instruction.reset(replacement);
        if (test.becomes == kCopy) {
            EXPECT_TRUE(instruction->IsCopy());
        } else {
            EXPECT_EQ(instruction->GetKind(), EInstructionKind::ChannelSerialAlu);
            EXPECT_EQ(instruction->GetOpcode(), test.becomes);
        }
        // Fixed sources, such as the flag by which a selection chooses, come first among the
        // registers read and aren't operands, so they are taken off the count.
        const uint32_t flagCount = instruction->GetFixedSourceCount();
        EXPECT_EQ(instruction->ReadRegisters().size() - flagCount, test.readRegisters);
        EXPECT_EQ(instruction->GetFlags(), kPartialPrecision);
        EXPECT_EQ(instruction->GetQuarter(), 2u);
    }

    // x − x
    const auto difference = Make(FADD, 8);
    // Both sources read register 10 and the second is negated. No constant is known, yet the
    // result is: 0, which Simplify has to record for register 40 as well as put into the
    // replacement.
    difference->SourceRegisters(1)[0] = kFirstSource;
    difference->SetSourceNegate(1, true);
    CVorn4RegImmedMap known;
    CVorn4SSAMappingTable table(0);
    CVorn4LIRInstruction* replacement;
    ASSERT_EQ(difference->Simplify(replacement, table, known), kSuccess);
    ASSERT_NE(replacement, nullptr);
    EXPECT_EQ(known.Lookup(kFirstResult), 0u);
    replacement->Release();
}

} // namespace
} // namespace Dovr3D
