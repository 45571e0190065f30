/*
 * Checks the textual form of shader code that other tests use to write their input and
 * expectations. Canonical lines must survive parsing and printing unchanged, each opcode must be
 * read back as itself, and shorthand must be expanded in one fixed way. Declarations are checked
 * by their parsed fields, and faulty text by the start of the error that the parser throws.
 */
#include <gtest/gtest.h>

#include "support/il_text/parser.h"
#include "support/il_text/printer.h"

namespace {

using namespace Dovr3D;
using namespace il_text;

// These lines are already in the printer's full form, with masks and swizzles written out, since a
// shorter spelling would be printed differently. They cover a mask without components (r1[2]._),
// negative relative offsets, and constants whose form depends on the opcode: mad shows 0.5, imad
// shows -3, and an infinite float is shown by its bits, 0x7f800000.
TEST(IlText, PrintsBackWhatItRead) {
    const char* lines[] = {
        "mov r0.xyzw, -c1.xxxx",
        "mov_sat_pp o3.xw, |v2.wzyx|",
        "mad r0.y, r1.xyzw, -|r2.xyzw|, 0.5",
        "imad r0.y, -3, (1, 2, -4, 0), r1.xyzw",
        "mov r0.xyzw, (1.0, -0.0, 1e-10, 0x7f800000)",
        "(!p0.xxxx) add r0.xyzw, r1.xyzw, cb2[14].xyzw",
        "add r1[r2.x + 3].xyzw, v0[r3.y].xyzw, cb0[r4[7].z + 12].xyzw",
        "add r1[2]._, v0{1}.xyzw, cb0[4]{r1.x + -2}.xyzw",
        "if_nz p0.yyyy",
        "ifc_gt r0.xxxx, 1.0",
        "rep_flag r5.x, 0, 10, 1",
        "callnz_z l7, r0.xyzw",
        "emit_stream m2",
        "imul_sat1 r0.xyzw, r1.xyzw, r2.xyzw, r3.xyzw",
        "sample_c_lz(2darray) r0.xyzw, v1.xyzw+(1, 0, -8), t0[r1.x].zyxw, s0, r2.xyzw",
        "sync_sub5",
        "append r0.x, u0.xyzw, 3:0x7, 6:r1.xyzw",
        "end",
    };
    for (const char* line : lines)
        EXPECT_EQ(Print(ParseInstruction(line)), line);
}

// No mnemonic may be taken for a shorter one with a suffix.
TEST(IlText, KnowsEveryOpcode) {
    // Number 0 is left out. For the others the operands keep their defaults, while comparison and
    // test selector are set so that opcodes whose text includes them have something to print.
    for (uint32_t number = 1; number < kShaderOpcodeCount; ++number) {
        CShaderInstruction instruction(EShaderOpcode{number});
        instruction.GetWritableOpcodeToken().SetComparison(EComparison::NotEqual);
        instruction.GetWritableOpcodeToken().SetTestSelector(ETestSelector::Zero);
        const std::string text = Print(instruction);
        const CShaderInstruction read = ParseInstruction(text);
        // Comparing the tokens finds a mnemonic that was split wrongly into a shorter one and a
        // suffix; comparing the text again finds operands that were lost on the way.
        EXPECT_EQ(read.GetOpcodeToken(), instruction.GetOpcodeToken()) << text;
        EXPECT_EQ(Print(read), text);
    }
}

// The last component given is repeated up to four, so .x becomes .xxxx and .xy becomes .xyyy, and
// a register without a number gets 0. Comments, empty lines and indentation vanish. The sampler
// gets no swizzle, and a whole number given to mov is kept as bits, so 2 is printed as 0x2.
TEST(IlText, FillsInWhatATestLeavesOut) {
    EXPECT_EQ(Normalize(R"(
        ; the shorter, the better
        mov r0, r1.x        ; one letter is repeated
          sample r0, v0.xy, t, s1
        mov r0, 2)"),
        "mov r0.xyzw, r1.xxxx\n"
        "sample r0.xyzw, v0.xyyy, t0.xyzw, s1\n"
        "mov r0.xyzw, 0x2\n");
}

TEST(IlText, ReadsDeclarations) {
    const SProgram program = ParseProgram("dcl r0-r7\n"
                                          "dcl r2[16]\n"
                                          "dcl v1.xy, texcoord3, linear\n"
                                          "dcl u0, buffer, structured, 16\n"
                                          "end\n");
    // The closing end is an instruction, the only one here, and does not count as a declaration.
    ASSERT_EQ(program.declarations.size(), 4u);
    EXPECT_EQ(program.instructions.size(), 1u);
    EXPECT_EQ(program.declarations[0].last, 7u);
    EXPECT_EQ(program.declarations[1].arraySize, 16u);
    const SDeclaration& input = program.declarations[2];
    EXPECT_EQ(input.file, ERegisterType::Input);
    EXPECT_EQ(input.first, 1u);
    // One bit for each component from x upwards: .xy gives 1 + 2 = 3.
    EXPECT_EQ(input.mask, 3u);
    EXPECT_EQ(input.usage, EShaderUsage::TextureCoordinate);
    EXPECT_EQ(input.usageIndex, 3u);
    EXPECT_EQ(input.interpolation, EInterpolationMode::Linear);
    EXPECT_EQ(program.declarations[3].returnKind, EResourceReturnKind::Structured);
    EXPECT_EQ(program.declarations[3].stride, 16u);
}

TEST(IlText, SaysWhereAMistakeIs) {
    const struct {
        const char* text;
        const char* mistake;
    } cases[] = {
        {"mov r0, r1\nmvo r0, r1", "line 2: 'mvo' is no opcode"},
        {"mov_xx r0, r1", "line 1: '_xx' is no suffix of an opcode"},
        {"mov r0", "line 1: 'mov' has 1 destinations and 1 sources; one is missing"},
        {"mov r0, r1, r2", "line 1: the line should end at ', r2'"},
        {"mov q0, r1", "line 1: 'q' is no register file"},
        {"mov r0.xq, r1", "line 1: 'q' is no component"},
        {"mov r0, 99999999999", "line 1: '99999999999' is no number of 32 bits"},
        {"mov r0, cb0[r1.x", "line 1: expected ']'"},
        {"\ndcl v0, blue", "line 2: 'blue' says nothing about a register"},
    };
    // Text that is accepted reaches ADD_FAILURE. Comparing only the start of the message leaves
    // the parser free to add details after it, and an exception of another type is not caught
    // here, so it fails the test.
    for (const auto& [text, mistake] : cases) {
        try {
            ParseProgram(text);
            ADD_FAILURE() << "accepted: " << text;
        } catch (const CSyntaxError& error) {
            EXPECT_TRUE(std::string_view(error.what()).starts_with(mistake)) << error.what();
        }
    }
}

} // namespace
