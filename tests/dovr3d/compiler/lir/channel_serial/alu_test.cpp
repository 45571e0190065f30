// Runs every arithmetic opcode on the machine and folds it, and compares both with what it means.
#include "dovr3d/compiler/lir/channel_serial/alu.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <bit>
#include <random>

#include "dovr3d/compiler/lir/alu_meanings.h"
#include "dovr3d/compiler/lir/alu_values.h"
#include "dovr3d/compiler/lir/channel_serial/alu_fixture.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"

namespace Dovr3D {
namespace {

using enum EAluOpcode;

// The seed is fixed, so the draws come in the same order each time and a failing variation can be
// repeated.
constexpr uint32_t kSeed = 14101;

// The value that result i keeps where the predicate fails lies at 60 + 2 * i, with the same
// spacing of two registers as the results themselves.
constexpr uint32_t kFirstPrevious = 60;
// Filled into the results before the run, so that a write through a channel that is off shows up.
constexpr uint32_t kUnwritten = 0xABABABAB;

// Which channels of a dispatch an instruction covers.
struct SPlace {
    uint32_t dispatch;
    uint32_t width;
    // Counted in steps of eight channels, so quarter 2 starts at channel 16.
    uint32_t quarter;
};
// The places with a dispatch of 32 have to stay last, because GetPlaces cuts them off by count.
// {32, 16, 2} covers channels 16 to 31 and {32, 8, 3} channels 24 to 31.
constexpr SPlace kPlaces[] = {{8, 8, 0}, {16, 16, 0}, {16, 8, 1}, {32, 16, 2}, {32, 8, 3}};

// Generation 6 has no dispatch of 32 channels.
std::span<const SPlace> GetPlaces(uint32_t generation) {
    return std::span(kPlaces).first(generation == kGeneration6 ? 3 : std::size(kPlaces));
}

// How one instruction differs from the plain form of its opcode.
struct SVariation {
    std::vector<SAluValue> modifiers; // their bits are those of an immediate
    bool saturates = false;
    bool isPredicated = false;
    bool isInverted = false;
    // The number of the 16-bit flag to read. The bits it gets are in flags, one for each channel
    // of the dispatch.
    uint32_t flag = 0;
    uint32_t flags = 0;
    uint32_t channels = 0;
    int scalarSource = -1;
    int immediateSource = -1;
    // A bit for each source whose registers are known to hold a constant. The instruction is
    // simplified before it runs.
    uint32_t constants = 0;
};

// Draws what the opcode allows from the generator that also makes the source values, so adding or
// moving a draw changes the variations after it.
SVariation MakeVariation(std::mt19937& random, const SAluMeaning& meaning) {
    const auto isChosen = [&](uint32_t oneOf) { return random() % oneOf == 0; };
    const bool isUnsigned =
        meaning.type == EUType::UD || meaning.type == EUType::UW || meaning.type == EUType::UB;
    SVariation variation;
    for (uint32_t i = 0; i < meaning.sourceCount; ++i) {
        SAluValue value = {.bits = MakeValue(random, meaning.type)};
        // Sources of an unsigned type get no absolute or negate, except those of F16TO32, whose
        // bits stand for a float although the type is an integer.
        if (!isUnsigned || meaning.opcode == F16TO32) {
            value.isAbsolute = isChosen(4);
            value.isNegated = isChosen(4);
        }
        variation.modifiers.push_back(value);
    }
    variation.saturates = isChosen(4) && !meaning.Has(SAluMeaning::kIsNeverSaturated);
    // A select has its predicate in any case.
    const bool isSelect = IsBetween(meaning.opcode, FSEL, USEL);
    // Run takes isPredicated to mean that a channel may keep its previous value. A select writes
    // either way and its predicate reaches the meaning instead, so it stays false here.
    variation.isPredicated = !isSelect && isChosen(2);
    variation.isInverted = isChosen(2);
    variation.flag = random() % 2;
    variation.flags = random();
    variation.channels = isChosen(2) ? random() : ~0u;
    if (isChosen(3))
        variation.scalarSource = int(random() % meaning.sourceCount);
    const int last = int(meaning.sourceCount) - 1;
    // Only the last of at least two sources can be an immediate; with one source last is 0 and the
    // condition fails.
    if (isChosen(3) && last > 0 && !meaning.Has(SAluMeaning::kTakesNoImmediate)) {
        variation.immediateSource = last;
        // The immediate is used as it stands. Modifiers left here would be applied both to the
        // instruction and to the expected value.
        variation.modifiers[last].isAbsolute = variation.modifiers[last].isNegated = false;
    }
    return variation;
}

// ---- All opcodes

class AluOpcodeTest : public AluTest {
protected:
    CHolder<CVorn4CSALUInstruction> Make(
        const SAluMeaning& meaning, const SPlace& place, const SVariation& variation);
    void Run(const SAluMeaning& meaning, const SPlace& place, const SVariation& variation);
    void Fold(const SAluMeaning& meaning, SVariation variation, std::vector<SAluValue> sources,
        uint32_t computed);

