/*
 * Checks vector comparisons by running them on a simulated machine and holding the flag and
 * register they leave against a reference worked out in plain C++. One random SSource feeds both
 * sides: SetSource puts its values and modifiers into the emission and the instruction, while the
 * four-argument Holds computes the answer from the same data. Make comes first, since sources,
 * masks and partial write sources are set on the instruction it returns, and Run comes last. The
 * remaining tests run nothing: they look at the emitted thread control, at what Create accepts and
 * at the value numbering key.
 */
#include "dovr3d/compiler/lir/channel_parallel/comparison.h"

#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <random>

#include "dovr3d/compiler/lir/channel_parallel/vector_fixture.h"
#include "dovr3d/compiler/lir/comparisons.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/lir/vector_float.h"
#include "services/adapter_flag.h"
#include "simulator/eu/real.h"

namespace Dovr3D {
namespace {

using enum EParallelOpcode;
using CInstructions = std::vector<CVorn4LIRInstruction*>;

constexpr uint32_t kFirstSource = 20;
constexpr uint32_t kSecondSource = 23;
constexpr uint32_t kResult = 40;
constexpr uint32_t kPrevious = 51;
constexpr uint32_t kFlag = 1;
// Differs from kFlag, so the old flag bits reach the result only if the instruction really merges
// them in.
constexpr uint32_t kPreviousFlag = 0;

// One source as it is read.
struct SSource {
    // Holds one value for each channel of two vertices, so a width above 2 * kComponents would
    // read past the end.
    uint32_t values[2 * kComponents];
    uint8_t swizzle;
    bool isNegated;
    bool isAbsolute;

    uint32_t Read(uint32_t channel) const {
        const uint32_t component = channel % kComponents;
        // The swizzle has two bits for each component and selects within the channel's own vertex.
        // With swizzle 0x4E, channel 5 is component 1, whose bits select 3, so it reads values[5 -
        // 1 + 3], which is values[7].
        return values[channel - component + (swizzle >> 2 * component & 3)];
    }
};

// Modifiers are those of the type.
template <class T>
T Modify(const SSource& source, T value) {
    // The absolute value is taken before the negation, so a source with both modifiers gives minus
    // its magnitude. Holds uses int64_t here, where even the lowest 32-bit integer can be negated
    // without overflow.
    const T magnitude = source.isAbsolute && value < 0 ? -value : value;
    return source.isNegated ? -magnitude : magnitude;
}

// Uses fabs where Modify tests for less than zero, because that test misses -0 and NaN. Flush
// comes after the modifiers and before any comparison; 5 and 0x80000005 from MakeSource are
// denormals when read as floats.
float ReadFloat(const SSource& source, uint32_t channel) {
    const auto value = std::bit_cast<float>(source.Read(channel));
    const float magnitude = source.isAbsolute ? std::fabs(value) : value;
    return eu::Flush(source.isNegated ? -magnitude : magnitude);
}

// The reference answer for one channel. UCMP reads the raw bits and ignores modifiers, which is
// sound only because MakeSource never sets them for that opcode.
bool Holds(EParallelOpcode opcode, EComparison comparison, const SSource& a, const SSource& b,
    uint32_t channel) {
    if (opcode == UCMP)
        return Holds(comparison, a.Read(channel), b.Read(channel));
    if (opcode == ICMP) {
        return Holds(comparison, Modify<int64_t>(a, int32_t(a.Read(channel))),
            Modify<int64_t>(b, int32_t(b.Read(channel))));
    }
    // With FCMPN a NaN in the second source makes the answer true whatever the comparison is: 1
    // against 0x7FC00000 holds even for Less. A NaN in the first source alone is left to the
    // ordinary comparison.
    const float first = ReadFloat(a, channel), second = ReadFloat(b, channel);
    // It prefers its first source to what is no number.
    return (opcode == FCMPN && std::isnan(second)) || Holds(comparison, first, second);
}

class VectorComparisonTest : public VectorTest {
protected:
    // Builds a comparison with its registers and condition set and hands it over in a holder that
    // owns it. The check on Create is EXPECT_EQ because a fatal assertion can't be used in a
    // function that returns a value.
    CHolder<CVorn4CPComparisonInstruction> Make(
        EParallelOpcode opcode, EComparison comparison, bool hasResult = false) {
        CVorn4CPComparisonInstruction* instruction;
        EXPECT_EQ(CVorn4CPComparisonInstruction::Create(
                      pool, PlatformOf(generation), opcode, width, hasResult, instruction),
            kSuccess);
        instruction->SourceRegisters(0)[0] = kFirstSource;
        instruction->SourceRegisters(1)[0] = kSecondSource;
        instruction->FixedDestinationRegister(0) = kFlag;
        if (hasResult)
            instruction->DestinationRegisters(0)[0] = kResult;
        instruction->SetConditionalModifier(comparison);
        return CHolder<CVorn4CPComparisonInstruction>(instruction);
    }
    SSource MakeSource(EParallelOpcode opcode) {
        // These patterns mean something different to each opcode: 0xFFFFFFFF is a NaN for FCMP, -1
        // for ICMP and the largest value for UCMP.
        constexpr uint32_t kValues[] = {
            0, 0x3F800000, 0xBF800000, 0x40000000, 0x7FC00000, 0xFFFFFFFF, 5, 0x80000005};
        SSource source = {.values = {},
            .swizzle = uint8_t(random()),
            .isNegated = opcode != UCMP && random() % 4 == 0,
            .isAbsolute = opcode != UCMP && random() % 4 == 0};
        for (uint32_t& value : source.values)
            value = kValues[random() % std::size(kValues)];
        return source;
    }
    // The modifiers go on the instruction but the register gets the unmodified values, so applying
    // swizzle, negation and absolute value is left to the code under test.
    static void SetSource(CVorn4LIRInstruction& instruction, uint32_t index, const SSource& source,
        CVectorEmission& emission) {
        instruction.Source(index).swizzle = source.swizzle;
        instruction.SetSourceNegate(index, source.isNegated);
        instruction.SetSourceAbsolute(index, source.isAbsolute);
        for (uint32_t channel = 0; channel < emission.GetWidth(); ++channel)
            emission.Set(index ? kSecondSource : kFirstSource, channel, source.values[channel]);
    }

