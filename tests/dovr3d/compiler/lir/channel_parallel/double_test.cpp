// Doubles on vectors: a register has two for each vertex, in x and y and in z and w.
#include <gmock/gmock.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <random>

#include "dovr3d/compiler/lir/channel_parallel/double_alu.h"
#include "dovr3d/compiler/lir/channel_parallel/double_comparison.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_fixture.h"
#include "dovr3d/compiler/lir/comparisons.h"
#include "simulator/eu/real.h"

namespace Dovr3D {
namespace {

using enum EParallelOpcode;
using CInstructions = std::vector<CVorn4LIRInstruction*>;

// Source n lies at kFirstSource + 3 * n, so the three sources are at 20, 23 and 26. FillRegisters,
// SetSource and Read all rely on this spacing.
constexpr uint32_t kFirstSource = 20;
constexpr uint32_t kResult = 40;
constexpr uint32_t kTemporary = 45;
constexpr uint32_t kPrevious = 51;
constexpr uint32_t kFlag = 1;
// Fills the result register before the run, so that a channel that is off can be seen to have kept
// it.
constexpr uint32_t kUnwritten = 0xABABABAB;

// As pairs of components these read xy xy, zw zw and zw xy. Both halves of a double stay together
// and in order, as a swizzle that split them would select no double at all.
constexpr uint8_t kFirstTwice = 0x44, kSecondTwice = 0xEE, kExchanged = 0x4E;

class VectorDoubleTest : public VectorTest {
protected:
    static constexpr uint32_t kMostSources = 3;

    struct SSource {
        uint8_t swizzle = kIdentitySwizzle;
        bool isNegated = false;
        bool isAbsolute = false;
    };

    // Must run before the instruction, and before a test puts its own 32-bit values into a source.
    // It also chooses the active channels, which CheckUntouched needs later.
    void FillRegisters(CVectorEmission& emission) {
        // The list has both zeros, a denormal (1e-310), values outside the signed 32-bit range
        // (5e9, -3e9) and one beyond the range of a float (1e300).
        constexpr double kValues[] = {0, -0.0, 1, -1, 0.5, 2.75, -1e10, 5e9, 1e300, 1e-310, -3e9};
        for (uint32_t source = 0; source < kMostSources; ++source) {
            for (uint32_t number = 0; number < width / 2; ++number)
                SetDouble(emission, kFirstSource + 3 * source, number,
                    kValues[random() % std::size(kValues)]);
        }
        for (uint32_t channel = 0; channel < width; ++channel)
            emission.Set(kResult, channel, kUnwritten);
        // Vertices are turned on or off whole, so a double is never half active. With a width of
        // 4, 0xF0 is cut to 0, and then no channel may be written.
        constexpr uint32_t kChannels[] = {0xFF, 0x0F, 0xF0};
        channels = kChannels[random() % std::size(kChannels)] & ((1u << width) - 1);
        emission.machine.SetChannels(channels);
    }
    SSource MakeSource() {
        constexpr uint8_t kSwizzles[] = {kIdentitySwizzle, kFirstTwice, kSecondTwice, kExchanged};
        return {kSwizzles[random() % std::size(kSwizzles)], random() % 4 == 0, random() % 4 == 0};
    }
    // Sets the register and modifiers only. The values come from FillRegisters or from the test
    // itself.
    static void SetSource(
        CVorn4LIRInstruction& instruction, uint32_t index, const SSource& source) {
        instruction.SourceRegisters(index)[0] = kFirstSource + 3 * index;
        instruction.Source(index).swizzle = source.swizzle;
        instruction.SetSourceNegate(index, source.isNegated);
        instruction.SetSourceAbsolute(index, source.isAbsolute);
    }
    static void SetResults(CVorn4LIRInstruction& instruction, uint8_t mask) {
        instruction.DestinationRegisters(0)[0] = kResult;
        // The mask has to be in place before AddPartialWriteSources, which adds a source for the
        // components left out.
        instruction.Destination(0).writeMask = mask;
        if (instruction.GetDestinationCount() > 1)
            instruction.DestinationRegisters(1)[0] = kTemporary;
        if (instruction.GetFixedDestinationCount())
            instruction.FixedDestinationRegister(0) = kFlag;
        instruction.AddPartialWriteSources();
        // The added source is the last one, and its index depends on how many sources the opcode
        // has, so it is found from the count.
        if (instruction.GetAddedSourceCount())
            instruction.SourceRegisters(instruction.GetSourceCount() - 1)[0] = kPrevious;
    }