    static std::string Describe(const SAluMeaning& meaning, const SPlace& place) {
        return GetOpcodeName(meaning.opcode) + (", width " + std::to_string(place.width)) +
               ", quarter " + std::to_string(place.quarter);
    }

    std::mt19937 random{kSeed};
    // Set by Fold once an opcode has been replaced by a constant. The test clears it before each
    // opcode.
    bool isFolded = false;
};

// Turns a variation into an instruction whose source i starts at register kFirstSource + 2 * i.
// Both Run and Fold build with it, so they differ just in what Fold changes in the variation.
CHolder<CVorn4CSALUInstruction> AluOpcodeTest::Make(
    const SAluMeaning& meaning, const SPlace& place, const SVariation& variation) {
    auto instruction = AluTest::Make(meaning.opcode, place.width, variation.isPredicated);
    for (uint32_t i = 0; i < meaning.sourceCount; ++i) {
        const SAluValue& modifiers = variation.modifiers[i];
        instruction->SetSourceNegate(i, modifiers.isNegated);
        instruction->SetSourceAbsolute(i, modifiers.isAbsolute);
        // The scalar source reads element 3 for every channel, and Run expects the same element.
        // If the same source is also chosen as the immediate, the immediate set afterwards counts.
        if (int(i) == variation.scalarSource)
            instruction->SetScalarSource(i, kFirstSource + 2 * i, 3);
        if (int(i) == variation.immediateSource)
            instruction->SetSourceImmediate(i, modifiers.bits);
    }
    instruction->SetDestinationSaturate(0, variation.saturates);
    // Instructions without a fixed source read no flag, so they have neither a flag number nor an
    // inversion to set.
    if (instruction->GetFixedSourceCount()) {
        instruction->FixedSourceRegister(0) = variation.flag;
        instruction->SetPredicateInverse(variation.isInverted);
    }
    instruction->SetQuarter(place.quarter);
    return instruction;
}

// Fills the sources, simplifies the instruction if some are constants, runs it and checks each
// channel: off channels are untouched, channels without their predicate keep the previous value,
// and the others match the meaning. Unsimplified results are then handed to Fold.
void AluOpcodeTest::Run(
    const SAluMeaning& meaning, const SPlace& place, const SVariation& variation) {
    CEmission emission(generation, place.dispatch);
    eu::CMachine& machine = emission.machine;
    CHolder<CVorn4LIRInstruction> instruction = Make(meaning, place, variation);
    const bool isSimplified = variation.constants != 0;
    const bool isFloat = meaning.resultType == EUType::F;

    // What each channel reads; scalar sources and constants are the same for all.
    std::vector<std::vector<SAluValue>> sources(place.width, variation.modifiers);
    CVorn4RegImmedMap known;
    for (uint32_t i = 0; i < meaning.sourceCount; ++i) {
        const uint32_t reg = kFirstSource + 2 * i;
        const bool isConstant = variation.constants >> i & 1;
        for (uint32_t lane = 0; lane < place.width; ++lane) {
            uint32_t bits = MakeValueFor(random, variation.modifiers[i], meaning.type);
            // Simplified float code is held to ordinary values, and below it may also differ in
            // the sign of a zero.
            if (isSimplified && meaning.type == EUType::F)
                bits = MakeOrdinaryFloat(random);
            // The map of known registers has one value for all channels, so every lane repeats
            // what lane 0 has just received.
            if (isConstant && lane)
                bits = machine.GetElement<uint32_t>(eu::R(reg), 0);
            machine.SetElement(eu::R(reg), lane, bits);
        }
        // This needs a loop of its own: with a scalar source, lane 0 already reads element 3,
        // which must have been written by then.
        for (uint32_t lane = 0; lane < place.width; ++lane) {
            const uint32_t element = int(i) == variation.scalarSource ? 3 : lane;
            if (int(i) != variation.immediateSource)
                sources[lane][i].bits = machine.GetElement<uint32_t>(eu::R(reg), element);
        }
        if (isConstant) {
            // A source of 16 channels spans two registers, so both are entered as known.
            known.Insert(reg, machine.GetElement<uint32_t>(eu::R(reg), 0));
            known.Insert(reg + 1, machine.GetElement<uint32_t>(eu::R(reg), 0));
        }
    }
    if (isSimplified) {
        CVorn4SSAMappingTable table(100);
        // Somebody reads all results.
        table.AddUse(kFirstResult, instruction.get());
        CVorn4LIRInstruction* replacement;
        // A null replacement means that the instruction was at most changed in place. Otherwise
        // the replacement is owned here and runs instead.
        ASSERT_EQ(instruction->Simplify(replacement, table, known), kSuccess);
        if (replacement)
            instruction.reset(replacement);
    }

    // Where the predicate does not hold the result keeps a value that lies elsewhere.
    instruction->AddPartialWriteSources();
    // The added sources come last. With three sources of which one was added, index 2 is the one
    // sent to registers 60 and up. This follows the simplification so that a replacement gets them
    // too.
    const uint32_t added = instruction->GetAddedSourceCount();
    for (uint32_t i = 0; i < added; ++i) {
        uint32_t reg = kFirstPrevious + 2 * i;
        for (uint32_t& previous :
            instruction->SourceRegisters(instruction->GetSourceCount() - added + i))
            previous = reg++;
    }
    for (uint32_t i = 0; i < meaning.results.size(); ++i)
        machine.Fill(eu::R(kFirstResult + 2 * i), kUnwritten, 16);
    // The shift binds tighter than the and: a dispatch of 8 gives ~0u >> 24, which is 0xFF, and
    // leaves no channel on beyond the dispatch.
    machine.SetChannels(variation.channels & ~0u >> (32 - place.dispatch));
    // With 32 channels the bits fill both 16-bit flags at once; otherwise the low 16 bits go to
    // the chosen flag alone.
    if (place.dispatch == 32)
        machine.SetElement(eu::kFlag0, 0, variation.flags);
    else
        machine.SetElement(eu::kFlag0, variation.flag, uint16_t(variation.flags));
    constexpr uint32_t kRoundToZero = 0x30;
    if (meaning.Has(SAluMeaning::kRoundsToZero))
        machine.SetElement(eu::kControl, 0, kRoundToZero);

    ASSERT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{instruction.get()}));

