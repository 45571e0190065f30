/*
 * Parses instructions from text and asks Check whether they are allowed. The first test sets an
 * allowed form beside a refused one that resembles it, so that a wrong answer points to one rule.
 * The others set operand fields or a bare opcode directly and also look at what Check leaves
 * behind. The parser itself has to accept the refused forms, for the answer must come from Check.
 */
#include <gtest/gtest.h>

#include "dovr3d/il/shader_instruction.h"
#include "services/result.h"
#include "support/il_text/parser.h"
#include "support/il_text/printer.h"

namespace {

using namespace Dovr3D;
using il_text::ParseInstruction;

// Takes its own copy, since Check may change operands. A result other than success or an invalid
// request fails the test, so an error of another kind cannot pass for a refusal.
bool IsAllowed(CShaderInstruction instruction) {
    const uint32_t result = instruction.Check();
    EXPECT_TRUE(result == kSuccess || result == kInvalidRequest) << result;
    return Succeeded(result);
}

TEST(InstructionCheck, KeepsTheRulesOfEachRegisterFile) {
    // The rules depend on opcode and slot together: `fetch_imax` takes a sign on its last source
    // but not on the address before it, and `mov` may read a resource-like operand only where its
    // register file permits.
    const struct {
        const char* allowed;
        const char* refused;
    } cases[] = {
        // Opcodes that compare or test must say how; one of them never did.
        {"setp_eq p0, r0, r1", "setp p0, r0, r1"},
        {"dsetp p0, r0, r1", "if r0.x"},
        // Signs suit signed types alone, source by source.
        {"iadd r0, |r1|, -r2", "uadd r0, |r1|, r2"},
        {"fetch_imax r0.x, u0, r1, -r2", "fetch_imax r0.x, u0, -r1, r2"},
        {"mov r0, -c3", "mov r0, c3[1]"},
        {"sneg r0, -r1", "sneg r0, -c1"},
        // Samplers and resources stand in their own slots.
        {"sample r0, v0, t0, s0", "sample r0, v0, s0, t0"},
        {"gather4_po r0, v0, r1, t0, s0", "gather4_po r0, v0, t0, s0, r1"},
        {"sample(2d) r0, v0, t0[r1.x], s0[r1.y]", "sample r0, v0, t0[r1.x], s0"},
        {"ld r0, r1, u2", "sample r0, v0, u2, s0"},
        {"ld_structured r0, r1, r2, t0", "ld_structured r0, r1, t0, r2"},
        {"sample r0, v0, t1, s0", "sample(2d) r0, v0, t1[r1.x], s0"},
        {"sample r0, v0+(1, 0, 0), t1, s0", "sample r0, v0, t1[3], s0"},
        // Memory is written by some opcodes only.
        {"store_raw u0, r0, r1", "mov u0, r0"},
        {"fetch_add r0, u0, r1, r2", "fetch_add r0, t0, r1, r2"},
        // Index registers name one component and carry no modifier.
        {"mov r1[r2.x], r0", "mov r1[r2.xyzw], r0"},
        {"mov r1[v2.x], r0", "mov r1[c2.x], r0"},
        {"mov r0, r1[cb0.w]", "mov r0, r1[o0.w]"},
        // Either the register number or the second index picks a constant buffer.
        {"mov r0, cb0[4]{r1.x}", "mov r0, cb1[4]{r1.x}"},
        {"mov r0, cb1[4]", "mov r0, cb1[4]{2}"},
        {"if_nz p0.x", "if_nz p0"},
        {"breakp_nz p0.x", "movc_nz r0, p0.x, r1, r2"},
        {"(!p0) mov r0, r1", "(r0) mov r0, r1"},
        // Pointers.
        {"mov ptr0, ptr1", "add ptr0, r0, r1"},
        {"movc_nz ptr0, r0, ptr1, ptr2", "movc_nz ptr0, ptr1, r1, r2"},
        {"ptr_fetch_add r0, ptr1, r1", "ptr_fetch_add ptr1, r0, r1"},
        {"samplepos r0, rast, r1", "mov r0, rast"},
        {"mov r0, dbg.xyxy", "mov r0, dbg.zyxy"},
        {"mov null, tid", "mov tid, r0"},
        {"mov pf0, pf1", "mov v0, r0"},
        {"append r0, u0, 3:0, 6:r1", "append r0, u0, 3:0, 0:r1"},
    };
    for (const auto& [allowed, refused] : cases) {
        EXPECT_TRUE(IsAllowed(ParseInstruction(allowed))) << allowed;
        EXPECT_FALSE(IsAllowed(ParseInstruction(refused))) << refused;
    }
}

TEST(InstructionCheck, ImmediatesHaveOneOrFourValuesInOrder) {
    // For an immediate, number holds the count of its values. Two is refused although it lies
    // between the allowed counts, and the large ones must be refused before anything is read by
    // them.
    for (uint32_t count : {0u, 1u, 2u, 4u, 5u, UINT32_MAX}) {
        CShaderInstruction instruction = ParseInstruction("mov r0, 1.0");
        instruction.GetWritableSourceOperand(0).number = count;
        EXPECT_EQ(IsAllowed(std::move(instruction)), count == 1 || count == 4) << count;
    }
    const struct {
        // Two bits per component, x lowest: 0xE4 is xyzw, 0x55 is yyyy and 0x1B is wzyx. The
        // original order and one repeated component pass, a reversal does not.
        uint32_t swizzle;
        bool isAllowed;
    } cases[] = {{0xE4, true}, {0x00, true}, {0x55, true}, {0xFF, true}, {0x1B, false}};
    for (const auto& [swizzle, isAllowed] : cases) {
        CShaderInstruction instruction = ParseInstruction("mov r0, 1.0");
        instruction.GetWritableSourceOperand(0).SetSwizzle(swizzle);
        EXPECT_EQ(Succeeded(instruction.Check()), isAllowed) << swizzle;
        // Check puts the plain order in place in each of these cases, even for the swizzle that it
        // refuses.
        EXPECT_EQ(instruction.GetSourceOperand(0).GetSwizzle(), 0xE4u) << swizzle;
    }
}

TEST(InstructionCheck, WhatIsNoInstructionPassesAsABareToken) {
    // 330 is 0x14A, the word to which `end` is encoded. None of these carries operands, so the
    // size is that of the opcode token, four bytes.
    for (uint32_t opcode : {0u, 330u, 331u, 511u}) {
        CShaderInstruction instruction(SOpcodeToken{opcode});
        EXPECT_EQ(instruction.Check(), kSuccess) << opcode;
        EXPECT_EQ(instruction.GetEncodedSize(), 4u) << opcode;
    }
}

} // namespace
