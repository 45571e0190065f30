/*
 * Appends shader instructions to a CShaderInstructionList, reads them back and compares the result
 * with the source text. Appending lengthens the encoded stream, while BuildIndex decodes it and
 * settles which instructions can be fetched by number, so the two steps are tested apart. Other
 * tests use an instruction that is refused, a stream cut in the middle of an instruction, and
 * allocations that fail.
 */
#include "dovr3d/il/instruction_list.h"

#include <algorithm>
#include <vector>

#include <gtest/gtest.h>

#include "support/allocation_failures.h"
#include "support/il_text/parser.h"
#include "support/il_text/printer.h"

namespace {

using namespace Dovr3D;
using il_text::AppendText;
using il_text::Normalize;
using il_text::ParseInstruction;
using il_text::Print;

constexpr const char* kText = R"(
    loop
    mov r0, r1
    breakp_nz p0.x
    append r0, u0, 1:1, 2:2, 3:3, 4:4, 5:5, 6:6, 7:7, 8:8
    endloop
    end)";

std::string Repeat(std::string_view text, uint32_t count) {
    std::string repeated;
    while (count-- > 0)
        repeated += text;
    return repeated;
}

TEST(InstructionList, GivesBackWhatWasAppended) {
    CShaderInstructionList list;
    EXPECT_TRUE(list.IsEmpty());
    EXPECT_EQ(list.BuildIndex(), kSuccess);
    AppendText(list, kText);
    EXPECT_EQ(Print(list), Normalize(kText));

    // More than one chunk of the stream, and the index made anew.
    const std::string more = Repeat("loop\nmov r3, (1.0, 2.0, 3.0, 4.0)\n", 500);
    AppendText(list, more);
    EXPECT_EQ(Print(list), Normalize(kText + ("\n" + more)));
}

TEST(InstructionList, InstructionsShowOnceTheyAreIndexed) {
    CShaderInstructionList list;
    CShaderInstruction mov = ParseInstruction("mov r0, r1");
    ASSERT_EQ(list.Append(mov), kSuccess);
    CShaderInstruction read = ParseInstruction("add r2, r3, r4");
    // Before BuildIndex this call succeeds but leaves its output alone. That is why read starts as
    // an add: a mov would not show whether it had been overwritten.
    EXPECT_EQ(list.GetInstruction(0, read), kSuccess);
    EXPECT_EQ(read.GetOpcode(), EShaderOpcode::Add);

    ASSERT_EQ(list.BuildIndex(), kSuccess);
    // Joining later instructions moves those before them.
    for (uint32_t i = 0; i < 1000; ++i)
        ASSERT_EQ(list.Append(mov), kSuccess);
    // All 1001 copies are in the stream, yet the count stays at 1 because the index was built
    // after the first one.
    EXPECT_EQ(list.GetEncoded().size(), 1001u * mov.GetEncodedSize());
    EXPECT_EQ(list.GetInstructionCount(), 1u);
    ASSERT_EQ(list.GetInstruction(0, read), kSuccess);
    EXPECT_EQ(Print(read), Print(mov));
}

TEST(InstructionList, RefusedInstructionsLeaveNothing) {
    CShaderInstructionList list;
    // v0 is an input register and no valid destination, so Append must refuse the mov and leave
    // the stream empty.
    CShaderInstruction instruction = ParseInstruction("mov v0, r1");
    EXPECT_EQ(list.Append(instruction), kInvalidRequest);
    EXPECT_TRUE(list.IsEmpty());
}

TEST(InstructionList, IndexEndsBeforeWhatDoesNotDecode) {
    CShaderInstruction mov = ParseInstruction("mov r0, r1");
    ASSERT_EQ(mov.Check(), kSuccess);
    std::vector<uint8_t> encoded(mov.GetEncodedSize());
    ASSERT_EQ(mov.Encode(encoded.data()), kSuccess);

    CShaderInstructionList list;
    ASSERT_EQ(list.AppendEncoded(encoded), kSuccess);
    // Nine bytes do not make a whole mov. BuildIndex reports that but keeps the one instruction it
    // could decode, and finds both once the bytes from nine on have been joined.
    ASSERT_EQ(list.AppendEncoded(std::span(encoded).first(9)), kSuccess);
    EXPECT_EQ(list.BuildIndex(), kInvalidRequest);
    EXPECT_EQ(list.GetInstructionCount(), 1u);
    // The rest of it arrives.
    ASSERT_EQ(list.AppendEncoded(std::span(encoded).subspan(9)), kSuccess);
    EXPECT_EQ(list.BuildIndex(), kSuccess);
    EXPECT_EQ(Print(list), Normalize("mov r0, r1\nmov r0, r1"));
}

TEST(InstructionList, EveryFailedAllocationIsReported) {
    // Parsed outside the lambda, so that the allocations made to fail are the list's and not the
    // parser's. Fifty copies of six instructions make 300.
    il_text::SProgram program = il_text::ParseProgram(Repeat(std::string(kText) + "\n", 50));
    const uint32_t failures = WithEachAllocationFailing([&] {
        CShaderInstructionList* list = nullptr;
        uint32_t result = CShaderInstructionList::Create(list);
        for (size_t i = 0; Succeeded(result) && i < program.instructions.size(); ++i)
            result = list->Append(program.instructions[i]);
        if (Succeeded(result))
            result = list->BuildIndex();
        if (Succeeded(result))
            EXPECT_EQ(list->GetInstructionCount(), program.instructions.size());
        else
            EXPECT_EQ(result, kOutOfMemory);
        SafeRelease(list);
    });
    EXPECT_GT(failures, 5u);
}

} // namespace
