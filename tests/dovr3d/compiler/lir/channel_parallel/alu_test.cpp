// Runs every arithmetic opcode on the machine and folds it, and compares both with what it means.
#include "dovr3d/compiler/lir/channel_parallel/alu.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <random>

#include "dovr3d/compiler/lir/alu_meanings.h"
#include "dovr3d/compiler/lir/alu_values.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_fixture.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/lir/vector_float.h"

namespace Dovr3D {
namespace {

using enum EParallelOpcode;

// Draws random variations of each opcode, runs them on the simulated machine and compares every
// channel with the meaning of the matching pixel shader opcode. MakeMeanings pairs the opcodes,
// MakeVariation draws operands, masks and predicate, Make builds the instruction, and Run executes
// it and asks Expect for the wanted value. Run then passes the last result to Fold, which must get
// the same bits from constants. The second test instead simplifies the instruction before it runs.
// All draws come from one seeded generator, so an added or reordered draw changes the cases after
// it.
constexpr uint32_t kSeed = 15101;

// Operand i lies in register 40 + 3 * i, result i in 80 + 5 * i and the value it replaces in 100 +
// 3 * i. Make, Run, Simplify and Fold compute these numbers themselves, so the steps must change
// together.
constexpr uint32_t kFirstSource = 40;
constexpr uint32_t kFirstResult = 80;
constexpr uint32_t kFirstPrevious = 100;
// Put into the results before the run, so a channel that is switched off can be told from one that
// was written.
constexpr uint32_t kUnwritten = 0xABABABAB;

// ---- What the opcodes mean: what those of pixel shaders do, in each component

struct SVectorMeaning {
    EParallelOpcode opcode;
    // Points into the table of GetAluMeanings, which has to outlive it.
    const SAluMeaning* meaning;
    // A bit for each operand that is an immediate of the instruction itself.
    uint32_t immediates = 0;
    bool isPacked = false;

    // Pixel shaders have the divisor first.
    bool IsDivision() const { return IsBetween(opcode, IDIV_Q, UDIV_R); }
    // The ranges follow the order of the enumeration, so an opcode inserted between two ends
    // becomes part of the group.
    bool IsMath() const {
        return IsBetween(opcode, FCOS, FEXP2) || IsBetween(opcode, FLOG2, FRCP) ||
               IsBetween(opcode, FRSQ, FSQRT) || opcode == FPOW || IsDivision() || opcode == FDIV;
    }
    bool HasThreeSources() const {
        return opcode == FMAD || opcode == FLERP || opcode == UBFE || opcode == IBFE ||
               opcode == BFI;
    }
    bool IsSelect() const {
        return IsBetween(opcode, FSEL_I, USEL_I) || IsBetween(opcode, FSEL, USEL);
    }
    // An immediate takes no source slot, so the operands after it move down by one. For FMAD_IR,
    // with immediates 2, operand 2 has one immediate below it and sits in slot 1. For an
    // immediate, operand minus slot is its number among the immediates: in FMAD_II, with
    // immediates 6, operand 1 gives 1 - 1 = 0 and operand 2 gives 2 - 1 = 1.
    uint32_t GetSource(uint32_t operand) const {
        return operand - std::popcount(immediates & ((1u << operand) - 1));
    }
    bool IsImmediate(uint32_t operand) const { return immediates >> operand & 1; }
};

// Searches by the name of the pixel shader opcode and returns null when there is none. The list in
// MakeMeanings uses the result unchecked, so its names must match exactly.
const SAluMeaning* FindMeaning(const char* name) {
    const auto& meanings = GetAluMeanings();
    const auto found = std::find_if(meanings.begin(), meanings.end(),
        [&](const auto& meaning) { return std::strcmp(GetOpcodeName(meaning.opcode), name) == 0; });
    return found == meanings.end() ? nullptr : &*found;
}

std::vector<SVectorMeaning> MakeMeanings() {
    constexpr uint32_t kSecond = 2, kThird = 4;
    std::vector<SVectorMeaning> meanings = {
        {FADD_I, FindMeaning("FADD"), kSecond},
        {VFADD_I, FindMeaning("FADD"), kSecond, true},
        {FMUL_I, FindMeaning("FMUL"), kSecond},
        {VFMUL_I, FindMeaning("FMUL"), kSecond, true},
        {IADD_I, FindMeaning("IADD"), kSecond},
        {UADD_I, FindMeaning("UADD"), kSecond},
        {IMUL_I, FindMeaning("IMUL"), kSecond},
        {UMUL_I, FindMeaning("UMUL"), kSecond},
        {UOR_I, FindMeaning("OR"), kSecond},
        {UAND_I, FindMeaning("AND"), kSecond},
        {UXOR_I, FindMeaning("XOR"), kSecond},
        {SHL_I, FindMeaning("SHL"), kSecond},
        {SHR_I, FindMeaning("SHR"), kSecond},
        {FMAD_II, FindMeaning("FMAD"), kSecond | kThird},
        {UMAD_II, FindMeaning("UMAD"), kSecond | kThird},
        {FMAD_IR, FindMeaning("FMAD"), kSecond},
        {IMAD_IR, FindMeaning("IMAD"), kSecond},
        {FMAD_RI, FindMeaning("FMAD"), kThird},
        {FSEL_I, FindMeaning("FSEL"), kSecond},
        {VFSEL_I, FindMeaning("FSEL"), kSecond, true},
        {ISEL_I, FindMeaning("ISEL"), kSecond},
        {USEL_I, FindMeaning("USEL"), kSecond},
    };
    for (uint32_t number = 0; number <= uint32_t(FDIV); ++number) {
        const auto opcode = EParallelOpcode(number);
        const SAluMeaning* meaning = FindMeaning(GetOpcodeName(opcode));
        // Opcodes without an entry of the same name are skipped. Dot products mix components,
        // which a meaning for one component cannot express.
        if (meaning && !IsBetween(opcode, FDP2, FDP4))
            meanings.push_back({opcode, meaning});
    }
    return meanings;
}

// ---- One instruction and what it reads

struct SOperand {
    // The values that the registers hold, or the immediate for each component.
    uint32_t values[2 * kComponents] = {};
    // What goes into the instruction. For packed floats it is the whole word, while values holds
    // its four unpacked parts; Make uses the one and Expect the other, so both must agree.
    uint32_t immediate = 0;
    bool isImmediate = false;
    bool isAbsolute = false;
    bool isNegated = false;
    uint8_t swizzle = kIdentitySwizzle;
    // One element, or one vector from this element on, for all channels.
    bool isScalar = false;
    bool isReplicatedVector = false;
    uint32_t element = 0;

