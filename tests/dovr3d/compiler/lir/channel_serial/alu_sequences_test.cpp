// Arithmetic that looks at several channels, writes elsewhere than into its own registers or takes
// a sequence of native instructions.
#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_serial/alu_fixture.h"
#include "dovr3d/compiler/lir/channel_serial/alu_vorn7.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"

namespace Dovr3D {
namespace {

using enum EAluOpcode;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;
using CInstructions = std::vector<CVorn4LIRInstruction*>;

constexpr uint32_t kWidths[] = {8, 16};

class AluSequenceTest : public AluTest {
protected:
    // The value of destination `result` in each channel.
    template <class T>
    static std::vector<T> Get(const CEmission& emission, uint32_t result = 0) {
        // At width 16 this reads on into the next register, which is right because NumberRegisters
        // places the halves of a result side by side.
        return emission.machine.Get<T>(eu::R(kFirstResult + 2 * result), emission.GetWidth());
    }
    // Emits without running. Tests count first and then run the same instruction, so emission has
    // to leave it as it was.
    static size_t CountNative(CEmission& emission, const CInstructions& instructions) {
        std::vector<SEUInstruction> code;
        EXPECT_EQ(emission.Emit(instructions, code), kSuccess);
        return code.size();
    }
};

INSTANTIATE_TEST_SUITE_P(Generations, AluSequenceTest, kGenerations);

// From generation 7 on.
using AluVorn7Test = AluSequenceTest;
// The alias gives the tests below a suite name of their own, and with it a shorter list of
// generations; the fixture is the same class.
INSTANTIATE_TEST_SUITE_P(Generation7, AluVorn7Test, testing::Values(kGeneration7, kGeneration7_5));

// The coarse opcodes give all four pixels one difference, the fine ones give each row or column
// its own. With values i² − 20, channels 4 to 7 hold −4, 5, 16 and 29: GRADIENT_X is 9 for all of
// them, DERIV_RTX_FINE is 9, 9, 13, 13 and DERIV_RTY_FINE is 20, 24, 20, 24.
TEST_P(AluSequenceTest, GradientsAreThoseOfSquaresOfPixels) {
    // Which pixels of a square the gradient lies between, for each of the four.
    const struct {
        EAluOpcode opcode;
        std::array<uint32_t, 4> far;
        std::array<uint32_t, 4> near;
    } kGradients[] = {
        {GRADIENT_X, {1, 1, 1, 1}, {0, 0, 0, 0}},
        {GRADIENT_Y, {2, 2, 2, 2}, {0, 0, 0, 0}},
        {DERIV_RTX_FINE, {1, 1, 3, 3}, {0, 0, 2, 2}},
        {DERIV_RTY_FINE, {2, 3, 2, 3}, {0, 1, 0, 1}},
    };
    for (const uint32_t width : kWidths) {
        for (const auto& gradient : kGradients) {
            // Depends on the order of the enumeration: opcodes from F32TO16 on are left out for
            // generation 6, so moving an enumerator changes what is tested.
            if (generation == kGeneration6 && gradient.opcode >= F32TO16)
                continue;
            for (const bool isNegated : {false, true}) {
                CEmission emission(generation, width);
                std::vector<float> values, expected;
                // Squares rather than a straight line, so that the differences vary between rows
                // and between squares and a wrong channel shows.
                for (uint32_t i = 0; i < width; ++i)
                    values.push_back(float(i * i) - 20);
                emission.machine.Set(eu::R(kFirstSource), values);
                for (uint32_t i = 0; i < width; ++i) {
                    // i / 4 * 4 is the first channel of the square that channel i belongs to;
                    // channel 6 looks up its neighbours from 4 on.
                    const float difference = values[i / 4 * 4 + gradient.far[i % 4]] -
                                             values[i / 4 * 4 + gradient.near[i % 4]];
                    expected.push_back(isNegated ? -difference : difference);
                }
                const auto instruction = Make(gradient.opcode, width);
                // The modifier stands on the one source, from which both values are taken, so it
                // has to reach both for the difference to change its sign.
                instruction->SetSourceNegate(0, isNegated);
                ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
                EXPECT_EQ(Get<float>(emission), expected) << GetOpcodeName(gradient.opcode);
            }
        }
    }
}

// The planes share one register: FBARYCENTRICINTERPOLATE reads elements 0 to 3 and
// FBARYCENTRICINTERPOLATE2 elements 4 to 7. The factors differ enough that a swapped coordinate or
// plane changes the result.
TEST_P(AluSequenceTest, InterpolatesBetweenTheCornersOfATriangle) {
    for (const uint32_t width : kWidths) {
        for (const EAluOpcode opcode : {FBARYCENTRICINTERPOLATE, FBARYCENTRICINTERPOLATE2}) {
            CEmission emission(generation, width);
            eu::CMachine& machine = emission.machine;
            const auto instruction = Make(opcode, width);
            // Two planes: the factors of both coordinates, nothing, the constant.
            machine.Set(eu::R(kFirstSource), {2.0f, 10.0f, 0.0f, 1.0f, 3.0f, 100.0f, 0.0f, 5.0f});
            std::vector<float> expected;
            for (uint32_t i = 0; i < width; ++i) {
                const float x = float(i), y = float(i) / 2;
                // Coordinates come in pairs of registers for eight channels each, x before y.
                // Channel 9 has its x = 9 in element 1 of register 14 and y = 4.5 in element 1 of
                // register 15, which gives 18 + 45 + 1 = 64 on the first plane and 27 + 450 + 5 =
                // 482 on the second.
                const uint32_t pair = instruction->SourceRegisters(1)[i / 8 * 2];
                machine.SetElement(eu::R(pair), i % 8, x);
                machine.SetElement(eu::R(pair + 1), i % 8, y);
                expected.push_back(
                    opcode == FBARYCENTRICINTERPOLATE ? 2 * x + 10 * y + 1 : 3 * x + 100 * y + 5);
            }
            ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
            EXPECT_EQ(Get<float>(emission), expected);
        }
    }
}

TEST_P(AluSequenceTest, JoinsPixelMasks) {
    constexpr uint32_t kMaskWord = 14;
    // Which register each of the four masks is, and how many instructions join them.
    const struct {
        std::array<uint32_t, 4> masks;
        uint16_t joined;
        size_t count;
    } kCases[] = {
        {{10, 11, 12, 13}, 0x1000, 4},
        {{10, 10, 11, 11}, 0xF0F0 & 0xFF00, 2},
        {{10, 10, 10, 10}, 0xFF00, 2},
    };
    for (const uint32_t width : kWidths) {
        for (const auto& test : kCases) {
            CEmission emission(generation, width);
            const uint16_t kMasks[] = {0xFF00, 0xF0F0, 0x3333, 0x1155};
            for (uint32_t i = 0; i < 4; ++i)
                emission.machine.SetElement(eu::R(10 + i), kMaskWord, kMasks[i]);
            const auto instruction = Make(AND_COMPOSED, width);
            for (uint32_t i = 0; i < 4; ++i)
                instruction->SourceRegisters(i)[0] = test.masks[i];
            // Source 4 supplies all words but the mask. The test doesn't set register 20: whatever
            // the machine holds there has to arrive unchanged in the result.
            instruction->SourceRegisters(4)[0] = 20;
            std::vector<uint16_t> expected = emission.machine.Get<uint16_t>(eu::R(20));
            expected[kMaskWord] = test.joined;
            EXPECT_EQ(CountNative(emission, {instruction.get()}), test.count);
            ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
            EXPECT_EQ(emission.machine.Get<uint16_t>(eu::R(kFirstResult)), expected);

            if (generation != kGeneration6)
                continue;
            // To send the result into a message register, passState names the register and the
            // instruction gives up its own one. The mask and the copied words must come out the
            // same.
            instruction->passState.writesPayload = 1;
            instruction->passState.payloadRegisters[0] = 4;
            instruction->RemoveWrittenRegister(0);
            ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
            EXPECT_EQ(emission.machine.Get<uint16_t>(eu::M(4)), expected) << "into a message";
        }
    }
}

// Folding constants has to give what the machine gives, so each case runs first and is then
// simplified with both sources known. Quotients round towards zero: −7 by 2 is −3 with remainder
// −1. The unsigned case reads −1 as 0xFFFFFFFF, half of which is 0x7FFFFFFF. Division by zero has
// fixed answers too, which depend on opcode and dividend.
TEST_P(AluSequenceTest, DividesTheSecondSourceByTheFirstAlsoWhenBothAreConstant) {
    constexpr uint32_t kMost = 0x7FFFFFFF, kLeast = 0x80000000;
    const struct {
        EAluOpcode opcode;
        int32_t dividend;
        int32_t divisor;
        uint32_t result;
    } kCases[] = {
        {IDIV_Q, 7, 2, 3},
        {IDIV_R, 7, 2, 1},
        {IDIV_Q, -7, 2, uint32_t(-3)},
        {IDIV_R, -7, 2, uint32_t(-1)},
        {IDIV_Q, -5, 0, kLeast},
        {IDIV_R, 5, 0, kMost},
        {UDIV_Q, -1, 2, kMost},
        {UDIV_R, 5, 0, ~0u},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(testing::Message() << test.dividend << " by " << test.divisor);
        CEmission emission(generation, 8);
        // The divisor is source 0 and the dividend source 1, the reverse of how a division is
        // written.
        emission.machine.Fill(eu::R(kFirstSource), test.divisor);
        emission.machine.Fill(eu::R(kFirstSource + 2), test.dividend);
        const auto instruction = Make(test.opcode, 8);
        ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
        EXPECT_THAT(Get<uint32_t>(emission), Each(test.result));

        CVorn4RegImmedMap known;
        known.Insert(kFirstSource, test.divisor);
        known.Insert(kFirstSource + 2, test.dividend);
        CVorn4SSAMappingTable table(0);
        CVorn4LIRInstruction* replacement;
        ASSERT_EQ(instruction->Simplify(replacement, table, known), kSuccess);
        // Takes over the new instruction, if there is one; the original stays with its own holder.
        const CHolder<CVorn4LIRInstruction> holder(replacement);
        EXPECT_EQ(known.Lookup(kFirstResult), test.result);
    }
}

TEST_P(AluSequenceTest, FindsElementsByTheirStride) {
    // The stride is the factor of which the hardware reads 16 bits.
    constexpr uint32_t kIndex = 100'000, kStride = 48, kOffset = 12;
    // The short factor is source 0 on generation 6 and source 1 later. The index is above 65535 so
    // that a mix-up shows: 100000 cut to 16 bits is 34464, which would give 1654284 instead of
    // 4800012.
    const uint32_t stride = generation == kGeneration6 ? 0 : 1;
    for (const uint32_t width : kWidths) {
        CEmission emission(generation, width);
        emission.machine.Fill(eu::R(kFirstSource + 2 * stride), kStride, 16);
        emission.machine.Fill(eu::R(kFirstSource + 2 * (1 - stride)), kIndex, 16);
        const auto instruction = Make(IMAD_32, width);
        instruction->SetSourceImmediate(2, kOffset);
        ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
        EXPECT_THAT(Get<uint32_t>(emission), Each(kIndex * kStride + kOffset));
    }
}

// ---- Results that go elsewhere

TEST_P(AluSequenceTest, WritesIntoTheMessageThatTakesTheResult) {
    // Tested on generation 6 alone; on the others the test ends here and passes.
    if (generation != kGeneration6)
        return;
    // With how many native instructions when the message has its halves side by side, and when not.
    const struct {
        EAluOpcode opcode;
        size_t together;
        size_t apart;
        float result;
    } kCases[] = {{MOV_I, 1, 2, 2}, {FMOV, 1, 2, 3}, {FADD, 1, 2, 7}, {FMAX, 1, 2, 4},
        {FMAD, 2, 2, 17}, {FDP4, 4, 6, 3 * 4 + 5 * 6 + 7 * 8 + 9 * 10}, {FRCP, 2, 2, 1 / 3.0f}};
    for (const auto& test : kCases) {
        for (const uint32_t second : {6u, 7u}) {
            CEmission emission(generation, 16);
            const auto instruction = Make(test.opcode, 16);
            for (uint32_t i = 0; i < instruction->GetSourceCount(); ++i)
                emission.machine.Fill(eu::R(kFirstSource + 2 * i), float(3 + i), 16);
            if (test.opcode == MOV_I)
                instruction->SetImmediate(0, std::bit_cast<uint32_t>(2.0f));
            // Counts the message registers that take the result, one for each half at width 16;
            // their numbers follow in payloadRegisters.
            instruction->passState.writesPayload = 2;
            instruction->passState.payloadRegisters[0] = 5;
            instruction->passState.payloadRegisters[1] = second;
            // The next register moves up to index 0 after each removal, so the loop goes by the
            // count and not by an index.
            while (instruction->Destination(0).count)
                instruction->RemoveWrittenRegister(0);
            SCOPED_TRACE(GetOpcodeName(test.opcode));
            EXPECT_EQ(CountNative(emission, {instruction.get()}),
                second == 6 ? test.together : test.apart);
            ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
            EXPECT_THAT(emission.machine.Get<float>(eu::M(5)), Each(test.result));
            EXPECT_THAT(emission.machine.Get<float>(eu::M(second)), Each(test.result));
        }
    }
}

// The product has no register of its own and the sum reads none for its first source, so the
// accumulator is the only way for the value to pass. Channel 5 computes 5 · 2 − 3 = 7.
TEST_P(AluSequenceTest, PassesValuesThroughTheAccumulator) {
    for (const uint32_t width : kWidths) {
        CEmission emission(generation, width);
        const auto product = Make(FMUL, width);
        const auto sum = Make(FADD, width);
        std::vector<float> values, expected;
        for (uint32_t i = 0; i < width; ++i) {
            values.push_back(float(i));
            expected.push_back(float(i) * 2 - 3);
        }
        emission.machine.Set(eu::R(kFirstSource), values);
        product->SetSourceImmediate(1, std::bit_cast<uint32_t>(2.0f));
        product->passState.writesAccumulator = true;
        while (product->Destination(0).count)
            product->RemoveWrittenRegister(0);
        sum->SetSourceImmediate(1, std::bit_cast<uint32_t>(-3.0f));
        // Marks source 0 as coming from the accumulator. Its registers are removed as well, so
        // that the instruction no longer claims to read them.
        sum->passState.sourceIsAccumulator[0] = true;
        while (sum->Source(0).count)
            sum->RemoveReadRegister(0);
        // Both in one run and in this order: the sum depends on what the product has just left
        // behind.
        ASSERT_TRUE(emission.Run(CInstructions{product.get(), sum.get()}));
        EXPECT_EQ(Get<float>(emission), expected);
    }
}

// ---- Products of generation 7

TEST_P(AluVorn7Test, ProductsGiveUpWhatNobodyReads) {
    // For the multiplications, destination 0 is the high half, 1 the low half and 2 a register
    // that the sequence may need for itself; for IMAD and UMAD, 1 is that register. It is in no
    // live set and is still kept where the sequence needs it. The limit lies between 0xFFFF and
    // 0x10000: a low half alone takes one instruction with the factor 4, but three and the extra
    // register with 0x10000.
    const struct {
        EAluOpcode opcode;
        uint32_t factor;
        std::vector<uint32_t> live;
        std::vector<uint32_t> counts; // of the registers that each destination keeps
        size_t native;
    } kCases[] = {
        // The high half needs the whole sequence although the factor is short.
        {IMUL, 4, {40, 42}, {1, 1, 1}, 3},
        {IMUL, 4, {42}, {0, 1, 0}, 1},
        {IMUL, 0x10000, {42}, {0, 1, 1}, 3},
        {UMUL, 0xFFFF, {40}, {1, 0, 1}, 2},
        {IMAD, 0xFFFF, {40}, {1, 0}, 2},
        {UMAD, 0x10000, {40}, {1, 1}, 3},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(GetOpcodeName(test.opcode));
        CEmission emission(generation, 8);
        const auto instruction = Make(test.opcode, 8);
        instruction->SetSourceImmediate(1, test.factor);
        // The highest bit is set so that signed and unsigned high halves differ: times 4 the high
        // half is −2 when signed and 2 when not, with the low half 12 in both cases.
        emission.machine.Fill(eu::R(kFirstSource), 0x80000003);
        emission.machine.Fill(eu::R(kFirstSource + 4), 5u);
        CRegisterSet live;
        for (const uint32_t reg : test.live)
            live.SetBit(reg);
        CVorn4SSAMappingTable table(100);
        table.SetActive(true);
        instruction->AddToSSAMappingTable(table);
        EXPECT_EQ(instruction->DropUnneededPartialWriteSources(live, {}, table), kSuccess);
        for (uint32_t i = 0; i < test.counts.size(); ++i) {
            EXPECT_EQ(instruction->Destination(i).count, test.counts[i]) << i;
            // A result that was given up must leave the table as well, or a later lookup would
            // find an instruction that no longer writes the register.
            EXPECT_EQ(table.GetInstruction(kFirstResult + 2 * i),
                test.counts[i] ? instruction.get() : nullptr);
        }
        EXPECT_EQ(CountNative(emission, {instruction.get()}), test.native);
        ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
        const uint64_t factor = test.factor;
        // The inner cast to int32_t extends the sign before the multiplication; the other branch
        // multiplies in 64 unsigned bits. Sums need only the low 32 bits, so for them the choice
        // makes no difference.
        const int64_t product = test.opcode == IMUL || test.opcode == IMAD
                                    ? int64_t{int32_t(0x80000003)} * int64_t(factor)
                                    : int64_t(0x80000003 * factor);
        if (test.opcode == IMAD || test.opcode == UMAD) {
            EXPECT_THAT(Get<uint32_t>(emission), Each(uint32_t(product + 5)));
            continue;
        }
        for (const uint32_t half : {0u, 1u}) {
            const uint32_t expected = uint32_t(half ? product : product >> 32);
            // A half that was given up has no defined content, and is skipped.
            if (test.counts[half]) {
                EXPECT_THAT(Get<uint32_t>(emission, half), Each(expected));
            }
        }
    }
}

// ---- Registers that all channels share

TEST_P(AluVorn7Test, ChangesSingleElements) {
    // REPLACE_SUBREG copies a whole register except for one element, here element 2, which becomes
    // 77. The register belongs to all channels together, so the copy must be complete even with
    // every channel off.
    CEmission emission(generation, 8);
    const auto replace = Make(REPLACE_SUBREG, 8);
    replace->SetImmediate(0, 2);
    replace->SetImmediate(1, 77);
    std::vector<uint32_t> expected = emission.machine.Get<uint32_t>(eu::R(kFirstSource));
    expected[2] = 77;
    emission.machine.SetChannels(0);
    ASSERT_TRUE(emission.Run(CInstructions{replace.get()}));
    EXPECT_EQ(emission.machine.Get<uint32_t>(eu::R(kFirstResult)), expected);

    // Once source and result are the same register there is nothing left to copy, and one
    // instruction that writes the element is enough.
    replace->SourceRegisters(0)[0] = kFirstResult;
    EXPECT_EQ(CountNative(emission, {replace.get()}), 1u);
    // A register has eight elements of 32 bits, 0 to 7, so 8 is the first index to be refused.
    replace->SetImmediate(0, 8);
    std::vector<SEUInstruction> code;
    EXPECT_EQ(emission.Emit(CInstructions{replace.get()}, code), kInvalidRequest);

    // Spreads the 16 words of one register over two registers of 32-bit elements, filled up with
    // zeros.
    const auto unpack = Make(UNPACK_WORD_TO_DWORD, 16);
    const auto words = emission.machine.Get<uint16_t>(eu::R(kFirstSource));
    ASSERT_TRUE(emission.Run(CInstructions{unpack.get()}));
    EXPECT_THAT(emission.machine.Get<uint32_t>(eu::R(kFirstResult), 16), ElementsAreArray(words));
}

// The address goes in with thread · (size + 1) · 1024 and has to come out with thread · (1024 <<
// size). For sizes 0 and 1 the two agree and nothing may change; for size 5, thread 37 moves from
// 222 KiB to 1184 KiB above the base.
TEST_P(AluVorn7Test, MovesAThreadsScratchMemoryToWhereItsSizeSays) {
    for (const uint32_t size : {0u, 1u, 5u, 11u}) {
        CEmission emission(generation, 8);
        constexpr uint32_t kThread = 37, kOther = 0x300, kBase = 0x40000000;
        // The bits above the size are set so that they have to be masked out. The same goes for
        // 0x300 next to the thread number below; together they are 0x325, less than 1024, and must
        // survive in the low bits of the address.
        emission.machine.SetElement(eu::R(kFirstSource), 3, 0xABC0 | size);
        emission.machine.SetElement(
            eu::R(kFirstSource), 5, kBase + kThread * (size + 1) * 1024 + (kOther | kThread));
        std::vector<uint32_t> expected = emission.machine.Get<uint32_t>(eu::R(kFirstSource));
        expected[5] = kBase + kThread * (1024 << size) + (kOther | kThread);
        const auto instruction = Make(RECALC_SCRATCH_PTR, 8);
        ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
        EXPECT_EQ(emission.machine.Get<uint32_t>(eu::R(kFirstResult)), expected);
    }
}

// ---- Sums over the channels

TEST_P(AluVorn7Test, OneAtomicAddsForAllChannels) {
    constexpr uint32_t kMaskWord = 14;
    constexpr uint32_t kHeader = 80, kNumbers = 82, kOld = 84;
    constexpr uint16_t kDrawn = 0xB7D3;
    // The first instruction leaves in each channel the sum of all contributions up to and
    // including its own; one atomic adds the total, and the second instruction works out what each
    // channel would have found had they added one after another. Channels 0, 1 and 3 add 10, 11
    // and 13 while 2 is off: the sums are 10, 21, 21, 34, and from an old value of 1000 the
    // channels find 1000, 1010 and 1021.
    const struct {
        EAluOpcode sum;
        EAluOpcode rest;
        bool isMasked;
        bool isAllocation; // each channel adds 1
    } kCases[] = {
        {SCALAR_ATOMIC_IADD, SCALAR_ATOMIC_IADD_POST, false, false},
        {SCALAR_ATOMIC_ALLOC, SCALAR_ATOMIC_IADD_POST, false, true},
        {SCALAR_ATOMIC_IADD_PSMASK, SCALAR_ATOMIC_IADD_POST_PSMASK, true, false},
        {SCALAR_ATOMIC_ALLOC_PSMASK, SCALAR_ATOMIC_ALLOC_POST_PSMASK, true, true},
    };
    for (const uint32_t width : kWidths) {
        for (const auto& test : kCases) {
            SCOPED_TRACE(GetOpcodeName(test.sum));
            CEmission emission(generation, width);
            eu::CMachine& machine = emission.machine;
            constexpr uint32_t kActive = 0xEDFB, kFlags = 0x12345678, kOldValue = 1000;
            machine.SetChannels(kActive & ((1u << width) - 1));
            // A pattern in the flags shows at the end whether both instructions leave them as they
            // found them.
            machine.SetElement(eu::kFlag0, 0, kFlags);
            machine.SetElement(eu::R(kHeader), kMaskWord, kDrawn);
            for (uint32_t i = 0; i < width; ++i) {
                machine.SetElement(eu::R(kNumbers), i, i);
                machine.SetElement(eu::R(kFirstSource), i, 10 + i);
            }
            // Just one element, since the single atomic returns one old value that all channels
            // share.
            machine.Fill(eu::R(kOld), kOldValue, 1);

            const auto sum = Make(test.sum, width);
            const auto setSource = [](CVorn4CSALUInstruction& to, uint32_t source, uint32_t reg) {
                for (uint32_t& one : to.SourceRegisters(source))
                    one = reg++;
            };
            // Where operands go depends on the opcode. An allocation has no source of summands, so
            // channel numbers and header move up by one when masked, and the amount follows as an
            // immediate; the plain allocation takes it as MOV_I takes its constant. The plain sum
            // keeps the registers it was numbered with.
            if (test.sum == SCALAR_ATOMIC_ALLOC) {
                sum->SetImmediate(0, 1);
            } else if (test.isMasked) {
                setSource(*sum, test.isAllocation ? 0 : 1, kNumbers);
                setSource(*sum, test.isAllocation ? 1 : 2, kHeader);
                if (test.isAllocation)
                    sum->SetSourceImmediate(2, 1);
            }
            // Runs for all channels, since one that is off still has to hand on the sum of those
            // before it. It must add nothing of its own, which the expected totals check for every
            // channel.
            sum->SetFlags(kNoMask);
            ASSERT_TRUE(emission.Run(CInstructions{sum.get()}));

            const auto rest = Make(test.rest, width);
            constexpr uint32_t kRest = 90;
            setSource(*rest, 0, kFirstResult);
            setSource(*rest, 1, kOld);
            // The masked kinds hand on destination 2 of the first instruction, register 44. For a
            // masked allocation it stands where the others have their summand.
            if (test.isMasked)
                setSource(*rest, test.isAllocation ? 2 : 3, kFirstResult + 4);
            if (!test.isAllocation)
                setSource(*rest, 2, kFirstSource);
            else if (!test.isMasked)
                rest->SetSourceImmediate(2, 1);
            // The default numbers begin at 40, where the sums lie that this instruction reads and
            // the checks below need, so its results move to 90.
            uint32_t reg = kRest;
            for (uint32_t& result : rest->WrittenRegisters())
                result = reg++;
            // Channels that take no part must show 0 afterwards: those that are off because
            // nothing writes them, and with the masked opcodes also those that run but aren't
            // drawn.
            machine.Fill(eu::R(kRest), 0u, 16);
            ASSERT_TRUE(emission.Run(CInstructions{rest.get()}));

            uint32_t total = 0;
            for (uint32_t i = 0; i < width; ++i) {
                const bool takesPart = kActive >> i & 1 && (!test.isMasked || kDrawn >> i & 1);
                const uint32_t found = kOldValue + total;
                total += !takesPart ? 0 : test.isAllocation ? 1 : 10 + i;
                EXPECT_EQ(machine.GetElement<uint32_t>(eu::R(kFirstResult), i), total) << i;
                EXPECT_EQ(machine.GetElement<uint32_t>(eu::R(kRest), i), takesPart ? found : 0)
                    << i;
            }
            EXPECT_EQ(machine.GetElement<uint32_t>(eu::kFlag0, 0), kFlags);
        }
    }
}

TEST_P(AluVorn7Test, WhatIgnoresTheMaskSharesNoRegisterWithWaitingChannels) {
    // An instruction that ignores the mask also writes the elements of channels that are waiting.
    // If their values shared its register they would be lost, so it has to claim the register
    // whole. FMAD obeys the mask and serves as the counterexample.
    const auto writesWhole = [&](EAluOpcode opcode) {
        return Make(opcode, 8)->GetWrittenSlotPartition(0) == kWholePlacement;
    };
    for (const EAluOpcode opcode :
        {PULL_LINEAR_INTERPOLATION, REPLACE_SUBREG, UNPACK_WORD_TO_DWORD, RECALC_SCRATCH_PTR})
        EXPECT_TRUE(writesWhole(opcode)) << uint32_t(opcode);
    EXPECT_FALSE(writesWhole(FMAD));
}

TEST_P(AluVorn7Test, AsksThePixelInterpolator) {
    for (const uint32_t width : kWidths) {
        for (const EAluOpcode opcode :
            {PULL_LINEAR_INTERPOLATION, PULL_PERSPECTIVE_INTERPOLATION}) {
            CEmission emission(generation, width);
            const auto instruction = Make(opcode, width);
            emission.machine.SetElement(eu::R(kFirstSource), 0, 0u);
            // Both begin at 0, so the checks below fail if no message is sent.
            uint32_t descriptor = 0, function = 0;
            emission.machine.SetSendHandler([&](const eu::SMessage& message) {
                descriptor = message.descriptor;
                function = message.function;
                // Two coordinates for each eight channels: two registers at width 8, four at width
                // 16. The descriptor announces the same number from bit 20 on.
                EXPECT_EQ(message.response.size(), width / 4 * eu::kRegisterSize);
                for (uint32_t reg = 0; reg < width / 4; ++reg)
                    message.Respond(reg, 0, reg);
            });
            ASSERT_TRUE(emission.Run(CInstructions{instruction.get()}));
            EXPECT_EQ(function, uint32_t(EUSharedFunction::PixelInterpolator));
            const uint32_t simd16 = width == 16 ? 1u << 16 : 0;
            const uint32_t linear = opcode == PULL_LINEAR_INTERPOLATION ? 1u << 14 : 0;
            // For 16 channels and linear interpolation the parts add up to 0x02415000, for eight
            // and perspective to 0x02201000.
            EXPECT_EQ(descriptor, 1u << 25 | (width / 4) << 20 | simd16 | linear | 1u << 12);
        }
    }
}

} // namespace
} // namespace Dovr3D