    for (uint32_t lane = 0; lane < place.width; ++lane) {
        // Flags and channel bits are counted over the whole dispatch, results from the start of
        // their register. In quarter 3, lane 2 is channel 26.
        const uint32_t channel = 8 * place.quarter + lane;
        const bool isActive = variation.channels >> channel & 1;
        const bool predicate = (variation.flags >> channel & 1) != variation.isInverted;
        for (uint32_t i = 0; i < meaning.results.size(); ++i) {
            const uint32_t result = machine.GetElement<uint32_t>(eu::R(kFirstResult + 2 * i), lane);
            if (!isActive) {
                EXPECT_EQ(result, kUnwritten) << "channel " << channel << " is off";
                continue;
            }
            if (variation.isPredicated && !predicate) {
                EXPECT_EQ(result, machine.GetElement<uint32_t>(eu::R(kFirstPrevious + 2 * i), lane))
                    << "channel " << channel << " keeps its value";
                continue;
            }
            // Make saturates destination 0 and no other, so a second result is expected
            // unsaturated.
            const uint32_t expected = meaning.results[i]({.sources = sources[lane],
                .saturates = variation.saturates && i == 0,
                .predicate = predicate,
                .isGeneration7 = generation != kGeneration6});
            // Shifting out the sign makes 0x80000000 and 0 alike. The mask then becomes 0 and the
            // comparison below passes for zeros of either sign.
            const bool areZeros =
                isSimplified && isFloat && (result << 1) == 0 && (expected << 1) == 0;
            const uint32_t mask = areZeros ? 0 : GetValueMask(meaning.resultType);
            ASSERT_EQ(result & mask, expected & mask)
                << std::hex << "result " << i << " of " << sources[lane][0].bits << ", "
                << sources[lane].back().bits;
            // Fold looks at the last result, so it is called once for each channel that was
            // written, with the sources that channel read.
            if (!isSimplified && i + 1 == meaning.results.size())
                Fold(meaning, variation, sources[lane], result);
        }
    }
}

