/*
 * Compares what the disassembler prints with expected listings, for single instructions, for a
 * compacted kernel and for a generation that it doesn't know. List runs DisassembleKernel over raw
 * words, expects success and returns the text, so a test only names a generation, the words and
 * the lines. The last test calls DisassembleKernel itself, because there a failure is the right
 * answer.
 */
#include "dovr3d/compiler/backend/eu/disassembler.h"

#include <gtest/gtest.h>

#include <string>

#include "dovr3d/compiler/backend/eu/compaction_block.h"
#include "dovr3d/compiler/backend/eu/created.h"

namespace Dovr3D {
namespace {

std::string List(uint32_t generation, const SEUInstruction* code, uint32_t count) {
    Ktl::CString<CAllocator> text;
    EXPECT_EQ(DisassembleKernel(PlatformOf(generation), reinterpret_cast<const uint8_t*>(code),
                  count * sizeof(*code), text),
        kSuccess);
    // Without output the text is null, and a std::string can't be made from that.
    return text.GetText() ? text.GetText() : "";
}

// Each instruction is listed by itself, so none depends on the one before it. Fields that can't be
// printed show as ERROR within the line, and the call still succeeds.
TEST(Disassembler, PrintsEachKindOfOperands) {
    struct SLine {
        uint32_t generation;
        SEUInstruction instruction;
        const char* text;
    };
    // Jump distances are signed 16-bit halves. The break's 0xFFFA0004 prints as 4 and -6, low half
    // first, and the call's 0xFFEC as -20. The if and endif of generation 6 keep theirs in the
    // upper half of the second word, so 0x0002000C prints as 2. An immediate of type uw shows only
    // its low half: 0x00012345 is listed as 0x2345.
    constexpr SLine kLines[] = {
        {kGeneration7, {{0x00600201, 0x20400161, 0x00000000, 0x00012345}},
            "      mov       (8) r2.0<1>:ud  0x2345:uw  { Align1, Q1, NoMask }"},
        {kGeneration7, {{0x0480A010, 0x200077BC, 0x068D014C, 0x00006180}},
            "      cmp.ge.f1.1        (16) null<1>:f   r10.3<8;8,1>:f   -(abs)r12.0<0;1,0>:f   { "
            "Align1, H2, Switch }"},
        {kGeneration7, {{0x90790040, 0x24207FBC, 0x00699C10, 0x3F800000}},
            "(-f0.0.all8h  )       add.sat   (8) acc1.0<1>:f   r[a0.7,16]<4;4,1>:f   0x3F800000:f  "
            " { Align1, Q1, AccWrEn }"},
        {kGeneration7, {{0x00601C41, 0x4080E739, 0x008D00C0, 0x008D0104}},
            "      mul       (8) r4.0<2>:df   r6.0<8;8,1>:df   r8.1<8;8,1>:df   { Align1, Q2, N4, "
            "NoDDClr, NoDDChk }"},
        {kGeneration7, {{0x0A600038, 0x202077BD, 0x008D0020, 0x008D0040}},
            "     math       (8) r1.0<1>:f   r1.0<8;8,1>:f   r2.0<8;8,1>:f   0x0A { Align1, Q1 }"},
        {kGeneration7, {{0x07600031, 0x20000C20, 0x008D0E00, 0x82000010}},
            "     send       (8) null<1>:ud  r112.0<8;8,1>:ud 0x27  0x02000010 { Align1, Q1 }"},
        {kGeneration7, {{0x00620154, 0x213377BD, 0x006E00EE, 0x006E00F4}},
            "(+f0.0.x      )       dp4       (8) r9.4.xy:f   r7.0<4>.zwzw:f   r7.4<4>.xyzw:f   { "
            "Align16, Q1 }"},
        {kGeneration7, {{0x0060015B, 0x093E0080, 0x390015C9, 0x01072006}},
            "      mad       (8) r9.1.xyzw:f   r1.2<0>.xyzw:f   -r3.0<4>.xyzw:f   r4.0<4>.xyzw:f   "
            "{ Align16, Q1 }"},
        {kGeneration7, {{0x00810022, 0x00000000, 0x00000000, 0x000A0008}},
            "(+f0.0.xyzw   )        if (16)   8    10   { Align1, H1 }"},
        {kGeneration7, {{0x00800027, 0x00000000, 0x00000000, 0x0000FFF8}},
            "    while (16)   -8   { Align1, H1 }"},
        {kGeneration7, {{0x00800028, 0x00000000, 0x00000000, 0xFFFA0004}},
            "    break      (16)   4    -6   { Align1, H1 }"},
        {kGeneration7, {{0x00000021, 0x340000A0, 0x000000A4, 0x00000000}},
            "      brd       (1)  r5.1<0;1,0>:d   { Align1 }"},
        {kGeneration7, {{0x00000030, 0x32000000, 0x00001200, 0x00000000}},
            "     wait  (1) n0.0<1>:ud  n0.0<0;1,0>:ud  { Align1 }"},
        {kGeneration7, {{0x0000007E, 0x00000000, 0x00000000, 0x00000000}}, "      nop { Align1 }"},
        {kGeneration7, {{0x00801003, 0x00000000, 0x00000000, 0x00000000}},
            "    ERROR { Align1ERROR }"},
        {kGeneration7, {{0x00600001, 0x21400021, 0x01E08000, 0x00000000}},
            "      mov       (8) r10.0<1>:ud  r[a0.0,0]<ERROR;1,0>:ud  { Align1, Q1 }"},
        {kGeneration6, {{0x00600013, 0x206035AE, 0x008D0022, 0x008D0020}},
            "      max       (8) m3.0<1>:w   r1.1<8;8,1>:w   r1.0<8;8,1>:w   { Align1, Q1 }"},
        {kGeneration6, {{0x05600022, 0x00081CAC, 0x008D0060, 0x00000007}},
            "       if.l    (8)  null  r3.0<8;8,1>:d   0x00000007:d    8   { Align1, Q1 }"},
        {kGeneration6, {{0x00600025, 0x0002000C, 0x00000000, 0x00000000}},
            "    endif  2   { Align1, Q1 }"},
        {kGeneration6, {{0x0020002C, 0xBC000085, 0x00450000, 0x0000FFEC}},
            "     call  (2) r[a0.7,0]<1>:d   null<2;2,1>:d    -20   { Align1 }"},
    };
    // The table leaves out the newline that ends each listed instruction.
    for (const SLine& line : kLines)
        EXPECT_EQ(List(line.generation, &line.instruction, 1), line.text + std::string("\n"));
}

TEST(Disassembler, ListsCompactKernels) {
    // The while goes back 2 units, the length of the native add before it. Once that add is
    // compact it takes 1 unit, so the listing has to show -1.
    SEUInstruction code[] = {
        {{0x00600040, 0x214077BD, 0x008D0180, 0x008D01C0}},
        {{0x00000027, 0x00000000, 0x00000000, 0x0000FFFE}},
        {{0x00600040, 0x214077BD, 0x008D0180, 0x008D01C0}},
    };
    CVorn6InstCompactBlock block(kGeneration7, reinterpret_cast<uint8_t*>(code), sizeof(code));
    ASSERT_EQ(block.Compact(), kSuccess);
    const std::string add = "      add       (8) r10.0<1>:f   r12.0<8;8,1>:f   r14.0<8;8,1>:f   "
                            "{ Align1, Q1, Compacted }\n";
    // All 48 bytes are passed although the kernel now fills only 32, so the zeros behind it must
    // not print a line.
    EXPECT_EQ(List(kGeneration7, code, std::size(code)),
        add + "    while  (1)   -1   { Align1 }\n" + add);
}

TEST(Disassembler, ReportsAnUnknownGeneration) {
    Ktl::CString<CAllocator> text;
    const uint8_t code[16] = {};
    EXPECT_EQ(DisassembleKernel(PlatformOf(11), code, sizeof(code), text), kUnsupportedGeneration);
    // The text has to stay unset, not just empty, when the generation is refused.
    EXPECT_EQ(text.GetText(), nullptr);
}

} // namespace
} // namespace Dovr3D