    // Gives the value that this channel reads, before absolute value and negation. A swizzle
    // selects within the vertex of the channel: with 0x1B channel 5 is component 1, selects 2 and
    // reads 5 - 1 + 2 = 6. A repeated vector starts at element instead, and a scalar ignores the
    // swizzle.
    uint32_t Read(uint32_t channel) const {
        const uint32_t component = channel % kComponents;
        if (isImmediate)
            return values[component];
        const uint32_t selected = swizzle >> 2 * component & 3;
        return isScalar             ? values[element]
               : isReplicatedVector ? values[element + selected]
                                    : values[channel - component + selected];
    }
};

struct SVariation {
    std::vector<SOperand> operands;
    uint8_t writeMasks[2] = {kAllChannels, kAllChannels};
    bool saturates = false;
    bool isPredicated = false;
    bool isInverted = false;
    uint8_t predicateSwizzle = kIdentitySwizzle;
    uint32_t flag = 0;
    uint32_t flags = 0;
    uint32_t channels = 0;
    // A bit for each operand whose register is known to hold constants. The instruction is
    // simplified before it runs.
    uint32_t constants = 0;

    // The flag is swizzled within a vertex like a source: with 0x55 channel 6 tests bit 6 - 2 + 1
    // = 5.
    bool GetPredicate(uint32_t channel) const {
        const uint32_t component = channel % kComponents;
        const uint32_t selected = predicateSwizzle >> 2 * component & 3;
        return (flags >> (channel - component + selected) & 1) != isInverted;
    }
};

uint32_t MakePackedFloats(std::mt19937& random) {
    constexpr uint32_t kLowerExponents = 0xEFEFEFEF;
    return uint32_t(random()) & kLowerExponents;
}

class VectorAluTest : public VectorTest {
protected:
    // Make expects Create to succeed, so opcodes that generation 6 lacks have to be left out
    // before.
    bool Exists(const SVectorMeaning& meaning) const {
        return generation != kGeneration6 || !IsBetween(meaning.opcode, F32TO16, USUBB);
    }
    // Mathematical functions of generation 6 know neither swizzles nor repeated vectors.
    bool ReadsInOrder(const SVectorMeaning& meaning) const {
        return generation == kGeneration6 && meaning.IsMath();
    }