// The same values as constants give the same result, bit for bit.
void AluOpcodeTest::Fold(const SAluMeaning& meaning, SVariation variation,
    std::vector<SAluValue> sources, uint32_t computed) {
    // The computed value comes from a channel that was written, and its sources already hold the
    // element a scalar source read. Neither the predicate nor the scalar form is needed any more.
    variation.isPredicated = false;
    variation.scalarSource = -1;
    const auto instruction = Make(meaning, kPlaces[0], variation);
    CVorn4RegImmedMap known;
    for (uint32_t i = 0; i < meaning.sourceCount; ++i)
        known.Insert(kFirstSource + 2 * i, sources[i].bits);
    CVorn4SSAMappingTable table(100);
    CVorn4LIRInstruction* replacement;
    ASSERT_EQ(instruction->Simplify(replacement, table, known), kSuccess);
    // Not folding is no failure by itself; the test asks for one fold among all variations of the
    // opcode.
    if (!replacement)
        return;
    const CHolder<CVorn4LIRInstruction> holder(replacement);
    ASSERT_TRUE(replacement->IsMoveImmediate());
    // The move has to write the last result, which for an opcode with two results is kFirstResult
    // + 2.
    const uint32_t last = kFirstResult + 2 * (meaning.results.size() - 1);
    EXPECT_EQ(replacement->DestinationRegisters(0)[0], last);
    // Simplify also enters the folded value into the map of known registers.
    EXPECT_EQ(known.Lookup(last), replacement->GetImmediate(0));
    const uint32_t mask = GetValueMask(meaning.resultType);
    ASSERT_EQ(replacement->GetImmediate(0) & mask, computed & mask)
        << "folded and computed differ: " << std::hex << sources[0].bits << ", "
        << sources.back().bits;
    isFolded = true;
}

INSTANTIATE_TEST_SUITE_P(Generations, AluOpcodeTest, kGenerations);

TEST_P(AluOpcodeTest, ComputesAndFoldsToWhatItMeans) {
    constexpr uint32_t kVariations = 16;
    for (const SAluMeaning& meaning : GetAluMeanings()) {
        // This relies on the order of the opcodes: F32TO16 and those after it are left out for
        // generation 6.
        if (generation == kGeneration6 && meaning.opcode >= F32TO16)
            continue;
        isFolded = false;
        for (const SPlace& place : GetPlaces(generation)) {
            for (uint32_t i = 0; i < kVariations; ++i) {
                SCOPED_TRACE(Describe(meaning, place));
                // An ASSERT inside Run leaves only Run, so the failure has to be passed on here to
                // end the test.
                ASSERT_NO_FATAL_FAILURE(Run(meaning, place, MakeVariation(random, meaning)));
            }
        }
        EXPECT_EQ(isFolded, !meaning.Has(SAluMeaning::kIsNotFolded))
            << GetOpcodeName(meaning.opcode);
    }
}

TEST_P(AluOpcodeTest, ComputesTheSameWhenSomeSourcesAreConstants) {
    constexpr uint32_t kVariations = 40;
    for (const SAluMeaning& meaning : GetAluMeanings()) {
        // With one source all would be 1, and the remainder below would divide by zero.
        if (meaning.sourceCount < 2 || (generation == kGeneration6 && meaning.opcode >= F32TO16))
            continue;
        for (uint32_t i = 0; i < kVariations; ++i) {
            const auto places = GetPlaces(generation);
            const SPlace& place = places[i % places.size()];
            SVariation variation = MakeVariation(random, meaning);
            // At least one is none.
            const uint32_t all = (1u << meaning.sourceCount) - 1;
            // With three sources all is 7 and the mask lies between 1 and 6. A mask of 0 would
            // make Run skip the simplification.
            variation.constants = 1 + random() % (all - 1);
            SCOPED_TRACE(Describe(meaning, place));
            ASSERT_NO_FATAL_FAILURE(Run(meaning, place, variation));
        }
    }
}

} // namespace
} // namespace Dovr3D