    // The seed is fixed and each test gets a new fixture, so a failing case comes back with the
    // same index. An added draw changes the cases that follow it.
    std::mt19937 random{15112};
};

INSTANTIATE_TEST_SUITE_P(Platforms, VectorComparisonTest,
    testing::Combine(testing::Values(kGeneration6, kGeneration7, kGeneration7_5), kWidths));

TEST_P(VectorComparisonTest, WritesAFlagAndARegister) {
    for (const EParallelOpcode opcode : {FCMP, FCMPN, ICMP, UCMP}) {
        for (uint32_t i = 0; i < 60; ++i) {
            const EComparison comparison = kComparisons[i % std::size(kComparisons)];
            SCOPED_TRACE(testing::Message() << GetOpcodeName(opcode) << " " << i);
            CVectorEmission emission(generation, width);
            const bool hasResult = random() % 2;
            const auto instruction = Make(opcode, comparison, hasResult);
            const SSource sources[] = {MakeSource(opcode), MakeSource(opcode)};
            SetSource(*instruction, 0, sources[0], emission);
            SetSource(*instruction, 1, sources[1], emission);
            // Two of three rounds compare all components. The third takes a random mask, which may
            // be 0, and then nothing but the previous values may come out.
            const uint8_t mask = i % 3 ? kAllChannels : random() & kAllChannels;
            for (SWrittenSlot& slot : instruction->WrittenSlots())
                slot.writeMask = mask;
            // What is not compared keeps its values, which lie elsewhere.
            instruction->AddPartialWriteSources();
            // The masks must be set before the call above, which decides from them what to add. It
            // need not add a flag or a register, so both counts are asked before a number is
            // given.
            if (instruction->GetAddedFixedSourceCount())
                instruction->SetAddedFixedSourceRegister(0, kPreviousFlag);
            // Index 2 follows the two compared sources.
            if (instruction->GetAddedSourceCount())
                instruction->SourceRegisters(2)[0] = kPrevious;
            const auto previousFlags = uint16_t(random());
            emission.machine.SetElement(eu::kFlag0, kPreviousFlag, previousFlags);

            ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
            const auto flags = emission.machine.GetElement<uint16_t>(eu::kFlag0, kFlag);
            for (uint32_t channel = 0; channel < width; ++channel) {
                const bool isCompared = mask >> channel % kComponents & 1;
                const bool holds = Holds(opcode, comparison, sources[0], sources[1], channel);
                // The shift and mask at the end belong to the previous flags only, since the
                // conditional binds more weakly. With mask 0x5, channel 6 is component 2 and has
                // the new answer, while channel 5 keeps bit 5 of previousFlags.
                ASSERT_EQ(flags >> channel & 1,
                    isCompared ? uint32_t{holds} : uint32_t{previousFlags} >> channel & 1);
                if (hasResult) {
                    ASSERT_EQ(emission.Get(kResult, channel),
                        isCompared ? holds ? ~0u : 0 : emission.Get(kPrevious, channel));
                }
            }
        }
    }
}

TEST_P(VectorComparisonTest, StaysTheSameWhenASourceIsConstant) {
    // These need few mantissa bits (2.5 is 1.25 times 2, -3 is -1.5 times 2), so four different
    // ones can still be packed into one vector immediate.
    constexpr float kPackable[] = {1, 2.5f, 0, -3};
    for (const EParallelOpcode opcode : {FCMP, FCMPN, ICMP, UCMP}) {
        for (uint32_t i = 0; i < 60; ++i) {
            const EComparison comparison = kComparisons[i % std::size(kComparisons)];
            SCOPED_TRACE(testing::Message() << GetOpcodeName(opcode) << " " << i);
            CVectorEmission emission(generation, width);
            const auto instruction = Make(opcode, comparison);
            SSource sources[] = {MakeSource(opcode), MakeSource(opcode)};
            const uint32_t constant = random() % 2;
            const bool isUniform = random() % 2;
            CVorn4RegImmedMap known;
            for (uint32_t channel = 0; channel < 2 * kComponents; ++channel) {
                const uint32_t component = channel % kComponents;
                sources[constant].values[channel] =
                    std::bit_cast<uint32_t>(kPackable[isUniform ? 1 : component]);
                // The map knows a register by component, not by channel, so the first vertex is
                // enough. The loop gives the second vertex the same values, otherwise the register
                // would not be constant.
                if (channel < kComponents)
                    known.InsertComponent(constant ? kSecondSource : kFirstSource, component,
                        sources[constant].values[channel]);
            }
            SetSource(*instruction, 0, sources[0], emission);
            SetSource(*instruction, 1, sources[1], emission);

            CVorn4SSAMappingTable table(100);
            CVorn4LIRInstruction* replacement;
            // A null replacement means that Simplify has changed the instruction in place, so the
            // same object is run below.
            ASSERT_EQ(instruction->Simplify(replacement, table, known), kSuccess);
            EXPECT_EQ(replacement, nullptr);
            const uint8_t swizzle = sources[constant].swizzle;
            // Multiplying by 0x55 repeats the lowest selection in all four places. Swizzle 0xAA
            // gives 2 * 0x55 = 0xAA and so reads one component throughout; 0xE4 gives 0 and does
            // not.
            const bool isOneValue = isUniform || swizzle == swizzle % 4 * 0x55;
            // The immediate is expected in source 1 even if source 0 was the constant, so the
            // sources may have been exchanged. FCMP takes four different values, ICMP and UCMP
            // need a single one, and FCMPN keeps its register.
            EXPECT_EQ(
                instruction->IsImmediate(1), opcode == FCMP || (opcode != FCMPN && isOneValue));
            ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
            const auto flags = emission.machine.GetElement<uint16_t>(eu::kFlag0, kFlag);
            // The reference keeps the original order of the sources. An exchange must therefore
            // turn the comparison round as well: 2.5 < x has to become x > 2.5.
            for (uint32_t channel = 0; channel < width; ++channel) {
                ASSERT_EQ(flags >> channel & 1,
                    Holds(opcode, comparison, sources[0], sources[1], channel));
            }
        }
    }
}

TEST_P(VectorComparisonTest, LetsOtherThreadsRunWhenItWritesNoRegister) {
    for (const bool hasResult : {false, true}) {
        CVectorEmission emission(generation, width, {EAdapterFlag::SwitchOnNullCompare});
        std::vector<SEUInstruction> code;
        const auto instruction = Make(ICMP, EComparison::Less, hasResult);
        // The code is only emitted and never run, so the source registers need no values.
        ASSERT_EQ(emission.Emit(CInstructions{instruction.get()}, code), kSuccess);
        ASSERT_EQ(code.size(), 1u);
        EXPECT_EQ(code[0].Get<EUThreadControl>(EUField::kThreadControl),
            hasResult ? EUThreadControl::Normal : EUThreadControl::Switch);
    }
}

TEST(VectorComparison, IsMadeForItsOpcodesOnly) {
    const struct {
        uint32_t generation;
        EParallelOpcode opcode;
        // A generation outside the supported range gives kOutOfMemory, a wrong opcode on a
        // supported one kInvalidRequest. DCMP is refused because CVorn7CPComparisonDPInstruction
        // takes it.
        uint32_t result;
    } kCases[] = {
        {kGeneration5_75, FCMP, kOutOfMemory},
        {kGeneration6, FCMP, kSuccess},
        {kLastCompilerGeneration, VFCMP, kSuccess},
        {12, FCMP, kOutOfMemory},
        {kGeneration7, DCMP, kInvalidRequest},
        {kGeneration7, FADD, kInvalidRequest},
    };
    CLIRPool pool;
    for (const auto& test : kCases) {
        CVorn4CPComparisonInstruction* instruction;
        EXPECT_EQ(CVorn4CPComparisonInstruction::Create(
                      pool, PlatformOf(test.generation), test.opcode, 8, false, instruction),
            test.result);
        // The pointer is not initialized above, so this also requires Create to set it to null
        // when it fails. The release below then gets that null.
        EXPECT_EQ(instruction != nullptr, test.result == kSuccess);
        SafeReleaseToPool(instruction);
    }
}

TEST(VectorComparison, HasTheSameKeyAsItsTwins) {
    CLIRPool pool;
    const auto getKey = [&](auto change) {
        CVorn4CPComparisonInstruction* instruction;
        EXPECT_EQ(CVorn4CPComparisonInstruction::Create(
                      pool, PlatformOf(kGeneration7), FCMP, 8, false, instruction),
            kSuccess);
        const CHolder<CVorn4CPComparisonInstruction> holder(instruction);
        instruction->SourceRegisters(0)[0] = kFirstSource;
        change(*instruction);
        // All bytes of the key are compared, including those the call might leave alone, so it
        // starts out from {} each time.
        SVorn4CPComparisonValueNumberingHashKey key{};
        EXPECT_EQ(instruction->GetValueNumberingHashKey(key), kSuccess);
        const auto* bytes = reinterpret_cast<const char*>(&key);
        return std::string(bytes, sizeof(key));
    };
    const std::string plain = getKey([](auto&) {});
    // None asks for no change.
    EXPECT_EQ(plain, getKey([](auto& twin) { twin.SetConditionalModifier(EComparison::None); }));
    // The number of the flag written is no part of the key: two comparisons that differ only in
    // where the answer goes compute the same value.
    EXPECT_EQ(plain, getKey([](auto& twin) { twin.FixedDestinationRegister(0) = 1; }));
    EXPECT_NE(plain, getKey([](auto& other) { other.SetConditionalModifier(EComparison::Less); }));
    EXPECT_NE(plain, getKey([](auto& other) { other.Source(0).swizzle = 0; }));
    EXPECT_NE(plain, getKey([](auto& other) { other.SetSourceNegate(1, true); }));
    EXPECT_NE(plain, getKey([](auto& other) { other.SetSourceImmediate(1, 0); }));
    // The live mask does belong to the key, although it changes no source and no condition.
    EXPECT_NE(plain, getKey([](auto& other) { other.WrittenSlots()[0].liveMask = 1; }));
}

} // namespace
} // namespace Dovr3D