    SVariation MakeVariation(const SVectorMeaning& meaning);
    SOperand MakeOperand(const SVectorMeaning& meaning, uint32_t operand);
    CHolder<CVorn4LIRInstruction> Make(
        const SVectorMeaning& meaning, const SVariation& variation) const;
    uint32_t Expect(const SVectorMeaning& meaning, const SVariation& variation, uint32_t result,
        uint32_t channel) const;
    void Run(const SVectorMeaning& meaning, const SVariation& variation);
    void Simplify(CHolder<CVorn4LIRInstruction>& instruction, const SVariation& variation) const;
    void Fold(const SVectorMeaning& meaning, const SVariation& variation, uint32_t channel,
        uint32_t computed);

    std::mt19937 random{kSeed};
    bool isFolded = false;
};

INSTANTIATE_TEST_SUITE_P(Platforms, VectorAluTest,
    testing::Combine(testing::Values(kGeneration6, kGeneration7, kGeneration7_5), kWidths));

SOperand VectorAluTest::MakeOperand(const SVectorMeaning& meaning, uint32_t number) {
    const EUType type = meaning.meaning->type;
    const auto isChosen = [&](uint32_t oneOf) { return random() % oneOf == 0; };
    // Only a two-source opcode without an immediate of its own may get one, and only as its second
    // operand.
    const bool takesImmediate = !meaning.immediates && meaning.meaning->sourceCount == 2 &&
                                !meaning.meaning->Has(SAluMeaning::kTakesNoImmediate);
    SOperand operand;
    operand.isImmediate =
        meaning.IsImmediate(number) || (takesImmediate && number == 1 && isChosen(4));
    if (operand.isImmediate) {
        operand.immediate = meaning.isPacked ? MakePackedFloats(random) : MakeValue(random, type);
        for (uint32_t i = 0; i < kComponents; ++i) {
            operand.values[i] = meaning.isPacked ? UnpackVectorFloatImmediate(operand.immediate, i)
                                                 : operand.immediate;
        }
        return operand;
    }
    const bool isUnsigned = type == EUType::UD || type == EUType::UW;
    if (!isUnsigned || meaning.opcode == F16TO32) {
        operand.isAbsolute = isChosen(4);
        operand.isNegated = isChosen(4);
    }
    // The modifiers are drawn before the values because MakeValueFor depends on them: 0x80000000
    // as a negated signed number would have no result and becomes 1.
    const SAluValue modifiers = {0, operand.isAbsolute, operand.isNegated};
    for (uint32_t& value : operand.values)
        value = MakeValueFor(random, modifiers, type);
    if (ReadsInOrder(meaning))
        return operand;

    // Multiplying a two-bit selector by 0x55 repeats it for all components: 2 gives 0xAA. The
    // check for a replicated swizzle below multiplies the lowest selector in the same way and
    // compares.
    operand.swizzle = isChosen(4) ? random() % 4 * 0x55 : uint8_t(random());
    operand.isScalar = isChosen(8);
    // Three sources can only repeat one component.
    const bool isReplicated = operand.swizzle % 4 * 0x55u == operand.swizzle;
    operand.isReplicatedVector =
        !operand.isScalar && isChosen(4) && (!meaning.HasThreeSources() || isReplicated);
    // A scalar can be any channel. A repeated vector starts at a vertex, so at width 8 it is
    // element 0 or 4 and at width 4 it stays 0.
    if (operand.isScalar)
        operand.element = random() % width;
    else if (operand.isReplicatedVector && width == 8)
        operand.element = random() % 2 * kComponents;
    return operand;
}

SVariation VectorAluTest::MakeVariation(const SVectorMeaning& meaning) {
    const auto isChosen = [&](uint32_t oneOf) { return random() % oneOf == 0; };
    SVariation variation;
    for (uint32_t i = 0; i < meaning.meaning->sourceCount; ++i)
        variation.operands.push_back(MakeOperand(meaning, i));
    // A random mask can be empty; the result then has to keep its old value entirely.
    for (uint8_t& mask : variation.writeMasks)
        mask = isChosen(3) ? kAllChannels : random() & kAllChannels;
    variation.saturates = isChosen(4) && !meaning.meaning->Has(SAluMeaning::kIsNeverSaturated);
    // A select already uses the flag as its condition, so it is not predicated as well.
    variation.isPredicated = !meaning.IsSelect() && isChosen(2);
    variation.isInverted = isChosen(2);
    if (isChosen(2))
        variation.predicateSwizzle = random() % 4 * 0x55;
    variation.flag = random() % 2;
    variation.flags = random();
    // Vertices take part or not.
    constexpr uint32_t kChannels[] = {0xFF, 0xFF, 0x0F, 0xF0};
    // At width 4 the mask 0xF0 leaves no channel at all, and the run must then write nothing.
    variation.channels = kChannels[random() % std::size(kChannels)] & ((1u << width) - 1);
    return variation;
}

CHolder<CVorn4LIRInstruction> VectorAluTest::Make(
    const SVectorMeaning& meaning, const SVariation& variation) const {
    CVorn4CPALUInstruction* instruction;
    EXPECT_EQ(CVorn4CPALUInstruction::Create(const_cast<CLIRPool&>(pool), PlatformOf(generation),
                  meaning.opcode, width, 1, variation.isPredicated, instruction),
        kSuccess);
    for (uint32_t i = 0; i < variation.operands.size(); ++i) {
        const SOperand& operand = variation.operands[i];
        if (meaning.IsImmediate(i)) {
            instruction->SetImmediate(i - meaning.GetSource(i), operand.immediate);
            continue;
        }
        const uint32_t source = meaning.GetSource(i);
        // The register follows the operand and not its slot, so Run and Simplify can fill
        // registers without knowing which operands are immediates.
        const uint32_t reg = kFirstSource + 3 * i;
        instruction->SourceRegisters(source)[0] = reg;
        instruction->Source(source).swizzle = operand.swizzle;
        instruction->SetSourceNegate(source, operand.isNegated);
        instruction->SetSourceAbsolute(source, operand.isAbsolute);
        if (operand.isScalar)
            instruction->SetScalarSource(source, reg, operand.element);
        else if (operand.isReplicatedVector)
            instruction->SetReplicatedVectorSource(source, reg, operand.element);
        if (operand.isImmediate)
            instruction->SetSourceImmediate(source, operand.immediate);
    }
    for (uint32_t i = 0; i < instruction->GetDestinationCount(); ++i) {
        for (uint32_t part = 0; part < instruction->Destination(i).count; ++part)
            instruction->DestinationRegisters(i)[part] = kFirstResult + 5 * i + part;
        // Only destinations with a meaning get a mask from the variation; further ones just need
        // registers.
        if (i < meaning.meaning->results.size())
            instruction->Destination(i).writeMask = variation.writeMasks[i];
    }
    instruction->SetDestinationSaturate(0, variation.saturates);
    if (instruction->GetFixedSourceCount()) {
        instruction->FixedSourceRegister(0) = variation.flag;
        instruction->ReadSlots()[0].swizzle = variation.predicateSwizzle;
        instruction->SetPredicateInverse(variation.isInverted);
    }
    return CHolder<CVorn4LIRInstruction>(instruction);
}

uint32_t VectorAluTest::Expect(const SVectorMeaning& meaning, const SVariation& variation,
    uint32_t result, uint32_t channel) const {
    std::vector<SAluValue> sources;
    for (const SOperand& operand : variation.operands)
        sources.push_back({operand.Read(channel), operand.isAbsolute, operand.isNegated});
    if (meaning.IsDivision())
        std::swap(sources[0], sources[1]);
    // The modifiers are handed on with the raw values and not applied here, since the meaning
    // takes care of them. Saturation concerns the first result only.
    return meaning.meaning->results[result]({.sources = sources,
        .saturates = variation.saturates && result == 0,
        .predicate = variation.GetPredicate(channel),
        .isGeneration7 = generation != kGeneration6});
}

void VectorAluTest::Simplify(
    CHolder<CVorn4LIRInstruction>& instruction, const SVariation& variation) const {
    CVorn4RegImmedMap known;
    for (uint32_t i = 0; i < variation.operands.size(); ++i) {
        for (uint32_t component = 0; component < kComponents; ++component) {
            // Only the first vertex is entered, because the map knows one value for each component
            // of a register. The values must therefore repeat for the second vertex, which the
            // test sees to.
            if (variation.constants >> i & 1)
                known.InsertComponent(
                    kFirstSource + 3 * i, component, variation.operands[i].values[component]);
        }
    }
    // Without a use the first of two results would count as unread, and a product could be folded
    // although its high half is compared later.
    CVorn4SSAMappingTable table(200);
    // Somebody reads all results.
    table.AddUse(kFirstResult, instruction.get());
    CVorn4LIRInstruction* replacement;
    ASSERT_EQ(instruction->Simplify(replacement, table, known), kSuccess);
    if (replacement)
        instruction.reset(replacement);
}

void VectorAluTest::Run(const SVectorMeaning& meaning, const SVariation& variation) {
    CVectorEmission emission(generation, width);
    for (uint32_t i = 0; i < variation.operands.size(); ++i) {
        for (uint32_t channel = 0; channel < width; ++channel)
            emission.Set(kFirstSource + 3 * i, channel, variation.operands[i].values[channel]);
    }

    CHolder<CVorn4LIRInstruction> instruction = Make(meaning, variation);
    // What is not written keeps a value that lies elsewhere.
    instruction->AddPartialWriteSources();
    // The added sources stand at the end of the list, so they are counted back from there. Run
    // puts nothing into their registers; the comparison below only needs whatever they hold.
    const uint32_t added = instruction->GetAddedSourceCount();
    for (uint32_t i = 0; i < added; ++i) {
        instruction->SourceRegisters(instruction->GetSourceCount() - added + i)[0] =
            kFirstPrevious + 3 * i;
    }
    if (variation.constants) {
        ASSERT_NO_FATAL_FAILURE(Simplify(instruction, variation));
    }
    const uint32_t results = uint32_t(meaning.meaning->results.size());
    for (uint32_t i = 0; i < results; ++i) {
        for (uint32_t channel = 0; channel < width; ++channel)
            emission.Set(kFirstResult + 5 * i, channel, kUnwritten);
    }
    emission.machine.SetChannels(variation.channels);
    emission.machine.SetElement(eu::kFlag0, variation.flag, uint16_t(variation.flags));
    constexpr uint32_t kRoundToZero = 0x30;
    if (meaning.meaning->Has(SAluMeaning::kRoundsToZero))
        emission.machine.SetElement(eu::kControl, 0, kRoundToZero);
    ASSERT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{instruction.get()}));