    // The low half goes to the even channel and the high half to the odd one. For 1.0 as number 1,
    // channel 2 gets 0 and channel 3 gets 0x3FF00000.
    static void SetDouble(CVectorEmission& emission, uint32_t reg, uint32_t number, double value) {
        const auto bits = std::bit_cast<uint64_t>(value);
        emission.Set(reg, 2 * number, uint32_t(bits));
        emission.Set(reg, 2 * number + 1, uint32_t(bits >> 32));
    }
    static double GetDouble(const CVectorEmission& emission, uint32_t reg, uint32_t number) {
        // The high half is widened before the shift, since shifting a 32-bit value by 32 is
        // undefined.
        return std::bit_cast<double>(
            uint64_t{emission.Get(reg, 2 * number + 1)} << 32 | emission.Get(reg, 2 * number));
    }
    // Absolute value comes before negation. std::abs also clears the sign of -0.0, which counts
    // where results are compared bit by bit.
    template <class T>
    static T Modify(const SSource& source, T value) {
        const T magnitude = source.isAbsolute ? std::abs(value) : value;
        return source.isNegated ? -magnitude : magnitude;
    }
    static double Read(
        const CVectorEmission& emission, uint32_t index, const SSource& source, uint32_t number) {
        // Of each pair of selections the first is enough: x gives 0 and z gives 2 / 2 = 1. With
        // kExchanged (0x4E), number 2 selects 1 and reads double 3, and number 3 selects 0 and
        // reads double 2.
        const uint32_t selected = (source.swizzle >> 4 * (number % 2) & 3) / 2;
        return Modify(
            source, GetDouble(emission, kFirstSource + 3 * index, number / 2 * 2 + selected));
    }

    // Channels that are off and components that are not written.
    bool CheckUntouched(const CVectorEmission& emission, uint8_t mask, uint32_t channel) const {
        const uint32_t result = emission.Get(kResult, channel);
        const bool isActive = channels >> channel & 1;
        const bool isWritten = mask >> channel % kComponents & 1;
        // An inactive channel must keep what was in the result register, even if its component is
        // in the mask. An active one outside the mask must instead have the value of kPrevious,
        // because the instruction copies it over.
        if (!isActive) {
            EXPECT_EQ(result, kUnwritten) << "channel " << channel;
        } else if (!isWritten) {
            EXPECT_EQ(result, emission.Get(kPrevious, channel)) << "channel " << channel;
        }
        // True means that the channel has no computed value, and the callers then skip their own
        // check.
        return !isActive || !isWritten;
    }

