/*
 * Checks the record that holds one shader instruction: some operand slots lie inline in it, more
 * are allocated when an instruction needs them, and an index past the capacity reads a default and
 * drops writes. Tests parse a line of text, change the record through its setters or copy
 * functions and print it again, so one expected string covers opcode, operands, modifiers and
 * index offsets together. They therefore lean on the parser and printer, whose round trip has
 * tests of its own. The last two follow one record through reuse and through failing allocations.
 */
#include "dovr3d/il/shader_instruction.h"

#include <bit>

#include <gtest/gtest.h>

#include "services/result.h"
#include "support/allocation_failures.h"
#include "support/il_text/parser.h"
#include "support/il_text/printer.h"

namespace {

using namespace Dovr3D;
using il_text::ParseInstruction;
using il_text::Print;

// The parsed line leaves the record with its inline slots, 4 for destinations and 7 for sources.
// Indices 4 and 7 are thus the first ones out of range, and UINT32_MAX shows that the check holds
// at the far end too.
TEST(ShaderInstruction, SlotsPastTheCapacityReadAsDefaultAndIgnoreWrites) {
    CShaderInstruction instruction = ParseInstruction("mov r1.x, r2.y");
    EXPECT_EQ(instruction.GetDestinationOperand(4), SDestinationToken());
    EXPECT_EQ(instruction.GetDestinationOperand(4).bits, 0x3C0u);
    EXPECT_EQ(instruction.GetSourceOperand(7).bits, 0x3900u);

    instruction.SetSourceOperand(7, {ERegisterType::Input, 3});
    instruction.SetSourceIndexOffset(7, 3);
    instruction.SetDestinationOperand(UINT32_MAX, {ERegisterType::Output, 3});
    EXPECT_EQ(instruction.GetSourceIndexOffset(7), 0u);
    EXPECT_EQ(Print(instruction), "mov r1.x, r2.yyyy");

    // A writable reference has to refer to something, so an index past the capacity yields slot 0.
    // Unlike the setters, which ignore such an index, a write through this reference would change
    // the first operand.
    EXPECT_EQ(&instruction.GetWritableSourceOperand(7), &instruction.GetWritableSourceOperand(0));
    EXPECT_EQ(&instruction.GetWritableDestinationOperand(4),
        &instruction.GetWritableDestinationOperand(0));
}

// On a register the modifiers are kept as flags, while on an immediate they are worked into the
// values. The opcode decides how these are read: mov negates floats, so 0.0 becomes -0.0, and ineg
// negates integers, so 0 stays 0.
TEST(ShaderInstruction, ModifiersFlagRegistersAndChangeImmediates) {
    const struct {
        const char* before;
        const char* negated;
        const char* absolute;
        const char* negatedAbsolute;
    } cases[] = {
        {"mov r0.xyzw, r1.xyzw", "mov r0.xyzw, -r1.xyzw", "mov r0.xyzw, |r1.xyzw|",
            "mov r0.xyzw, -|r1.xyzw|"},
        {"mov r0.xyzw, -r1.xyzw", "mov r0.xyzw, r1.xyzw", "mov r0.xyzw, |r1.xyzw|",
            "mov r0.xyzw, -|r1.xyzw|"},
        {"mov r0.xyzw, (1.0, -2.0, 0.0, 0.5)", "mov r0.xyzw, (-1.0, 2.0, -0.0, -0.5)",
            "mov r0.xyzw, (1.0, 2.0, 0.0, 0.5)", "mov r0.xyzw, (-1.0, -2.0, -0.0, -0.5)"},
        // The smallest integer has no counterpart.
        {"ineg r0.xyzw, (1, -2, 0, -2147483648)", "ineg r0.xyzw, (-1, 2, 0, -2147483648)",
            "ineg r0.xyzw, (1, 2, 0, -2147483648)", "ineg r0.xyzw, (-1, -2, 0, -2147483648)"},
    };
    // The steps build on each other. Negating twice must restore the text, which shows that
    // SetSourceNegate toggles; absolute then drops a negation that was there before, as for -r1;
    // and the last call starts from the absolute form, not from the original one.
    for (const auto& [before, negated, absolute, negatedAbsolute] : cases) {
        CShaderInstruction instruction = ParseInstruction(before);
        instruction.SetSourceNegate(0);
        EXPECT_EQ(Print(instruction), negated);
        instruction.SetSourceNegate(0);
        EXPECT_EQ(Print(instruction), before);
        instruction.SetSourceAbsolute(0);
        EXPECT_EQ(Print(instruction), absolute);
        instruction.SetSourceNegatedAbsolute(0);
        EXPECT_EQ(Print(instruction), negatedAbsolute);
    }
}

// Setting offsets of 0, 0, 0 is the same as having none, so it also takes back offsets set
// earlier. One component other than zero is enough to make them count.
TEST(ShaderInstruction, TexelOffsetsCountUnlessAllAreZero) {
    CShaderInstruction instruction = ParseInstruction("sample r0, v0, t0, s0");
    instruction.SetTexelOffsets(0, 0, 1);
    EXPECT_TRUE(instruction.GetSourceOperand(0).HasTexelOffsets());
    instruction.SetTexelOffsets(0, 0, 0);
    EXPECT_FALSE(instruction.GetSourceOperand(0).HasTexelOffsets());
}

TEST(ShaderInstruction, CopiesOperandsWithAllThatBelongsToThem) {
    const CShaderInstruction from =
        ParseInstruction("add r1[r2[3].x + 4].xy, cb0[r1.x + 5]{r2.y + 6}, (1.0, 2.0, 3.0, 4.0)");
    // The target starts with r0 everywhere, so what was not copied stays visible. The first number
    // is the slot in the source record and the second the slot in the target: source 0 lands in
    // slot 2 and source 1 in slot 0, while slot 1 and the opcode stay. Relative indices, both
    // index dimensions and immediate values have to come along.
    CShaderInstruction to = ParseInstruction("mad r0, r0, r0, r0");
    to.CopyDestinationOperand(from, 0, 0);
    to.CopySourceOperand(from, 0, 2);
    to.CopySourceOperand(from, 1, 0);
    EXPECT_EQ(Print(to), "mad r1[r2[3].x + 4].xy, (1.0, 2.0, 3.0, 4.0), r0.xyzw, "
                         "cb0[r1.x + 5]{r2.y + 6}.xyzw");
}

// Nine numbered sources, two more than the 7 inline slots, so a record needs an allocation to hold
// this line.
constexpr const char* kManySources = "append r0.xyzw, u0.xyzw, 1:0x1, 2:0x2, 3:0x3, 4:0x4, 5:0x5, "
                                     "6:0x6, 7:0x7, 8:(0x1, 0x2, 0x3, 0x4), 9:r1.xyzw";

// A short instruction copied over a long one must not show leftovers of it, neither operands nor
// numbers.
TEST(ShaderInstruction, OneRecordServesInstructionAfterInstruction) {
    CShaderInstruction instruction;
    ASSERT_EQ(instruction.CopyFrom(ParseInstruction(kManySources)), kSuccess);
    EXPECT_EQ(Print(instruction), kManySources);
    ASSERT_EQ(instruction.CopyFrom(ParseInstruction("mov_pp r1.x, -r2[3].xyzw")), kSuccess);
    EXPECT_EQ(Print(instruction), "mov_pp r1.x, -r2[3].xyzw");

    // Reset brings the capacity back to the inline 7 and the slots back to their defaults, which
    // is why append now prints seven numbered operands, with the number 0 and no register.
    instruction.Reset();
    EXPECT_EQ(instruction.GetSourceCapacity(), 7u);
    instruction.SetOpcodeToken(EShaderOpcode::Append);
    EXPECT_EQ(Print(instruction), "append none0.xyzw, none0.xyzw, 0:none0.xyzw, 0:none0.xyzw, "
                                  "0:none0.xyzw, 0:none0.xyzw, 0:none0.xyzw, 0:none0.xyzw, "
                                  "0:none0.xyzw");
}

// Asking for 6 destinations and 9 sources exceeds both inline capacities. When that fails, the
// capacity must remain what the record can really store, so that the writes to slots 7 and 8 are
// dropped, and a later copy of the large instruction must still succeed.
TEST(ShaderInstruction, WithoutMemoryOnlyTheInlineSlotsRemain) {
    const CShaderInstruction large = ParseInstruction(kManySources);
    EXPECT_EQ(WithEachAllocationFailing([&] {
        CShaderInstruction instruction;
        if (Succeeded(instruction.AllocateOperandSlots(6, 9)))
            return;
        // Whatever was allocated, each slot below the capacity can be written.
        for (uint32_t slot = 0; slot < 9; ++slot) {
            instruction.SetDestinationOperand(slot, {ERegisterType::Output, slot});
            instruction.SetSourceOperand(slot, {ERegisterType::Input, slot});
        }
        EXPECT_EQ(instruction.GetSourceCapacity(), 7u);
        EXPECT_EQ(instruction.CopyFrom(large), kSuccess);
    }),
        2u);
    // The large instruction was parsed beforehand, so the failure hits the copy. A copy that fails
    // leaves no opcode behind, and nobody can take the record for a complete instruction.
    sim::FailAllocation(1);
    CShaderInstruction copy;
    EXPECT_EQ(copy.CopyFrom(large), kOutOfMemory);
    EXPECT_TRUE(sim::StopFailingAllocations());
    EXPECT_EQ(copy.GetOpcode(), EShaderOpcode::None);
}

} // namespace