    for (uint32_t channel = 0; channel < width; ++channel) {
        for (uint32_t i = 0; i < results; ++i) {
            const uint32_t result = emission.Get(kFirstResult + 5 * i, channel);
            const bool isWritten = variation.writeMasks[i] >> channel % kComponents & 1 &&
                                   (!variation.isPredicated || variation.GetPredicate(channel));
            SCOPED_TRACE(testing::Message() << "result " << i << ", channel " << channel);
            // Switched-off channels come first: they keep even the marker, whereas an enabled
            // channel that is masked or fails the predicate receives the old value from the other
            // register.
            if (!(variation.channels >> channel & 1)) {
                ASSERT_EQ(result, kUnwritten) << "is switched off";
            } else if (!isWritten) {
                ASSERT_EQ(result, emission.Get(kFirstPrevious + 3 * i, channel))
                    << "keeps its value";
            } else {
                const uint32_t expected = Expect(meaning, variation, i, channel);
                // Simplified arithmetic does not care for the sign of a zero.
                const bool areZeros = variation.constants &&
                                      meaning.meaning->resultType == EUType::F &&
                                      (expected << 1) == 0 && (result << 1) == 0;
                ASSERT_EQ(areZeros ? expected : result, expected);
                // Fold looks at the last result only, because a first result such as the high half
                // of a product is not folded.
                if (!variation.constants && i + 1 == results)
                    Fold(meaning, variation, channel, result);
            }
        }
    }
}