    std::mt19937 random{15107};
    // Stays 0 until FillRegisters runs, and CheckUntouched would then take every channel for
    // inactive.
    uint32_t channels = 0;
};

INSTANTIATE_TEST_SUITE_P(Platforms, VectorDoubleTest,
    testing::Combine(testing::Values(kGeneration7, kGeneration7_5), kWidths));

TEST_P(VectorDoubleTest, ComputesOnEachVertex) {
    using CFunction = std::function<double(double, double, double)>;
    // All functions take three doubles so that one loop serves them all; those with fewer sources
    // ignore the rest. DMAD is held against std::fma, which rounds once, where a * b + c could
    // round twice.
    const struct {
        EParallelOpcode opcode;
        uint32_t sourceCount;
        CFunction function;
    } kOperations[] = {
        {DMOV, 1, [](double a, double, double) { return a; }},
        {DADD, 2, [](double a, double b, double) { return a + b; }},
        {DMUL, 2, [](double a, double b, double) { return a * b; }},
        {DMAD, 3, [](double a, double b, double c) { return std::fma(a, b, c); }},
        {DMIN, 2, [](double a, double b, double) { return eu::Minimum(a, b, true); }},
        {DMAX, 2, [](double a, double b, double) { return eu::Maximum(a, b, true); }},
    };
    for (const auto& operation : kOperations) {
        for (uint32_t i = 0; i < 60; ++i) {
            SCOPED_TRACE(testing::Message() << GetOpcodeName(operation.opcode) << " " << i);
            CVectorEmission emission(generation, width);
            FillRegisters(emission);
            CVorn7CPALUDPInstruction* instruction;
            ASSERT_EQ(CVorn7CPALUDPInstruction::Create(
                          pool, PlatformOf(generation), operation.opcode, width, 1, instruction),
                kSuccess);
            const CHolder<CVorn7CPALUDPInstruction> holder(instruction);
            SSource sources[kMostSources];
            // The sources are kept as well as set, because Read needs the same swizzle and
            // modifiers to find the expected value.
            for (uint32_t source = 0; source < operation.sourceCount; ++source)
                SetSource(*instruction, source, sources[source] = MakeSource());
            const bool saturates = random() % 4 == 0;
            // Only whole doubles are written: the first, the second or both of each vertex.
            const uint8_t mask = std::array{0x3, 0xC, 0xF}[i % 3];
            instruction->SetDestinationSaturate(0, saturates);
            SetResults(*instruction, mask);
            ASSERT_TRUE(emission.Run(CInstructions{instruction}));

            for (uint32_t number = 0; number < width / 2; ++number) {
                // The odd channel is the high half. Its answer can be dropped, since masks and
                // active channels cover both halves or neither, and the low half decides below.
                CheckUntouched(emission, mask, 2 * number + 1);
                if (CheckUntouched(emission, mask, 2 * number))
                    continue;
                double expected = operation.function(Read(emission, 0, sources[0], number),
                    Read(emission, 1, sources[1], number), Read(emission, 2, sources[2], number));
                // A zero is left alone and so keeps its sign. Otherwise 2.75 becomes 1 and -1
                // becomes +0.
                if (saturates && expected != 0)
                    expected = std::clamp(expected, 0.0, 1.0);
                // Compares bits, as 0.0 == -0.0 would hide a wrong sign.
                ASSERT_EQ(std::bit_cast<uint64_t>(GetDouble(emission, kResult, number)),
                    std::bit_cast<uint64_t>(expected));
            }
        }
    }
}

TEST_P(VectorDoubleTest, ChoosesByTheConditionOfEachVertex) {
    for (uint32_t i = 0; i < 60; ++i) {
        CVectorEmission emission(generation, width);
        FillRegisters(emission);
        CVorn7CPALUDPInstruction* instruction;
        ASSERT_EQ(CVorn7CPALUDPInstruction::Create(
                      pool, PlatformOf(generation), DMOVC, width, 1, instruction),
            kSuccess);
        const CHolder<CVorn7CPALUDPInstruction> holder(instruction);
        const uint8_t mask = std::array{0x3, 0xC, 0xF}[i % 3];
        // The condition is 32 bits wide, so its swizzle may be any byte and need not keep pairs
        // together.
        const SSource condition = {.swizzle = uint8_t(random())};
        const SSource values[] = {MakeSource(), MakeSource()};
        SetSource(*instruction, 0, condition);
        SetSource(*instruction, 1, values[0]);
        SetSource(*instruction, 2, values[1]);
        SetResults(*instruction, mask);
        // Replaces the doubles that FillRegisters put into source 0. A true condition is
        // 0x80000000, which would be -0 as a float, so the choice has to look at the bits and not
        // at a float value.
        for (uint32_t channel = 0; channel < width; ++channel)
            emission.Set(kFirstSource, channel, uint32_t(random() % 2) << 31);
        ASSERT_TRUE(emission.Run(CInstructions{instruction}));

        for (uint32_t number = 0; number < width / 2; ++number) {
            if (CheckUntouched(emission, mask, 2 * number))
                continue;
            // The first double of a vertex uses the first selection and the second double the
            // second, not the third. With swizzle 0x0D, number 0 looks at y and number 1 at w.
            const uint32_t selected = condition.swizzle >> 2 * (number % 2) & 3;
            const uint32_t source =
                emission.Get(kFirstSource, number / 2 * kComponents + selected) ? 1 : 2;
            // The value sources are 1 and 2 but lie in values[0] and values[1], hence the
            // subtraction.
            ASSERT_EQ(GetDouble(emission, kResult, number),
                Read(emission, source, values[source - 1], number));
        }
    }
}

TEST_P(VectorDoubleTest, ConvertsFromAndTo32Bits) {
    const auto toFloat = [](double value) { return std::bit_cast<uint32_t>(float(value)); };
    // The range is tested first because an out-of-range cast is undefined in C++. Everything
    // outside gives 0x80000000, so 5e9 and -3e9 have the same answer.
    const auto toSigned = [](double value) -> uint32_t {
        return std::fabs(value) < 0x1p31 ? uint32_t(int32_t(value)) : 0x80000000;
    };
    // Goes through 64 bits and keeps the low 32, so values wrap: -1 gives 0xFFFFFFFF and 5e9 gives
    // 705032704. From 2^63 on the answer is 0.
    const auto toUnsigned = [](double value) -> uint32_t {
        return std::fabs(value) < 0x1p63 ? uint32_t(int64_t(value)) : 0;
    };
    // Each row has either narrow or widen. The other is an empty function, which tests as false
    // and so tells the direction.
    const struct {
        EParallelOpcode opcode;
        std::function<uint32_t(double)> narrow;
        std::function<double(uint32_t)> widen;
    } kConversions[] = {
        {DTOF, toFloat, {}},
        {DTOU, toUnsigned, {}},
        {DTOI, toSigned, {}},
        {FTOD, {}, [](uint32_t bits) { return double(std::bit_cast<float>(bits)); }},
        {UTOD, {}, [](uint32_t bits) { return double(bits); }},
        {ITOD, {}, [](uint32_t bits) { return double(int32_t(bits)); }},
    };
    for (const auto& conversion : kConversions) {
        for (uint32_t i = 0; i < 60; ++i) {
            SCOPED_TRACE(testing::Message() << GetOpcodeName(conversion.opcode) << " " << i);
            CVectorEmission emission(generation, width);
            FillRegisters(emission);
            CVorn7CPALUDPInstruction* instruction;
            ASSERT_EQ(CVorn7CPALUDPInstruction::Create(
                          pool, PlatformOf(generation), conversion.opcode, width, 1, instruction),
                kSuccess);
            const CHolder<CVorn7CPALUDPInstruction> holder(instruction);
            SSource source = MakeSource();
            // Adding 1 after the remainder keeps the mask from being empty. A narrow result fits
            // one component, so any other mask will do.
            uint8_t mask = uint8_t(1 + random() % kAllChannels);
            // When widening, the source is 32 bits wide and takes any swizzle, while the mask must
            // again cover whole doubles.
            if (conversion.widen) {
                source = {.swizzle = uint8_t(random())};
                mask = std::array{0x3, 0xC, 0xF}[i % 3];
                constexpr uint32_t kValues[] = {0, 1, 0x3F800000, 0xC1200000, 0xFFFFFFFE};
                for (uint32_t channel = 0; channel < width; ++channel)
                    emission.Set(kFirstSource, channel, kValues[random() % 4]);
            }
            SetSource(*instruction, 0, source);
            SetResults(*instruction, mask);
            ASSERT_TRUE(emission.Run(CInstructions{instruction}));

            for (uint32_t channel = 0; channel < width; ++channel) {
                if (CheckUntouched(emission, mask, channel))
                    continue;
                const uint32_t vertex = channel / kComponents;
                const uint32_t component = channel % kComponents;
                if (conversion.widen) {
                    // Both halves of a result come from one selection, the first for x and y and
                    // the second for z and w. The two channels of a double therefore check the
                    // same value.
                    const uint32_t selected = source.swizzle >> 2 * (component / 2) & 3;
                    ASSERT_EQ(GetDouble(emission, kResult, channel / 2),
                        conversion.widen(
                            emission.Get(kFirstSource, vertex * kComponents + selected)));
                } else {
                    // The first component written has the first double.
                    const bool isFirst = !(mask & ((1u << component) - 1));
                    // With mask 0xA, y is the first component written and gets the first double,
                    // and w gets the second. With 0xF, x gets the first and y, z and w all get the
                    // second.
                    ASSERT_EQ(emission.Get(kResult, channel),
                        conversion.narrow(
                            Read(emission, 0, source, 2 * vertex + (isFirst ? 0 : 1))));
                }
            }
        }
    }
}

TEST_P(VectorDoubleTest, SaturatesConversions) {
    const struct {
        EParallelOpcode opcode;
        // 1e20 is above all three ranges, so each answer is the top of its range. Without
        // saturation DTOU would give 0 and DTOI 0x80000000, as in the test before.
        uint32_t expected;
    } kCases[] = {{DTOF, std::bit_cast<uint32_t>(1.0f)}, {DTOU, 0xFFFFFFFF}, {DTOI, 0x7FFFFFFF}};
    for (const auto& test : kCases) {
        CVectorEmission emission(generation, width);
        CVorn7CPALUDPInstruction* instruction;
        ASSERT_EQ(CVorn7CPALUDPInstruction::Create(
                      pool, PlatformOf(generation), test.opcode, width, 1, instruction),
            kSuccess);
        const CHolder<CVorn7CPALUDPInstruction> holder(instruction);
        SetDouble(emission, kFirstSource, 0, 1e20);
        // The default source reads x and y unchanged, which is where the 1e20 lies. With mask 1
        // only channel 0 has a result to look at.
        SetSource(*instruction, 0, {});
        instruction->SetDestinationSaturate(0, true);
        SetResults(*instruction, 1);
        ASSERT_TRUE(emission.Run(CInstructions{instruction}));
        EXPECT_EQ(emission.Get(kResult, 0), test.expected) << GetOpcodeName(test.opcode);
    }
}

TEST_P(VectorDoubleTest, ComparesEachVertex) {
    for (uint32_t i = 0; i < 90; ++i) {
        const EComparison comparison = kComparisons[i % std::size(kComparisons)];
        CVectorEmission emission(generation, width);
        FillRegisters(emission);
        CVorn7CPComparisonDPInstruction* instruction;
        ASSERT_EQ(CVorn7CPComparisonDPInstruction::Create(
                      pool, PlatformOf(generation), DCMP, width, 1, instruction),
            kSuccess);
        const CHolder<CVorn7CPComparisonDPInstruction> holder(instruction);
        instruction->SetConditionalModifier(comparison);
        const SSource sources[] = {MakeSource(), MakeSource()};
        SetSource(*instruction, 0, sources[0]);
        SetSource(*instruction, 1, sources[1]);
        // The answer for a double is 32 bits wide and not 64, so 0x3 already holds the answers for
        // both doubles of a vertex.
        const uint8_t mask = i % 2 ? 0x3 : 0xF;
        SetResults(*instruction, mask);
        ASSERT_TRUE(emission.Run(CInstructions{instruction}));
        for (uint32_t channel = 0; channel < width; ++channel) {
            if (CheckUntouched(emission, mask, channel))
                continue;
            // x and z have the answer for the first double.
            const uint32_t number = channel / kComponents * 2 + channel % 2;
            // Channel 6 is z of the second vertex and gives number 6 / 4 * 2 + 0 = 2, the same as
            // channel 4. Channel 7 gives 3.
            const bool holds = Holds(comparison, Read(emission, 0, sources[0], number),
                Read(emission, 1, sources[1], number));
            ASSERT_EQ(emission.Get(kResult, channel), holds ? ~0u : 0) << "channel " << channel;
        }
    }
}

// Once for a kernel, however many instructions need it.
TEST_P(VectorDoubleTest, SwitchesTheControlRegisterOnce) {
    CVectorEmission emission(generation, width);
    // The holders own the instructions and must outlive the emission, because the list below has
    // plain pointers only.
    std::vector<CHolder<CVorn4LIRInstruction>> instructions;
    // The conversion comes first on purpose: if it needed the switch, the Or would appear before
    // its code.
    for (const EParallelOpcode opcode : {DTOF, DADD, DMUL}) {
        CVorn7CPALUDPInstruction* instruction;
        ASSERT_EQ(CVorn7CPALUDPInstruction::Create(
                      pool, PlatformOf(generation), opcode, width, 1, instruction),
            kSuccess);
        instructions.emplace_back(instruction);
    }
    CInstructions all;
    for (const auto& instruction : instructions)
        all.push_back(instruction.get());
    std::vector<SEUInstruction> code;
    ASSERT_EQ(emission.Emit(all, code), kSuccess);
    // Takes any Or for the switch, so this works only while none of the three opcodes emits an Or
    // of its own.
    const auto isSwitch = [](const SEUInstruction& instruction) {
        return instruction.Get<EUOpcode>(EUField::kOpcode) == EUOpcode::Or;
    };
    EXPECT_EQ(std::count_if(code.begin(), code.end(), isSwitch), 1);
    // Index 2 counts on DTOF taking exactly two machine instructions, with the switch right before
    // the code of DADD. If the conversion gets longer or shorter, the index has to follow.
    EXPECT_TRUE(isSwitch(code[2])) << "conversions do without";
}

TEST(VectorDoubles, ExistFromGeneration7On) {
    CLIRPool pool;
    // Checks on every call that there is an instruction exactly when the result is a success. The
    // release also runs after a failure, with null.
    const auto create = [&](uint32_t generation, EParallelOpcode opcode) {
        CVorn7CPALUDPInstruction* instruction;
        const uint32_t result = CVorn7CPALUDPInstruction::Create(
            pool, PlatformOf(generation), opcode, 8, 1, instruction);
        EXPECT_EQ(instruction != nullptr, Succeeded(result));
        SafeReleaseToPool(instruction);
        return result;
    };
    // An unsupported generation gives kInvalidRequest here, unlike CVorn4CPComparisonInstruction,
    // which answers kOutOfMemory.
    EXPECT_EQ(create(kGeneration6, DADD), kInvalidRequest);
    EXPECT_EQ(create(kLastCompilerGeneration, DADD), kSuccess);
    // DCMP is a double operation too, but it has its own class, and that class refuses generation
    // 6 in the same way below.
    for (const EParallelOpcode opcode : {DDIV, DRCP, DCMP, FADD})
        EXPECT_EQ(create(kGeneration7, opcode), kInvalidRequest);
    CVorn7CPComparisonDPInstruction* comparison;
    EXPECT_EQ(CVorn7CPComparisonDPInstruction::Create(
                  pool, PlatformOf(kGeneration6), DCMP, 8, 1, comparison),
        kInvalidRequest);
    EXPECT_EQ(comparison, nullptr);
}

} // namespace
} // namespace Dovr3D
