/*
 * Writes instructions through the builder's short notation and checks what comes of them. Valid
 * lines are run on an emulated machine and judged by the registers they leave, not by their
 * encoding. Invalid lines must return null, and the failure has to stay with the builder, which is
 * why a caller can write many lines and ask for the result once at the end. Constants are checked
 * as well, since their sign modifiers are worked into the value itself.
 */
#include "dovr3d/compiler/lir/lir_builder.h"

#include <gmock/gmock.h>

#include <functional>

#include "dovr3d/compiler/lir/channel_parallel/vector_fixture.h"
#include "dovr3d/compiler/lir/registers/translation.h"
#include "dovr3d/compiler/lir/translated_operand.h"

namespace Dovr3D {
namespace {

class LirBuilder : public testing::Test {
protected:
    // Each builder appends to the same list, so the lines of several builders in one test follow
    // one another.
    CLirBuilder Begin(const SLirForm& form = {}) { return {list, kPlatform, form}; }

    static constexpr SPlatformDescriptor kPlatform = {.renderCoreGeneration = kGeneration7};
    static constexpr SLirOperand a = Reg(40), x = Reg(42), d = Reg(80), flag = Reg(0);
    CTranslation translation{1, 1};
    // Bound to a part of translation, which therefore has to be declared before it.
    CVorn4LIRInstructionList& list = translation.GetList();
};

// Component y of x is 6, so FMAD gives 1 * -6 + 5 = -1, then -6, -11 and -16. The comparison a < x
// holds for y and w, so !flag leaves x and z, and the write mask leaves y and z. Only z passes
// both, where 3 - 1.5 saturates to 1 and replaces -11.
TEST_F(LirBuilder, LinesComputeWhatTheyRead) {
    using enum EParallelOpcode;
    const CLirBuilder b = Begin({.isChannelParallel = true});
    b.Alu(FMAD, d, a, -x.Component(1), Abs(x));
    b.Compare(FCMP, EComparison::Less, flag, a, x);
    b.If(!flag).Alu(FADD_I, Saturate(d.Masked(0b0110)), a, -Float(1.5f));
    ASSERT_EQ(b.GetResult(), kSuccess);

    CVectorEmission emission(kGeneration7, 8);
    constexpr float kA[] = {1, 2, 3, 4}, kX[] = {-5, 6, -7, 8}, kResult[] = {-1, -6, 1, -16};
    // Eight channels are two groups of four components, hence the index modulo 4.
    for (uint32_t channel = 0; channel < 8; ++channel) {
        emission.Set(a.GetRegister(), channel, kA[channel % 4]);
        emission.Set(x.GetRegister(), channel, kX[channel % 4]);
    }
    ASSERT_TRUE(emission.Run(list));
    for (uint32_t channel = 0; channel < 8; ++channel)
        EXPECT_EQ(emission.Get<float>(d.GetRegister(), channel), kResult[channel % 4]) << channel;
}

// Width 1 writes register 81 and width 2 writes register 82. In 82 the first channels become 10
// and 11, and the other six keep 99, a value that no sum of 10 and a channel number reaches here.
TEST_F(LirBuilder, NarrowInstructionsWriteTheFirstComponentsAlone) {
    for (const uint32_t width : {1u, 2u})
        Begin({.width = width}).Alu(EParallelOpcode::IADD_I, Reg(80 + width), a, Int(10));
    CVectorEmission emission(kGeneration7, 8);
    for (uint32_t channel = 0; channel < 8; ++channel) {
        emission.Set(a.GetRegister(), channel, channel);
        emission.Set(81, channel, 99u);
        emission.Set(82, channel, 99u);
    }
    ASSERT_EQ(list.GetSize(), 2u);
    ASSERT_TRUE(emission.Run(list));
    for (const uint32_t width : {1u, 2u}) {
        for (uint32_t channel = 0; channel < 8; ++channel)
            EXPECT_EQ(emission.Get(80 + width, channel), channel < width ? 10 + channel : 99);
    }
}

TEST_F(LirBuilder, WhatFitsNoInstructionFailsAndTheFailureSticks) {
    using enum EAluOpcode;
    using CLine = std::function<const void*(const CLirBuilder&)>;
    // FADD with d, a and x, as used in the loop below, is an accepted line. These depart from it,
    // for example by a missing source, an immediate as destination or predicate, or one source too
    // many. Returning const void* lets one signature serve whatever pointer a line returns.
    const CLine lines[] = {
        [](auto& b) { return b.Alu(FADD, d, a); },
        [](auto& b) { return b.Alu(FADD, Float(1), a, x); },
        [](auto& b) { return b.Alu(FSEL, d, a, x); },
        [](auto& b) { return b.Alu(FCMP, d, a, x); },
        [](auto& b) { return b.If(Int(1)).Alu(FADD, d, a, x); },
        [](auto& b) { return b.Alu(EParallelOpcode::FADD, d, a, x, x); },
        [](auto& b) { return b.Width(16).Alu(EParallelOpcode::FADD, d, a, x); },
        [](auto& b) { return b.Width(2).Alu(EParallelOpcode::FMAD, d, a, x, x); },
        [](auto& b) {
            return b.Branch(ECommonOpcode::ENDLOOP_I, {1, 2});
        },
    };
    for (const CLine& line : lines) {
        SCOPED_TRACE(&line - lines);
        const CLirBuilder b = Begin();
        // The line fails on what NoMask returns, while the checks below ask b, so the failure has
        // to reach the builder it was derived from.
        EXPECT_EQ(line(b.NoMask()), nullptr);
        // Taken after the failed line: what is checked is that nothing more is appended from then
        // on, not even by a correct line or a label.
        const uint32_t size = list.GetSize();
        EXPECT_EQ(b.Alu(FADD, d, a, x), nullptr);
        b.Label(1);
        EXPECT_EQ(list.GetSize(), size);
        EXPECT_EQ(b.GetResult(), kInvalidRequest);
    }
}

// A float changes or clears its sign bit, so 0xC0000001 becomes 0x40000001. An integer is negated
// in two's complement, which gives 0x3FFFFFFF, and its magnitude is the same number because it is
// negative.
TEST_F(LirBuilder, TheModifiersOfAConstantFollowTheTypeThatIsRead) {
    constexpr uint32_t kMinusTwo = 0xC0000000;
    const auto fold = [&](EAluOpcode opcode, bool negate, bool absolute) {
        CVorn4LIRInstruction* instruction = Begin().Alu(opcode, d, a, x);
        // Replaces register source x by a constant with one added to its bits. For 0xC0000000
        // itself, integer negation and a flipped sign bit would both give 0x40000000, and the test
        // couldn't tell them apart.
        instruction->SetSourceOperand(
            1, {.immediate = kMinusTwo + 1, .negate = negate, .absolute = absolute}, false, 0);
        return instruction->GetImmediate(1);
    };
    EXPECT_EQ(fold(EAluOpcode::FADD, true, false), 0x40000001u);
    EXPECT_EQ(fold(EAluOpcode::FADD, false, true), 0x40000001u);
    // The magnitude is taken first and negated afterwards, which brings back the negative number.
    EXPECT_EQ(fold(EAluOpcode::FADD, true, true), kMinusTwo + 1);
    EXPECT_EQ(fold(EAluOpcode::IADD, true, false), 0x3FFFFFFFu);
    EXPECT_EQ(fold(EAluOpcode::IADD, false, true), 0x3FFFFFFFu);
}

} // namespace
} // namespace Dovr3D