// The same values as constants give the same result, bit for bit.
void VectorAluTest::Fold(const SVectorMeaning& meaning, const SVariation& variation,
    uint32_t channel, uint32_t computed) {
    const uint32_t component = channel % kComponents;
    SVariation constant = variation;
    // A predicated instruction may keep its old value and so has no constant result.
    constant.isPredicated = false;
    // Only this component has known sources, so only it may be written.
    for (uint8_t& mask : constant.writeMasks)
        mask = uint8_t(1 << component);
    // The region is dropped here because Read on the original operand, below, has already resolved
    // it.
    for (SOperand& operand : constant.operands)
        operand.isScalar = operand.isReplicatedVector = false;
    const auto instruction = Make(meaning, constant);
    CVorn4RegImmedMap known;
    for (uint32_t i = 0; i < constant.operands.size(); ++i) {
        // The value is entered where the swizzle will look for it: with 0x1B component 1 is read
        // from component 2.
        known.InsertComponent(kFirstSource + 3 * i,
            constant.operands[i].swizzle >> 2 * component & 3, variation.operands[i].Read(channel));
    }
    // No use is entered, so the first of two results counts as unread and does not prevent
    // folding.
    CVorn4SSAMappingTable table(200);
    CVorn4LIRInstruction* replacement;
    ASSERT_EQ(instruction->Simplify(replacement, table, known), kSuccess);
    // Staying unfolded is allowed here; the test asks for at least one fold per opcode at the end.
    if (!replacement)
        return;
    const CHolder<CVorn4LIRInstruction> holder(replacement);
    ASSERT_TRUE(replacement->IsMoveImmediate());
    const uint32_t last = kFirstResult + 5 * (uint32_t(meaning.meaning->results.size()) - 1);
    ASSERT_EQ(replacement->DestinationRegisters(0)[0], last);
    ASSERT_EQ(replacement->Destination(0).GetEffectiveMask(), 1 << component);
    ASSERT_EQ(replacement->GetImmediate(0), computed) << "folded and computed differ";
    ASSERT_EQ(known.LookupComponent(last, component), computed);
    isFolded = true;
}

