// The text form in which the tests of the passes are written: what it says is what comes out.
#include <gtest/gtest.h>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "support/lir_text/kernel.h"
#include "support/lir_text/statement.h"

namespace Dovr3D {
namespace {

// The printed text is compared with the literal itself and not with a normalized form. The literal
// therefore has to be in the printer's own spelling, down to two spaces for each level of nesting,
// and a line added here must follow it.
TEST(LIRText, GivesTheSameTextAgain) {
    constexpr std::string_view kText = R"(r20 = FADD r10, -|r11|
r21 = FMAD_nomask_sat 0.5, r20[3], 3
f30 = FCMP_gt r20, 1.0
f30, r22 = ICMP_w16_ne r20, -7
(!f30) r21 = FMOV r20
r21 = MOV_I 0x7f800001
r21.xy = FMUL r20.yxxx, r20 | r21.zw
r24-r26 = COPYREG r20-r22
r24 = COPYREG_fixed r20
r25 = init
f33 = init
r24-r25 = COPYREG {r20 r25}
r27, r28 = LOADDUALCONSTANT_I cb2, 12
while f30
  label 7
  if_all !f30
    break
  else
    continue f30
  endif
endloop
(r5) r29 = phi r20, r21
f32 = phi f30, f31
r24-r27 = JOINREG r20-r21, r22-r23
r20-r21, r22-r23 = CHANNELSPLITREG r24-r27
r30-r33, r34-r36 = SAMPLE r20, r21, r0
r30-r33, r34-r37 = SAMPLE_L r20, r21, 1.0, r0
r30-r33, r34 = LD_RAW_UAV r20
r30, r34-r35 = IMM_ATOMIC_IADD_RAW_UAV r20, 1
r34-r36 = STORE_RAW_UAV r20, r21, r22
USEREG_q1 r21
end
)";
    EXPECT_EQ(lir_text::CKernel(kText).Print(), kText);
}

// With isChannelParallel set, operands carry component masks and swizzles, and flags may have a
// swizzle too, as in !f30.yyyy.
TEST(LIRText, KnowsTheArithmeticOfVectors) {
    constexpr std::string_view kText = R"(r20.xy = FMAD_RI_sat r10.yxxx, -r11, 0.5
f30, r21.w = FCMP_le r20.xxxx, 1.0
(!f30.yyyy) r22 = FMOV r20
if f30.xxxx
  r23 = DADD r20, r21
endif
)";
    EXPECT_EQ(lir_text::CKernel(kText, {.isChannelParallel = true}).Print(), kText);
}

// At 16 channels an operand covers two registers, so r20 also takes 21 and r12 also takes 13,
// which index 1 shows. The register count is the highest number in use plus one, here 21 + 1 = 22,
// so the unnamed second half counts as well.
TEST(LIRText, FillsTheInstruction) {
    const lir_text::CKernel kernel("r20 = FADD r10, -|r12|", {.simdWidth = 16});
    const CVorn4LIRInstruction& add = *kernel.GetBlock(0).GetLastInstruction();
    EXPECT_EQ(add.GetSimdWidth(), 16u);
    EXPECT_EQ(add.DestinationRegisters(0)[1], 21u);
    EXPECT_EQ(add.SourceRegisters(1)[1], 13u);
    EXPECT_TRUE(add.IsSourceNegated(1) && add.IsSourceAbsolute(1));
    EXPECT_EQ(kernel.GetRegisterCount(), 22u);
}

// In order: an unknown opcode, too few sources, too many, an unknown suffix, a copy of two
// registers into three, a missing equals sign and an operand that is no register. The constructor
// itself throws, so no half-read kernel is left to use.
TEST(LIRText, RefusesMistakes) {
    for (const char* text :
        {"r20 = FOO r10", "r20 = FADD r10", "r20 = FADD r10, r11, r12", "r20 = FADD_small r10, r11",
            "r24-r26 = COPYREG r20-r21", "FADD r10 r11", "r20 = FADD x, r1"})
        EXPECT_THROW(lir_text::CKernel kernel(text), lir_text::CSyntaxError) << text;
}

} // namespace
} // namespace Dovr3D