TEST_P(VectorAluTest, ComputesAndFoldsToWhatItMeans) {
    constexpr uint32_t kVariations = 60;
    for (const SVectorMeaning& meaning : MakeMeanings()) {
        if (!Exists(meaning))
            continue;
        isFolded = false;
        for (uint32_t i = 0; i < kVariations; ++i) {
            SCOPED_TRACE(testing::Message() << GetOpcodeName(meaning.opcode) << " " << i);
            ASSERT_NO_FATAL_FAILURE(Run(meaning, MakeVariation(meaning)));
        }
        // Selects fold when both values happen to be the same.
        EXPECT_TRUE(
            isFolded || meaning.IsSelect() || meaning.meaning->Has(SAluMeaning::kIsNotFolded))
            << GetOpcodeName(meaning.opcode);
    }
}

TEST_P(VectorAluTest, ComputesTheSameWhenSomeOperandsAreConstants) {
    constexpr uint32_t kVariations = 100;
    for (const SVectorMeaning& meaning : MakeMeanings()) {
        const uint32_t count = meaning.meaning->sourceCount;
        if (count < 2 || !Exists(meaning))
            continue;
        for (uint32_t i = 0; i < kVariations; ++i) {
            SCOPED_TRACE(testing::Message() << GetOpcodeName(meaning.opcode) << " " << i);
            SVariation variation = MakeVariation(meaning);
            // Never empty: two operands give 1 to 3, three give 1 to 7, so all of them may be
            // constant too.
            variation.constants = 1 + random() % ((1u << count) - 1);
            for (SOperand& operand : variation.operands) {
                // The packed word would no longer match new values, so both stay as drawn.
                if (operand.isImmediate && meaning.isPacked)
                    continue;
                // Constants are the same for all vertices.
                const bool isUniform = operand.isImmediate || random() % 2;
                // Copies reach back only to channels already handled: a uniform operand takes
                // value 0 everywhere, another lets channel 6 take value 2.
                for (uint32_t channel = 0; channel < 2 * kComponents; ++channel) {
                    uint32_t& value = operand.values[channel];
                    if (meaning.meaning->type == EUType::F)
                        value = MakeOrdinaryFloat(random);
                    value = operand.values[isUniform ? 0 : channel % kComponents];
                }
                // Keeps the immediate that Make uses equal to the values that Expect reads.
                operand.immediate = operand.values[0];
            }
            ASSERT_NO_FATAL_FAILURE(Run(meaning, variation));
        }
    }
}

} // namespace
} // namespace Dovr3D
