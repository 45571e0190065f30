// The machine's own tests: instructions assembled by hand, whose results are plain.
#include "simulator/eu/machine.h"

#include <bit>
#include <cmath>

#include <gmock/gmock.h>

namespace {

using eu::kAccumulator0;
using eu::kAddress;
using eu::kFlag0;
using eu::kGeneration6;
using eu::kGeneration7;
using eu::kGeneration7_5;
using eu::M;
using eu::R;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;

using CWords = std::vector<uint32_t>;

CWords Floats(std::initializer_list<float> values) {
    CWords words;
    for (float value : values) {
        words.push_back(std::bit_cast<uint32_t>(value));
    }
    return words;
}

// r12 and r13 count from 1 to 16, r14 does the same in negative numbers, r15 in floats; r10 and
// r11, where the results go, hold ones.
void FillRegisters(eu::CMachine& machine) {
    for (uint32_t i = 0; i < 16; ++i) {
        machine.SetElement(R(12), i, i + 1);
        machine.SetElement(R(14), i % 8, -int32_t(i % 8) - 1);
        machine.SetElement(R(15), i % 8, float(i % 8) + 1);
        machine.SetElement(R(10), i, ~0u);
    }
}

struct SCase {
    const char* text;
    CWords code;
    CWords expected; // from r10 on
    uint32_t generation = kGeneration7;
};

void Check(const std::vector<SCase>& cases) {
    for (const SCase& test : cases) {
        SCOPED_TRACE(test.text);
        eu::CMachine machine(test.generation, 16);
        FillRegisters(machine);
        EXPECT_TRUE(machine.RunFragment(test.code));
        EXPECT_THAT(
            machine.Get<uint32_t>(R(10), test.expected.size()), ElementsAreArray(test.expected));
    }
}

TEST(EUMachine, RunsTheSameInBothForms) {
    const CWords native = {
        0x00600040, 0x214077BD, 0x008D0180, 0x008D01C0, // add (8) r10:f r12:f r14:f
    };
    const uint8_t compact[] = {0x40, 0x4B, 0x02, 0x20, 0xE7, 0x0A, 0x0C, 0x0E};
    for (const eu::SCode& code : {eu::SCode(native), eu::SCode(compact)}) {
        eu::CMachine machine(kGeneration7, 8);
        machine.Set(R(12), {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f, 7.0f, 8.0f});
        machine.Fill(R(14), 0.5f);
        ASSERT_TRUE(machine.RunFragment(code));
        EXPECT_THAT(
            machine.Get<float>(R(10)), ElementsAre(1.5f, 2.5f, 3.5f, 4.5f, 5.5f, 6.5f, 7.5f, 8.5f));
    }
}

TEST(EUMachine, FindsTheElementsOfEveryRegion) {
    Check({
        {"mov (8) r10:ud r12.2<0;1,0>:ud", {0x00600001, 0x21400021, 0x00000188, 0}, CWords(8, 3)},
        {"mov (8) r10:ud r12<8;4,2>:ud", {0x00600001, 0x21400021, 0x008A0180, 0},
            {1, 3, 5, 7, 9, 11, 13, 15}},
        {"mov (16) r10:ud r12:ud", {0x00800001, 0x21400021, 0x008D0180, 0},
            {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}},
        {"add (8) r10:d r12.1<4;4,0>:d -r12<4;4,0>:d",
            {0x00600040, 0x214014A5, 0x00680184, 0x00684180}, CWords(8, 1)},
        {"mov (8) r10.1<2>:uw r12<16;8,2>:uw", {0x00600001, 0x41420129, 0x00AE0180, 0},
            {0x1FFFF, 0x2FFFF, 0x3FFFF, 0x4FFFF, 0x5FFFF, 0x6FFFF, 0x7FFFF, 0x8FFFF}},
        {"mov (16) r10:ud r12:uw", {0x00800001, 0x21400121, 0x008D0180, 0},
            {1, 0, 2, 0, 3, 0, 4, 0, 5, 0, 6, 0, 7, 0, 8, 0}},
        {"mov (8) r10:d r14<32;8,4>:b", {0x00600001, 0x214002A5, 0x00CF01C0, 0},
            {~0u, ~1u, ~2u, ~3u, ~4u, ~5u, ~6u, ~7u}},
        {"mov (8) r10:w 0x8F654321:v", {0x00600001, 0x2140036D, 0, 0x8F654321},
            {0x20001, 0x40003, 0x60005, 0xFFF8FFFF}},
        {"mov (8) r10:d 0x8F654321:v", {0x00600001, 0x21400365, 0, 0x8F654321},
            {1, 3, 5, ~0u, 1, 3, 5, ~0u}},
        {"mov (4) r10:f 0x80B84830:vf", {0x00400001, 0x214002FD, 0, 0x80B84830},
            Floats({1.0f, 3.0f, -1.5f, -0.0f})},
        {"mov (8) r10.xz:ud r12.wzyx:ud {Align16}", {0x00600101, 0x21450021, 0x0061018B, 0},
            {4, ~0u, 2, ~0u, 8, ~0u, 6, ~0u}},
        {"mov (8) r10:ud r12.4.xyzw<0>:ud {Align16}", {0x00600101, 0x214F0021, 0x000E0194, 0},
            {5, 6, 7, 8, 5, 6, 7, 8}, kGeneration6},
    });
}

TEST(EUMachine, FollowsTheAddressRegister) {
    Check({
        {"mov (1) a0.2:uw 380:uw; "
         "mov (4) r10:ud [a0.2+8]<4;4,1>:ud",
            {0x00000001, 0x22040168, 0, 0x0000017C, 0x00400001, 0x21400021, 0x00698808, 0},
            {2, 3, 4, 5}},
        {"mov (8) a0:uw 0x01234567:v; "
         "mul (8) a0:uw a0:uw 4:uw; "
         "add (8) a0:uw a0:uw 384:uw; "
         "mov (8) r10:ud [a0.0+0]<vxh;1,0>:ud",
            {0x00600001, 0x22000368, 0, 0x01234567, 0x00600041, 0x22002D08, 0x008D0200, 0x00000004,
                0x00600040, 0x22002D08, 0x008D0200, 0x00000180, 0x00600001, 0x21400021, 0x01E08000,
                0},
            {8, 7, 6, 5, 4, 3, 2, 1}},
        {"mov (1) a0.1:uw 400:uw; "
         "mov (1) a0.2:uw 384:uw; "
         "mov (8) r10:ud [a0.1+0]<vxh;4,1>:ud",
            {0x00000001, 0x22020168, 0, 0x00000190, 0x00000001, 0x22040168, 0, 0x00000180,
                0x00600001, 0x21400021, 0x01E98400, 0},
            {5, 6, 7, 8, 1, 2, 3, 4}},
        {"mov (1) a0.0:uw 320:uw; "
         "mov (4) [a0.0+8]:ud r12:ud",
            {0x00000001, 0x22000168, 0, 0x00000140, 0x00400001, 0xA0080021, 0x00690180, 0},
            {~0u, ~0u, 1, 2, 3, 4, ~0u, ~0u}},
    });
}

TEST(EUMachine, ConvertsBetweenTypes) {
    Check({
        {"mul (8) r10:d r15:f -0.7:f", {0x00600041, 0x21407FA5, 0x008D01E0, 0xBF333333},
            {0, ~0u, ~1u, ~1u, ~2u, ~3u, ~3u, ~4u}},
        {"mov (1) r10.0:d 3e9:f; "
         "mov (1) r10.1:ud 3e9:f; "
         "mov.sat (1) r10.2:d 3e9:f; "
         "mov.sat (1) r10.3:ud -1.0:f; "
         "mov.sat (1) r10.4:ud 300:d; "
         "mov.sat (1) r10.20:ub 300:d",
            {0x00000001, 0x214003E5, 0, 0x4F32D05E, 0x00000001, 0x214403E1, 0, 0x4F32D05E,
                0x80000001, 0x214803E5, 0, 0x4F32D05E, 0x80000001, 0x214C03E1, 0, 0xBF800000,
                0x80000001, 0x215000E1, 0, 0x0000012C, 0x80000001, 0x215400F1, 0, 0x0000012C},
            {0x80000000, 3000000000, 0x7FFFFFFF, 0, 300, 0xFFFFFFFF}},
        {"mov (8) r10:f r14:d", {0x00600001, 0x214000BD, 0x008D01C0, 0},
            Floats({-1, -2, -3, -4, -5, -6, -7, -8})},
        {"mul.sat (8) r10:f r15:f 0.25:f", {0x80600041, 0x21407FBD, 0x008D01E0, 0x3E800000},
            Floats({0.25f, 0.5f, 0.75f, 1, 1, 1, 1, 1})},
        {"f32to16 (8) r10:ud r15:f; "
         "f16to32 (8) r10:f -r10<16;8,2>:w",
            {0x00600013, 0x214003A1, 0x008D01E0, 0, 0x00600014, 0x214001BD, 0x00AE4140, 0},
            Floats({-1, -2, -3, -4, -5, -6, -7, -8})},
    });
}

TEST(EUMachine, RoundsAsTheControlRegisterSays) {
    // 1 + 2^-11, halfway between two halves, and 1/3.
    const CWords code = {
        0x00000013, 0x214003E1, 0x00000000, 0x3F801000, // f32to16 (1) r10.0:ud 1.00048828125:f
        0x09000038, 0x214477BD, 0x00000160, 0x00000164, // math.fdiv (1) r10.1:f r11:f r11.1:f
    };
    const struct {
        uint32_t mode;
        uint32_t half;
        uint32_t third;
    } cases[] = {{0, 0x3C00, 0x3EAAAAAB}, {1, 0x3C01, 0x3EAAAAAB}, {2, 0x3C00, 0x3EAAAAAA},
        {3, 0x3C00, 0x3EAAAAAA}};
    for (const auto& test : cases) {
        eu::CMachine machine(kGeneration7, 8);
        machine.Set(R(11), {1.0f, 3.0f});
        machine.Set(eu::kControl, {test.mode << 4});
        ASSERT_TRUE(machine.RunFragment(code));
        EXPECT_THAT(machine.Get<uint32_t>(R(10), 2), ElementsAre(test.half, test.third))
            << test.mode;
    }
    EXPECT_EQ(1.0f / 3.0f, std::bit_cast<float>(0x3EAAAAABu)) << "the test's own mode has changed";
}

TEST(EUMachine, WritesOnlyTheChannelsThatRun) {
    eu::CMachine machine(kGeneration7, 16);
    machine.SetChannels(0x0FA5);
    ASSERT_TRUE(machine.RunFragment({
        0x00600001, 0x21400061, 0x00000000, 0x00000001, // mov (8) r10:ud 1:ud
        0x00601001, 0x21600061, 0x00000000, 0x00000002, // mov (8) r11:ud 2:ud {Q2}
        0x00600201, 0x21800061, 0x00000000, 0x00000003, // mov (8) r12:ud 3:ud {NoMask}
        0x00401001, 0x21A08061, 0x00000000, 0x00000004, // mov (4) r13:ud 4:ud {Q2 N2}
        0x00000001, 0x21C00001, 0x00000800, 0x00000000, // mov (1) r14:ud ce0:ud
    }));
    EXPECT_THAT(machine.Get<uint32_t>(R(10)), ElementsAre(1, 0, 1, 0, 0, 1, 0, 1));
    EXPECT_THAT(machine.Get<uint32_t>(R(11)), ElementsAre(2, 2, 2, 2, 0, 0, 0, 0));
    EXPECT_THAT(machine.Get<uint32_t>(R(12)), Each(3));
    EXPECT_THAT(machine.Get<uint32_t>(R(13)), Each(0));
    EXPECT_EQ(machine.GetElement<uint32_t>(R(14), 0), 0x0FA5u);
}

TEST(EUMachine, PredicatesByEveryMode) {
    const struct {
        const char* text;
        CWords code;
        uint32_t written;
        uint32_t generation = kGeneration7;
    } cases[] = {
        {"(+f0.0) mov (16) r10:ud 1:ud", {0x00810001, 0x21400061, 0, 0x00000001}, 0x0F13},
        {"(-f0.0) mov (16) r10:ud 1:ud", {0x00910001, 0x21400061, 0, 0x00000001}, 0xF0EC},
        {"(+f0.1) mov (16) r10:ud 1:ud", {0x00810001, 0x21400061, 0x02000000, 0x00000001}, 0xF031,
            kGeneration6},
        {"(+f0.0) mov (16) r10:ud 1:ud {H2}", {0x00812001, 0x21400061, 0, 0x00000001}, 0xF031},
        {"(+f0.0) mov (16) r10:ud 1:ud {H2}", {0x00812001, 0x21400061, 0, 0x00000001}, 0x0F13,
            kGeneration6},
        {"(+f0.0.anyv) mov (16) r10:ud 1:ud", {0x00820001, 0x21400061, 0, 0x00000001}, 0xFF33},
        {"(+f0.0.allv) mov (16) r10:ud 1:ud", {0x00830001, 0x21400061, 0, 0x00000001}, 0x0011},
        {"(+f0.0.any2h) mov (16) r10:ud 1:ud", {0x00840001, 0x21400061, 0, 0x00000001}, 0x0F33},
        {"(+f0.0.all2h) mov (16) r10:ud 1:ud", {0x00850001, 0x21400061, 0, 0x00000001}, 0x0F03},
        {"(+f0.0.any4h) mov (16) r10:ud 1:ud", {0x00860001, 0x21400061, 0, 0x00000001}, 0x0FFF},
        {"(-f0.0.all4h) mov (16) r10:ud 1:ud", {0x00970001, 0x21400061, 0, 0x00000001}, 0xF0FF},
        {"(+f1.0.any8h) mov (16) r10:ud 1:ud", {0x00880001, 0x21400061, 0x04000000, 0x00000001},
            0x00FF},
        {"(+f1.0.all8h) mov (16) r10:ud 1:ud", {0x00890001, 0x21400061, 0x04000000, 0x00000001},
            0x00FF},
        {"(+f1.0.any16h) mov (16) r10:ud 1:ud", {0x008A0001, 0x21400061, 0x04000000, 0x00000001},
            0xFFFF},
        {"(+f1.0.all16h) mov (16) r10:ud 1:ud", {0x008B0001, 0x21400061, 0x04000000, 0x00000001},
            0x0000},
        {"(+f0.0.x) mov (16) r10:ud 1:ud {Align16}", {0x00820101, 0x214F0061, 0, 0x00000001},
            0x0FFF},
        {"(+f0.0.y) mov (16) r10:ud 1:ud {Align16}", {0x00830101, 0x214F0061, 0, 0x00000001},
            0x0F0F},
        {"(+f0.0.w) mov (16) r10:ud 1:ud {Align16}", {0x00850101, 0x214F0061, 0, 0x00000001},
            0x0F00},
        {"(+f0.0.all4h) mov (16) r10:ud 1:ud {Align16}", {0x00870101, 0x214F0061, 0, 0x00000001},
            0x0F00},
    };
    for (const auto& test : cases) {
        eu::CMachine machine(test.generation, 32);
        machine.Set(kFlag0, {0xF0310F13});
        machine.Set(eu::kFlag1, {0x000000FF});
        ASSERT_TRUE(machine.RunFragment(test.code)) << test.text;
        uint32_t written = 0;
        for (uint32_t lane = 0; lane < 16; ++lane) {
            written |= machine.GetElement<uint32_t>(R(10), lane) << lane;
        }
        EXPECT_EQ(written, test.written) << test.text;
    }
}

TEST(EUMachine, SetsFlagsByConditions) {
    const struct {
        const char* text;
        CWords code;
        uint32_t flags; // all ones before
        uint32_t generation = kGeneration7;
    } cases[] = {
        {"cmp.g.f0.0 (8) null:ud r12:ud 5:ud", {0x03600010, 0x20000C20, 0x008D0180, 0x00000005},
            0xFFFFFFE0},
        {"cmp.l.f0.1 (8) null:ud r12:ud 5:ud", {0x05600010, 0x20000C20, 0x028D0180, 0x00000005},
            0xFF0FFFFF},
        {"cmp.z.f0.0 (8) null:d r14:d -3:d", {0x01600010, 0x20001CA4, 0x008D01C0, 0xFFFFFFFD},
            0xFFFFFF04},
        {"cmp.nz.f0.0 (8) null:ud r12:ud 3:ud {Q2}",
            {0x02601010, 0x20000C20, 0x008D0180, 0x00000003}, 0xFFFFFBFF},
        {"cmp.le.f0.0 (16) null:ud r12:ud 4:ud {H2}",
            {0x06802010, 0x20000C20, 0x008D0180, 0x00000004}, 0x000FFFFF},
        {"cmp.le.f0.0 (16) null:ud r12:ud 4:ud {H2}",
            {0x06802010, 0x20000C20, 0x008D0180, 0x00000004}, 0xFFFF000F, kGeneration6},
        {"cmp.ge.f0.0 (8) null.xy:ud r12:ud 2:ud {Align16}",
            {0x04600110, 0x20030C20, 0x006E0184, 0x00000002}, 0xFFFFFFFE},
        {"and.nz.f0.0 (8) null:ud r12:ud 1:ud", {0x02600005, 0x20000C20, 0x008D0180, 0x00000001},
            0xFFFFFF55},
        {"add.l.f0.0 (8) r10:d r14:d 4:d", {0x05600040, 0x21401CA5, 0x008D01C0, 0x00000004},
            0xFFFFFFF0},
        {"add (8) r10:f r15:f -4.5:f; "
         "math.sqrt (8) r10:f r10:f null:f; "
         "mov.u.f0.0 (8) null:f r10:f",
            {0x00600040, 0x21407FBD, 0x008D01E0, 0xC0900000, 0x04600038, 0x214073BD, 0x008D0140,
                0x008D0000, 0x09600001, 0x200003BC, 0x008D0140, 0},
            0xFFFFFF0F},
        {"and.u.f0.0 (1) f0.0:uw f0.0:uw 0xF0:uw", {0x09000005, 0x26002D08, 0x00000600, 0x000000F0},
            0xFFFF00F0, kGeneration6},
        {"cmp.ge.f0.0 (8) null:f r15:f 0x7FC00000:f",
            {0x04600010, 0x20007FBC, 0x008D01E0, 0x7FC00000}, 0xFFFFFF00},
        {"cmpn.ge.f0.0 (8) null:f r15:f 0x7FC00000:f",
            {0x04600011, 0x20007FBC, 0x008D01E0, 0x7FC00000}, 0xFFFFFFFF},
    };
    for (const auto& test : cases) {
        eu::CMachine machine(test.generation, 32);
        FillRegisters(machine);
        machine.Set(kFlag0, {~0u});
        EXPECT_TRUE(machine.RunFragment(test.code)) << test.text;
        EXPECT_EQ(machine.GetElement<uint32_t>(kFlag0, 0), test.flags) << test.text;
    }
}

TEST(EUMachine, ComputesOnIntegers) {
    Check({
        {"cmp.g.f0.0 (8) r10:d r12:d 6:d", {0x03600010, 0x21401CA5, 0x008D0180, 0x00000006},
            {0, 0, 0, 0, 0, 0, ~0u, ~0u}},
        {"mov (1) f0.0:uw 0x0F:uw; "
         "(+f0.0) sel (8) r10:d r12:d r14:d",
            {0x00000001, 0x26000168, 0, 0x0000000F, 0x00610002, 0x214014A5, 0x008D0180, 0x008D01C0},
            {1, 2, 3, 4, ~4u, ~5u, ~6u, ~7u}},
        {"sel.l.f0.0 (8) r10:d r12:d 3:d", {0x05600002, 0x21401CA5, 0x008D0180, 0x00000003},
            {1, 2, 3, 3, 3, 3, 3, 3}},
        {"sel.ge.f0.0 (4) r10:ud r12:ud r14:ud", {0x04400002, 0x21400421, 0x00690180, 0x006901C0},
            {~0u, ~1u, ~2u, ~3u}},
        {"not (1) r10:ud r12:ud; "
         "xor (1) r10.1:ud r12.1:ud 0xF3:ud; "
         "or (1) r10.2:ud r12.2:ud 0xF0:ud",
            {0x00000004, 0x21400021, 0x00000180, 0, 0x00000007, 0x21440C21, 0x00000184, 0x000000F3,
                0x00000006, 0x21480C21, 0x00000188, 0x000000F0},
            {~1u, 0xF1, 0xF3}},
        {"shl (4) r10:ud r12:ud 34:ud; "
         "shr (4) r10.4:ud r14:ud 28:ud",
            {0x00400009, 0x21400C21, 0x00690180, 0x00000022, 0x00400008, 0x21500C21, 0x006901C0,
                0x0000001C},
            {4, 8, 12, 16, 15, 15, 15, 15}},
        {"asr (4) r10:d r14:d 1:d; "
         "asr (4) r10.4:ud r14:ud 31:ud",
            {0x0040000C, 0x21401CA5, 0x006901C0, 0x00000001, 0x0040000C, 0x21500C21, 0x006901C0,
                0x0000001F},
            {~0u, ~0u, ~1u, ~1u, ~0u, ~0u, ~0u, ~0u}},
        {"avg (4) r10:d r12:d 4:d", {0x00400042, 0x21401CA5, 0x00690180, 0x00000004}, {3, 3, 4, 4}},
        {"lzd (4) r10:ud r12:ud; "
         "lzd (1) r10.4:ud 0:ud",
            {0x0040004A, 0x21400021, 0x00690180, 0, 0x0000004A, 0x21500061, 0, 0},
            {31, 30, 30, 29, 32}},
        {"fbh (4) r10:ud r12:ud; "
         "fbh (2) r10.4:d r14:d; "
         "fbh (1) r10.6:ud 0:ud",
            {0x0040004B, 0x21400021, 0x00690180, 0, 0x0020004B, 0x215000A5, 0x004501C0, 0,
                0x0000004B, 0x21580061, 0, 0},
            {31, 30, 30, 29, ~0u, 31, ~0u}},
        {"fbl (4) r10:ud r12:ud; "
         "fbl (1) r10.4:ud 0:ud",
            {0x0040004C, 0x21400021, 0x00690180, 0, 0x0000004C, 0x21500061, 0, 0},
            {0, 1, 0, 2, ~0u}},
        {"cbit (4) r10:ud r12.4:ud; "
         "cbit (4) r10.4:ud r14<4;4,1>:ub",
            {0x0040004D, 0x21400021, 0x00690190, 0, 0x0040004D, 0x21500221, 0x006901C0, 0},
            {2, 2, 3, 1, 8, 8, 8, 8}},
        {"bfrev (4) r10:ud r12:ud", {0x00400017, 0x21400021, 0x00690180, 0},
            {0x80000000, 0x40000000, 0xC0000000, 0x20000000}},
        {"bfe (4) r10:ud r12.3<0>:ud r12.1<0>:ud r14:ud; "
         "bfe (4) r11:d r12.3<0>:d r12.1<0>:d r14:d",
            {0x00400118, 0x0A1E2800, 0x7920C7C9, 0x03872018, 0x00400118, 0x0B1E1400, 0x7920C7C9,
                0x03872018},
            {15, 15, 15, 15, ~0u, ~0u, ~0u, ~0u, ~0u, ~0u, ~0u, ~0u}},
        {"bfi1 (8) r10:ud r12:ud 4:ud; "
         "bfi2 (8) r10:ud r10:ud r12:ud r14:ud",
            {0x00600019, 0x21400C21, 0x008D0180, 0x00000004, 0x0060011A, 0x0A1E2800, 0x3900A1C8,
                0x03872018},
            {~0u, 0xFFFFFFEE, 0xFFFFFFBD, 0xFFFFFF4C, 0xFFFFFE5B, 0xFFFFFC6A, 0xFFFFF879,
                0xFFFFF088}},
        {"addc (2) r10:ud r14:ud 2:ud {AccWrEn}; "
         "mov (2) r10.2:ud acc0:ud",
            {0x1020004E, 0x21400C21, 0x004501C0, 0x00000002, 0x00200001, 0x21480001, 0x00450400, 0},
            {1, 0, 1, 1}},
        {"subb (2) r10:ud r12:ud 2:ud {AccWrEn}; "
         "mov (2) r10.2:ud acc0:ud",
            {0x1020004F, 0x21400C21, 0x00450180, 0x00000002, 0x00200001, 0x21480001, 0x00450400, 0},
            {~0u, 0, 1, 0}},
        {"mul (8) acc0<2>:w r12<16;8,2>:w r14<16;8,2>:w; "
         "add (8) r10<2>:w acc0<16;8,2>:w 100:w",
            {0x00600041, 0x440035AC, 0x00AE0180, 0x00AE01C0, 0x00600040, 0x41403D8D, 0x00AE0400,
                0x00000064},
            {0xFFFF0063, 0xFFFF0060, 0xFFFF005B, 0xFFFF0054, 0xFFFF004B, 0xFFFF0040, 0xFFFF0033,
                0xFFFF0024}},
        {"math.quot (8) r10:d r14:d r12.2<0;1,0>:d; "
         "math.rem (8) r11:d r14:d r12.2<0;1,0>:d",
            {0x0C600038, 0x214014A5, 0x008D01C0, 0x00000188, 0x0D600038, 0x216014A5, 0x008D01C0,
                0x00000188},
            {0, 0, ~0u, ~0u, ~0u, ~1u, ~1u, ~1u, ~0u, ~1u, 0, ~0u, ~1u, 0, ~0u, ~1u}},
        {"mov (8) r10:ud 0:ud; "
         "math.quot (4) r10:d r14:d r10:d; "
         "math.rem (4) r10.4:ud r12:ud r10.4:ud",
            {0x00600001, 0x21400061, 0, 0, 0x0C400038, 0x214014A5, 0x006901C0, 0x00690140,
                0x0D400038, 0x21500421, 0x00690180, 0x00690150},
            {0x80000000, 0x80000000, 0x80000000, 0x80000000, ~0u, ~0u, ~0u, ~0u}},
    });
}

// A 32-bit product takes "mul" and "mach"; "mul" alone reads half of one source.
TEST(EUMachine, MultipliesThroughTheAccumulator) {
    const CWords isSigned = {
        0x00600041, 0x240014A4, 0x008D0180, 0x008D01A0, // mul (8) acc0:d r12:d r13:d
        0x00600001, 0x21400085, 0x008D0400, 0x00000000, // mov (8) r10:d acc0:d
        0x10600049, 0x216014A5, 0x008D0180, 0x008D01A0, // mach (8) r11:d r12:d r13:d {AccWrEn}
        0x00600001, 0x21C00085, 0x008D0400, 0x00000000, // mov (8) r14:d acc0:d
    };
    const CWords isUnsigned = {
        0x00600041, 0x24000420, 0x008D0180, 0x008D01A0, // mul (8) acc0:ud r12:ud r13:ud
        0x00600001, 0x21400001, 0x008D0400, 0x00000000, // mov (8) r10:ud acc0:ud
        0x10600049, 0x21600421, 0x008D0180, 0x008D01A0, // mach (8) r11:ud r12:ud r13:ud {AccWrEn}
        0x00600001, 0x21C00001, 0x008D0400, 0x00000000, // mov (8) r14:ud acc0:ud
    };
    const CWords a = {3, 0x80000000, 0xFFFFFFFF, 0x12345678, 70000, 0x7FFFFFFF, 5, 0x8000FFFF};
    const CWords b = {
        5, 0x80000000, 0xFFFFFFFF, 0x9ABCDEF0, 70000, 0xFFFFFFFE, 0x10000, 0x00010001};
    for (uint32_t generation : {kGeneration6, kGeneration7, kGeneration7_5}) {
        for (const CWords& code : {isSigned, isUnsigned}) {
            SCOPED_TRACE(testing::Message() << generation << (&code == &isSigned ? " signed" : ""));
            eu::CMachine machine(generation, 8);
            machine.Set(R(12), a);
            machine.Set(R(13), b);
            ASSERT_TRUE(machine.RunFragment(code));
            for (uint32_t i = 0; i < 8; ++i) {
                const uint64_t product = code == isSigned
                                             ? uint64_t(int64_t{int32_t(a[i])} * int32_t(b[i]))
                                             : uint64_t{a[i]} * b[i];
                const uint32_t begun =
                    generation == kGeneration6 ? (a[i] & 0xFFFF) * b[i] : a[i] * (b[i] & 0xFFFF);
                EXPECT_EQ(machine.GetElement<uint32_t>(R(10), i), begun) << i;
                EXPECT_EQ(machine.GetElement<uint32_t>(R(11), i), uint32_t(product >> 32)) << i;
                EXPECT_EQ(machine.GetElement<uint32_t>(R(14), i), uint32_t(product)) << i;
            }
        }
    }
}

TEST(EUMachine, ComputesOnFloats) {
    Check({
        {"mad (8) r10:f r15:f r15.0<0>:f r15.yyyy:f",
            {0x0060015B, 0x0A1E0000, 0x3920F1C8, 0x03C2A81E}, Floats({3, 4, 5, 6, 11, 12, 13, 14})},
        {"mad (8) r10.yw:f -r15:f (abs)r15:f r15.3<0>:f",
            {0x0060015B, 0x0A140060, 0x3900F1C8, 0x03DF241E},
            {~0u, 0x40C00000, ~0u, 0x41400000, ~0u, 0x41900000, ~0u, 0x41C00000}, kGeneration6},
        {"mul (8) r11:f r15:f 0.125:f; "
         "lrp (8) r10:f r11:f r15.3<0>:f r15.0<0>:f",
            {0x00600041, 0x21607FBD, 0x008D01E0, 0x3E000000, 0x0060015C, 0x0A1E0000, 0xF920B1C8,
                0x03C7241E},
            Floats({1.375f, 1.75f, 2.125f, 2.5f, 2.875f, 3.25f, 3.625f, 4})},
        {"mul (8) acc0:f r15:f r15:f; "
         "mac (8) r10:f r15:f 2.0:f",
            {0x00600041, 0x240077BC, 0x008D01E0, 0x008D01E0, 0x00600048, 0x21407FBD, 0x008D01E0,
                0x40000000},
            Floats({3, 8, 15, 24, 35, 48, 63, 80})},
        {"dp4 (8) r10:f r15:f r15:f {Align16}", {0x00600154, 0x214F77BD, 0x006E01E4, 0x006E01E4},
            Floats({30, 30, 30, 30, 174, 174, 174, 174})},
        {"dph (4) r10:f r15:f r15:f {Align16}; "
         "dp3 (4) r10.4:f r15:f r15:f {Align16}",
            {0x00400155, 0x214F77BD, 0x006E01E4, 0x006E01E4, 0x00400156, 0x215F77BD, 0x006E01E4,
                0x006E01E4},
            Floats({18, 18, 18, 18, 14, 14, 14, 14})},
        {"dp2 (8) r10.x:f r15:f r15:f {Align16}", {0x00600157, 0x214177BD, 0x006E01E4, 0x006E01E4},
            {0x40A00000, ~0u, ~0u, ~0u, 0x42740000, ~0u, ~0u, ~0u}},
        {"line (8) r10:f r15.4<0;1,0>:f r15:f", {0x00600059, 0x214077BD, 0x000001F0, 0x008D01E0},
            Floats({13, 18, 23, 28, 33, 38, 43, 48})},
        {"mov (8) r17:f 10.0:f; "
         "mov (8) r16:f r15:f; "
         "plane (8) r10:f r15.0<0;1,0>:f r16:f",
            {0x00600001, 0x222003FD, 0, 0x41200000, 0x00600001, 0x220003BD, 0x008D01E0, 0,
                0x0060005A, 0x214077BD, 0x000001E0, 0x008D0200},
            Floats({25, 26, 27, 28, 29, 30, 31, 32})},
        {"mul (8) r11:f r15:f -0.5:f; "
         "rnde (8) r10:f r11:f",
            {0x00600041, 0x21607FBD, 0x008D01E0, 0xBF000000, 0x00600046, 0x214003BD, 0x008D0160, 0},
            Floats({-0.0f, -1, -2, -2, -2, -3, -4, -4})},
        {"mul (8) r11:f r15:f -0.5:f; "
         "rndd (8) r10:f r11:f",
            {0x00600041, 0x21607FBD, 0x008D01E0, 0xBF000000, 0x00600045, 0x214003BD, 0x008D0160, 0},
            Floats({-1, -1, -2, -2, -3, -3, -4, -4})},
        {"mul (8) r11:f r15:f -0.5:f; "
         "rndu (8) r10:f r11:f",
            {0x00600041, 0x21607FBD, 0x008D01E0, 0xBF000000, 0x00600044, 0x214003BD, 0x008D0160, 0},
            Floats({-0.0f, -1, -1, -2, -2, -3, -3, -4})},
        {"mul (8) r11:f r15:f -0.5:f; "
         "rndz (8) r10:f r11:f",
            {0x00600041, 0x21607FBD, 0x008D01E0, 0xBF000000, 0x00600047, 0x214003BD, 0x008D0160, 0},
            Floats({-0.0f, -1, -1, -2, -2, -3, -3, -4})},
        {"mul (8) r11:f r15:f -0.25:f; "
         "frc (8) r10:f r11:f",
            {0x00600041, 0x21607FBD, 0x008D01E0, 0xBE800000, 0x00600043, 0x214003BD, 0x008D0160, 0},
            Floats({0.75f, 0.5f, 0.25f, 0, 0.75f, 0.5f, 0.25f, 0})},
        {"math.inv (16) r10:f r15.3<0;1,0>:f null:f",
            {0x01800038, 0x214073BD, 0x000001EC, 0x008D0000},
            Floats({0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f})},
        {"math.rsq (8) r10:f r15.3<0;1,0>:f null:f; "
         "math.sqrt (1) r10:f r15.3<0;1,0>:f null:f",
            {0x05600038, 0x214073BD, 0x000001EC, 0x008D0000, 0x04000038, 0x214073BD, 0x000001EC, 0},
            Floats({2, 0.5f, 0.5f}), kGeneration6},
        {"math.log (8) r10:f r15:f null:f; "
         "math.exp (8) r10:f r10:f null:f; "
         "rnde (8) r10:f r10:f",
            {0x02600038, 0x214073BD, 0x008D01E0, 0x008D0000, 0x03600038, 0x214073BD, 0x008D0140,
                0x008D0000, 0x00600046, 0x214003BD, 0x008D0140, 0},
            Floats({1, 2, 3, 4, 5, 6, 7, 8})},
        {"math.pow (8) r10:f r15:f r15.1<0;1,0>:f",
            {0x0A600038, 0x214077BD, 0x008D01E0, 0x000001E4},
            Floats({1, 4, 9, 16, 25, 36, 49, 64})},
        {"math.sincos (8) r10:f 0.0:f null:f", {0x08600038, 0x214073FD, 0, 0},
            Floats({0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1})},
    });
}

// Zeros, denormals, infinities and what is no number follow rules of the hardware's own.
TEST(EUMachine, KnowsTheSpecialFloats) {
    constexpr uint32_t kPlusZero = 0, kMinusZero = 0x80000000, kOne = 0x3F800000, kDenormal = 1,
                       kMinusDenormal = 0x80000001, kInfinity = 0x7F800000,
                       kMinusInfinity = 0xFF800000, kNoNumber = 0x7FFFFFFF,
                       kOtherNoNumber = 0x7FC00000;
    const CWords add = {
        0x00000040, 0x214077BD, 0x00000180, 0x000001A0, // add (1) r10:f r12:f r13:f
    };
    const CWords multiply = {
        0x00000041, 0x214077BD, 0x00000180, 0x000001A0, // mul (1) r10:f r12:f r13:f
    };
    const CWords divide = {
        0x09000038, 0x214077BD, 0x00000180, 0x000001A0, // math.fdiv (1) r10:f r12:f r13:f
    };
    const CWords maximum = {
        0x04000002, 0x214077BD, 0x00000180, 0x000001A0, // sel.ge.f0.0 (1) r10:f r12:f r13:f
    };
    const CWords minimum = {
        0x05000002, 0x214077BD, 0x00000180, 0x000001A0, // sel.l.f0.0 (1) r10:f r12:f r13:f
    };
    const struct {
        const CWords& code;
        uint32_t a, b, expected, expectedOn6;
    } cases[] = {
        {add, kInfinity, kMinusInfinity, kNoNumber, kNoNumber},
        {add, kMinusZero, kMinusZero, kMinusZero, kMinusZero},
        {add, kDenormal, kMinusZero, kPlusZero, kPlusZero},
        {add, 0x00800000, kMinusDenormal, 0x007FFFFF, 0x007FFFFF},
        {multiply, kMinusDenormal, kOne, kMinusZero, kMinusZero},
        {multiply, kInfinity, kDenormal, kNoNumber, kNoNumber},
        {divide, kOne, kMinusZero, kMinusInfinity, kMinusInfinity},
        {divide, kDenormal, kDenormal, kNoNumber, kNoNumber},
        {maximum, kMinusZero, kPlusZero, kPlusZero, kMinusZero},
        {minimum, kMinusZero, kPlusZero, kMinusZero, kPlusZero},
        {maximum, kOtherNoNumber, kOne, kOne, kOne},
        {minimum, kOne, kOtherNoNumber, kOne, kOne},
        {maximum, kDenormal, kPlusZero, kDenormal, kDenormal},
    };
    for (const auto& test : cases) {
        for (uint32_t generation : {kGeneration6, kGeneration7}) {
            eu::CMachine machine(generation, 8);
            machine.Set(R(12), {test.a});
            machine.Set(R(13), {test.b});
            ASSERT_TRUE(machine.RunFragment(test.code));
            EXPECT_EQ(machine.GetElement<uint32_t>(R(10), 0),
                generation == kGeneration6 ? test.expectedOn6 : test.expected)
                << &test - cases << " on " << generation;
        }
    }
}

// Generation 7 counts channels and regions of doubles in pairs of 32 bits, 7.5 in doubles.
TEST(EUMachine, ComputesOnDoubles) {
    const struct {
        const char* text;
        CWords code;
        std::vector<double> expected;
        uint32_t generation = kGeneration7;
    } cases[] = {
        {"add (8) r10:df r12:df r13:df", {0x00600040, 0x21406739, 0x008D0180, 0x008D01A0},
            {11, 22, 33, 44}},
        {"add (4) r10:df r12:df r13:df", {0x00400040, 0x21406739, 0x00690180, 0x006901A0},
            {11, 22, 33, 44}, kGeneration7_5},
        {"mul (8) r10:df r12.1<0;2,1>:df r13:df", {0x00600041, 0x21406739, 0x00050188, 0x008D01A0},
            {20, 40, 60, 80}},
        {"mul (4) r10:df r12.1<0;1,0>:df r13:df", {0x00400041, 0x21406739, 0x00000188, 0x006901A0},
            {20, 40, 60, 80}, kGeneration7_5},
        {"mad (8) r10:df r12:df r13:df -r12:df", {0x0060015B, 0x0A1E3E00, 0x3900C1C8, 0x0307201A},
            {-9, -38, -87, -156}},
        {"mov (8) r14:f r12:df; "
         "mov (8) r10:df r14:f",
            {0x00600001, 0x21C0033D, 0x008D0180, 0, 0x00600001, 0x214003B9, 0x008D01C0, 0},
            {1, 2, 3, 4}},
        {"mov (8) r10.zw:df r12.xyxy:df {Align16}", {0x00600101, 0x214C0339, 0x00640184, 0},
            {0, 1, 0, 3}},
        {"mov (4) r10.zw:df r12.xyxy:df {Align16}", {0x00400101, 0x214C0339, 0x00640184, 0},
            {0, 1, 0, 3}, kGeneration7_5},
        {"mov (8) r10:df r12:df {N2}", {0x00600001, 0x21408339, 0x008D0180, 0}, {0, 0, 3, 4}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.text);
        eu::CMachine machine(test.generation, 8);
        machine.SetChannels(0xCF); // the second half of the channels runs in part
        machine.Set(R(12), {1.0, 2.0, 3.0, 4.0});
        machine.Set(R(13), {10.0, 20.0, 30.0, 40.0});
        EXPECT_TRUE(machine.RunFragment(test.code));
        EXPECT_THAT(machine.Get<double>(R(10)), ElementsAreArray(test.expected));
    }
}

// Counts how often a number must be halved, or tripled and increased, until it is 1. Every channel
// takes its own way through the loop. "#n" in the comments is the index of a target.
TEST(EUMachine, LetsEveryChannelTakeItsOwnWay) {
    const CWords onGeneration6 = {
        0x06600010, 0x20001CA4, 0x008D0180, 0x00000001, // cmp.le.f0.0 (8) null:d r12:d 1:d
        0x00610028, 0x00000000, 0x00000000, 0x00140012, // (+f0.0) break (8) #10,#11
        0x00600005, 0x21601CA5, 0x008D0180, 0x00000001, // and (8) r11:d r12:d 1:d
        0x02600022, 0x00081CA0, 0x008D0160, 0x00000000, // if.nz (8) r11:d 0:d #7
        0x00600041, 0x21801CA5, 0x008D0180, 0x00000003, // mul (8) r12:d r12:d 3:d
        0x00600040, 0x21801CA5, 0x008D0180, 0x00000001, // add (8) r12:d r12:d 1:d
        0x00600024, 0x00040000, 0x00000000, 0x00000000, // else (8) #8
        0x00600008, 0x21801CA5, 0x008D0180, 0x00000001, // shr (8) r12:d r12:d 1:d
        0x00600025, 0x00040000, 0x00000000, 0x00000000, // endif (8) #10
        0x00600040, 0x21A01CA5, 0x008D01A0, 0x00000001, // add (8) r13:d r13:d 1:d
        0x00600027, 0xFFEC0000, 0x00000000, 0x00000000, // while (8) #0
        0x00600001, 0x21C000E5, 0x00000000, 0x00000007, // mov (8) r14:d 7:d
    };
    const CWords later = {
        0x06600010, 0x20001CA4, 0x008D0180, 0x00000001, // cmp.le.f0.0 (8) null:d r12:d 1:d
        0x00610028, 0x00000000, 0x00000000, 0x00120012, // (+f0.0) break (8) #10,#10
        0x02600005, 0x20001CA4, 0x008D0180, 0x00000001, // and.nz.f0.0 (8) null:d r12:d 1:d
        0x00610022, 0x00000000, 0x00000000, 0x000A0008, // (+f0.0) if (8) #7,#8
        0x00600041, 0x21801CA5, 0x008D0180, 0x00000003, // mul (8) r12:d r12:d 3:d
        0x00600040, 0x21801CA5, 0x008D0180, 0x00000001, // add (8) r12:d r12:d 1:d
        0x00600024, 0x00000000, 0x00000000, 0x00000004, // else (8) #8
        0x00600008, 0x21801CA5, 0x008D0180, 0x00000001, // shr (8) r12:d r12:d 1:d
        0x00600025, 0x00000000, 0x00000000, 0x00000004, // endif (8) #10
        0x00600040, 0x21A01CA5, 0x008D01A0, 0x00000001, // add (8) r13:d r13:d 1:d
        0x00600027, 0x00000000, 0x00000000, 0x0000FFEC, // while (8) #0
        0x00600001, 0x21C000E5, 0x00000000, 0x00000007, // mov (8) r14:d 7:d
    };
    for (uint32_t generation : {kGeneration6, kGeneration7, kGeneration7_5}) {
        eu::CMachine machine(generation, 8);
        machine.SetChannels(0x7F);
        machine.Set(R(12), {1, 2, 3, 4, 5, 6, 7, 8});
        ASSERT_TRUE(machine.RunFragment(generation == kGeneration6 ? onGeneration6 : later));
        EXPECT_THAT(machine.Get<int32_t>(R(13)), ElementsAre(0, 1, 7, 2, 5, 8, 16, 0));
        EXPECT_THAT(machine.Get<int32_t>(R(14)), ElementsAre(7, 7, 7, 7, 7, 7, 7, 0));
    }
}

TEST(EUMachine, ContinuesHaltsCallsAndReturns) {
    const CWords sumOfOdd = {
        0x00600040, 0x21601CA5, 0x008D0160, 0x00000001, // add (8) r11:d r11:d 1:d
        0x01600005, 0x20001CA4, 0x008D0160, 0x00000001, // and.z.f0.0 (8) null:d r11:d 1:d
        0x00610029, 0x00000000, 0x00000000, 0x00040004, // (+f0.0) cont (8) #4,#4
        0x00600040, 0x214014A5, 0x008D0140, 0x008D0160, // add (8) r10:d r10:d r11:d
        0x05600010, 0x200014A4, 0x028D0160, 0x008D0180, // cmp.l.f0.1 (8) null:d r11:d r12:d
        0x00610027, 0x00000000, 0x02000000, 0x0000FFF6, // (+f0.1) while (8) #0
    };
    const CWords halted = {
        0x03600010, 0x20001CA4, 0x008D0180, 0x00000004, // cmp.g.f0.0 (8) null:d r12:d 4:d
        0x0061002A, 0x00000000, 0x00000000, 0x00040004, // (+f0.0) halt (8) #3,#3
        0x00600001, 0x214000E5, 0x00000000, 0x00000001, // mov (8) r10:d 1:d
        0x00600040, 0x21401CA5, 0x008D0140, 0x00000001, // add (8) r10:d r10:d 1:d
    };
    // Some return early, the others go on; all are back before the thread is.
    const CWords called = {
        0x0020002C, 0x22880005, 0x00000000, 0x00000006, // call (2) r20.2:d #3
        0x00600040, 0x21401CA5, 0x008D0140, 0x00000001, // add (8) r10:d r10:d 1:d
        0x00000020, 0x00000C00, 0x00000000, 0x00000008, // jmpi (1) #7
        0x03600010, 0x20001CA4, 0x008D0180, 0x00000004, // cmp.g.f0.0 (8) null:d r12:d 4:d
        0x0021002D, 0x200000A4, 0x00450288, 0x00000000, // (+f0.0) ret (2) null:d r20.2:d
        0x00600001, 0x214000E5, 0x00000000, 0x00000005, // mov (8) r10:d 5:d
        0x0020002D, 0x200000A4, 0x00450288, 0x00000000, // ret (2) null:d r20.2:d
        0x0000007E, 0x00000000, 0x00000000, 0x00000000, // nop (1)
    };
    // The same with return addresses on a stack of registers, to which r30.0 points.
    const CWords calledByStack = {
        0x00000001, 0x23C00169, 0x00000000, 0x00000288, // mov (1) r30:uw 648:uw
        0x00000201, 0x220E0128, 0x000003C0, 0x00000000, // mov (1) a0.7:uw r30:uw {NoMask}
        0x00000240, 0x23C03DAD, 0x000003C0, 0x00000008, // add (1) r30:w r30:w 8:w {NoMask}
        0x0020002C, 0xBC000005, 0x00000000, 0x00000006, // call (2) [a0.7+0]:d #6
        0x00600040, 0x21401CA5, 0x008D0140, 0x00000001, // add (8) r10:d r10:d 1:d
        0x00000020, 0x00000C00, 0x00000000, 0x00000010, // jmpi (1) #14
        0x03600010, 0x20001CA4, 0x008D0180, 0x00000004, // cmp.g.f0.0 (8) null:d r12:d 4:d
        0x00000240, 0x23C03DAD, 0x000003C0, 0xFFFFFFF8, // add (1) r30:w r30:w -8:w {NoMask}
        0x00000201, 0x220E0128, 0x000003C0, 0x00000000, // mov (1) a0.7:uw r30:uw {NoMask}
        0x0021002D, 0x200000A4, 0x00459C00, 0x00000000, // (+f0.0) ret (2) null:d [a0.7+0]:d
        0x00000240, 0x23C03DAD, 0x000003C0, 0x00000008, // add (1) r30:w r30:w 8:w {NoMask}
        0x00600001, 0x214000E5, 0x00000000, 0x00000005, // mov (8) r10:d 5:d
        0x0020002D, 0x200000A4, 0x00459C00, 0x00000000, // ret (2) null:d [a0.7+0]:d
        0x0000007E, 0x00000000, 0x00000000, 0x00000000, // nop (1)
        0x0000007E, 0x00000000, 0x00000000, 0x00000000, // nop (1)
    };
    const struct {
        const char* what;
        const CWords& code;
        std::vector<int32_t> expected;
    } cases[] = {
        {"cont", sumOfOdd, {1, 1, 4, 4, 9, 9, 16, 16}},
        {"halt", halted, {2, 2, 2, 2, 1, 1, 1, 1}},
        {"call", called, {6, 6, 6, 6, 1, 1, 1, 1}},
        {"call by stack", calledByStack, {6, 6, 6, 6, 1, 1, 1, 1}},
    };
    for (const auto& test : cases) {
        eu::CMachine machine(kGeneration7, 8);
        machine.Set(R(12), {1, 2, 3, 4, 5, 6, 7, 8});
        EXPECT_TRUE(machine.RunFragment(test.code)) << test.what;
        EXPECT_THAT(machine.Get<int32_t>(R(10)), ElementsAreArray(test.expected)) << test.what;
    }
}

TEST(EUMachine, BranchesAllChannelsOfAWideDispatch) {
    eu::CMachine machine(kGeneration7, 32);
    machine.Set(kFlag0, {0x80000001});
    ASSERT_TRUE(machine.RunFragment({
        0x00A10022, 0x00000000, 0x00000000, 0x00060006, // (+f0.0) if (32) #3,#3
        0x00800001, 0x21400061, 0x00000000, 0x00000001, // mov (16) r10:ud 1:ud
        0x00802001, 0x21800061, 0x00000000, 0x00000001, // mov (16) r12:ud 1:ud {H2}
        0x00A00025, 0x00000000, 0x00000000, 0x00000002, // endif (32) #4
    }));
    EXPECT_THAT(machine.Get<uint32_t>(R(10), 16),
        ElementsAre(1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT(machine.Get<uint32_t>(R(12), 16),
        ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1));
}

TEST(EUMachine, JumpsByDistanceRegisterAndPointer) {
    CWords skipped(8, ~0u);
    skipped.resize(16, 2);
    CWords taken(8, 1);
    taken.resize(16, 2);
    Check({
        {"jmpi (1) #2; "
         "mov (8) r10:ud 1:ud; "
         "mov (8) r11:ud 2:ud",
            {0x00000020, 0x00000C00, 0, 0x00000002, 0x00600001, 0x21400061, 0, 0x00000001,
                0x00600001, 0x21600061, 0, 0x00000002},
            skipped},
        {"(+f0.0) jmpi (1) #2; "
         "mov (8) r10:ud 1:ud; "
         "mov (8) r11:ud 2:ud",
            {0x00010020, 0x00000C00, 0, 0x00000002, 0x00600001, 0x21400061, 0, 0x00000001,
                0x00600001, 0x21600061, 0, 0x00000002},
            taken},
        {"brd (1) #2; "
         "mov (8) r10:ud 1:ud; "
         "mov (8) r11:ud 2:ud",
            {0x00000021, 0x00000060, 0, 0x00000004, 0x00600001, 0x21400061, 0, 0x00000001,
                0x00600001, 0x21600061, 0, 0x00000002},
            skipped},
        {"mov (1) r20:ud 4:ud; "
         "brd (1) r20:d; "
         "mov (8) r10:ud 1:ud; "
         "mov (8) r11:ud 2:ud",
            {0x00000001, 0x22800061, 0, 0x00000004, 0x00000021, 0x000000A0, 0x00000280, 0,
                0x00600001, 0x21400061, 0, 0x00000001, 0x00600001, 0x21600061, 0, 0x00000002},
            skipped},
        {"mov (1) r20:ud 0x40004:ud; "
         "brc (1) r20:d; "
         "mov (8) r10:ud 1:ud; "
         "mov (8) r11:ud 2:ud",
            {0x00000001, 0x22800061, 0, 0x00040004, 0x00000023, 0x000000A0, 0x00000280, 0,
                0x00600001, 0x21400061, 0, 0x00000001, 0x00600001, 0x21600061, 0, 0x00000002},
            skipped},
        {"mov (2) r20:ud 32:ud; "
         "brc (1) r20<2;2,1>:d; "
         "mov (8) r10:ud 1:ud; "
         "mov (8) r11:ud 2:ud",
            {0x00200001, 0x22800061, 0, 0x00000020, 0x00000023, 0x000000A0, 0x00450280, 0,
                0x00600001, 0x21400061, 0, 0x00000001, 0x00600001, 0x21600061, 0, 0x00000002},
            skipped, kGeneration7_5},
        {"add (1) ip:ud ip:ud 32:ud; "
         "mov (8) r10:ud 1:ud; "
         "mov (8) r11:ud 2:ud",
            {0x00000040, 0x34000C00, 0x00001400, 0x00000020, 0x00600001, 0x21400061, 0, 0x00000001,
                0x00600001, 0x21600061, 0, 0x00000002},
            skipped, kGeneration6},
    });
}

// Generation 6 runs a wide dispatch in two passes, each for the channels of one half.
TEST(EUMachine, ForksForEachHalfOfADispatch) {
    eu::CMachine machine(kGeneration6, 16);
    machine.Set(eu::kState, {0u, 0u, 0x00F00F0Fu});
    ASSERT_TRUE(machine.RunFragment({
        0x0080002E, 0x00040200, 0x00B10E08, 0x00000000, // fork (16) sr0.8<16;16,1>:ub #2
        0x00800001, 0x21400061, 0x00000000, 0x00000001, // mov (16) r10:ud 1:ud
        0x0080002E, 0x00040200, 0x00B10E0A, 0x00000000, // fork (16) sr0.10<16;16,1>:ub #4
        0x00800001, 0x21800061, 0x00000000, 0x00000002, // mov (16) r12:ud 2:ud
    }));
    EXPECT_THAT(machine.Get<uint32_t>(R(10), 16),
        ElementsAre(1, 1, 1, 1, 0, 0, 0, 0, 1, 1, 1, 1, 0, 0, 0, 0));
    EXPECT_THAT(machine.Get<uint32_t>(R(12), 16),
        ElementsAre(0, 0, 0, 0, 2, 2, 2, 2, 0, 0, 0, 0, 0, 0, 0, 0));
}

TEST(EUMachine, HandsMessagesToTheTest) {
    const CWords onGeneration6 = {
        0x00600001, 0x20600022, 0x008D0180, 0x00000000, // mov (8) m3:ud r12:ud
        0x00600001, 0x20800062, 0x00000000, 0x00000009, // mov (8) m4:ud 9:ud
        0x00000001, 0x26000168, 0x00000000, 0x0000000F, // mov (1) f0.0:uw 0x0F:uw
        0x05610031, 0x20800C41, 0x008D0060, 0x04100123, // (+f0.0) send.5 (8) r4:ud m3:ud 0x4100123
        0x05780031, 0x20800C41, 0x008D0060, 0x04100123, // (-f0.0.any8h) send.5 (8) r4 m3 0x4100123
        0x07600031, 0x20000C40, 0x008D0060, 0x82000010, // send.7 (8) null:ud m3:ud 0x82000010
    };
    // The descriptor stands in the address register, and the response covers the payload.
    const CWords later = {
        0x00600001, 0x20800021, 0x008D0180, 0x00000000, // mov (8) r4:ud r12:ud
        0x00600001, 0x20A00061, 0x00000000, 0x00000009, // mov (8) r5:ud 9:ud
        0x00000001, 0x26000168, 0x00000000, 0x0000000F, // mov (1) f0.0:uw 0x0F:uw
        0x00000001, 0x22000060, 0x00000000, 0x04100123, // mov (1) a0.0:ud 0x04100123:ud
        0x05610031, 0x20800021, 0x008D0080, 0x00000200, // (+f0.0) send.5 (8) r4:ud r4:ud a0
        0x05780031, 0x20800021, 0x008D0080, 0x00000200, // (-f0.0.any8h) send.5 (8) r4:ud r4:ud a0
        0x07600031, 0x20000C20, 0x008D0E00, 0x82000010, // send.7 (8) null:ud r112:ud 0x82000010
    };
    for (uint32_t generation : {kGeneration6, kGeneration7}) {
        SCOPED_TRACE(generation);
        eu::CMachine machine(generation, 8);
        machine.Set(R(12), {1, 2, 3, 4, 5, 6, 7, 8});
        std::vector<uint32_t> functions;
        machine.SetSendHandler([&](const eu::SMessage& message) {
            functions.push_back(message.function);
            EXPECT_EQ(message.endsThread, message.function == 7);
            if (message.endsThread) {
                return;
            }
            EXPECT_EQ(message.descriptor, 0x04100123u);
            EXPECT_EQ(message.channels, 0x0Fu);
            ASSERT_EQ(message.payload.size(), 64u);
            ASSERT_EQ(message.response.size(), 32u);
            for (uint32_t i = 0; i < 8; ++i) {
                message.Respond(0, 7 - i, message.Get<int32_t>(0, i) + message.Get<int32_t>(1, i));
            }
        });
        ASSERT_TRUE(machine.Run(generation == kGeneration6 ? onGeneration6 : later));
        EXPECT_THAT(functions, ElementsAre(5, 7));
        EXPECT_THAT(machine.Get<int32_t>(R(4)), ElementsAre(17, 16, 15, 14, 13, 12, 11, 10));
    }
}

TEST(EUMachine, StopsATestThatLooksBeyondTheMessage) {
    eu::CMachine machine(kGeneration7, 8);
    machine.SetSendHandler([](const eu::SMessage& message) { message.Get<uint32_t>(1, 0); });
    const CWords code = {
        0x05600031, 0x20000C20, 0x008D0080, 0x02000000, // send.5 (8) null:ud r4:ud 0x2000000
    };
    EXPECT_THAT(
        machine.RunFragment(code).message(), HasSubstr("register 1 element 0 in 1 registers"));
}

TEST(EUMachine, SplitsHalvesOverMessageRegisters) {
    eu::CMachine machine(kGeneration6, 16);
    FillRegisters(machine);
    ASSERT_TRUE(machine.RunFragment({
        0x00800001, 0x30600022, 0x008D0180, 0x00000000, // mov (16) m131:ud r12:ud
    }));
    EXPECT_EQ(machine.GetElement<uint32_t>(M(3), 7), 8u);
    EXPECT_EQ(machine.GetElement<uint32_t>(M(4), 0), 0u);
    EXPECT_EQ(machine.GetElement<uint32_t>(M(7), 0), 9u);
}

TEST(EUMachine, WaitsOnlyForWhatWillCome) {
    const CWords code = {
        0x00000030, 0x32000000, 0x00000000, 0x00000000, // wait (1) n0:ud
    };
    eu::CMachine machine(kGeneration7, 8);
    machine.Set(eu::kNotification, {1u});
    EXPECT_TRUE(machine.RunFragment(code));
    EXPECT_THAT(machine.RunFragment(code).message(), HasSubstr("nobody has sent"));
}

TEST(EUMachine, RefusesWhatTheHardwareWould) {
    const struct {
        const char* text;
        CWords code;
        const char* reason;
        uint32_t generation = kGeneration7;
    } cases[] = {
        {"mov (8) r10:ud r12.4<8;8,1>:ud", {0x00600001, 0x21400021, 0x008D0190, 0},
            "row of source 0 crosses"},
        {"mov (16) r10:ud r12<16;8,2>:ud", {0x00800001, 0x21400021, 0x00AE0180, 0},
            "row of source 0 crosses"},
        {"mov (16) r10:ud r12<8;4,2>:ud", {0x00800001, 0x21400021, 0x008A0180, 0},
            "third register"},
        {"mov (8) r10.4:ud r12:ud", {0x00600001, 0x21500021, 0x008D0180, 0}, "destination crosses"},
        {"mov (16) r10:ud r127:ud", {0x00800001, 0x21400021, 0x008D0FE0, 0},
            "beyond the last register"},
        {"mov (16) r10:ud acc1:ud", {0x00800001, 0x21400001, 0x008D0420, 0},
            "beyond the last register"},
        {"mov (8) r10:ud m3:ud", {0x00600001, 0x21400041, 0x008D0060, 0},
            "reads a message register", kGeneration6},
        {"mov (8) m3:ud r12:ud", {0x00600001, 0x20600022, 0x008D0180, 0}, "does not exist"},
        {"mov (8) r10:df r12:ud", {0x00600001, 0x21400039, 0x008D0180, 0}, "doubles do not exist",
            kGeneration6},
        {"bfrev (8) r10:ud r12:ud", {0x00600017, 0x21400021, 0x008D0180, 0},
            "does not exist on this generation", kGeneration6},
        {"and (8) r10:f r12:f r13:f", {0x00600005, 0x214077BD, 0x008D0180, 0x008D01A0},
            "does not compute on this type"},
        {"add (8) r10:f r12:f 1:d", {0x00600040, 0x21401FBD, 0x008D0180, 0x00000001},
            "different arithmetic"},
        {"sel (8) r10:ud r12:ud r13:ud", {0x00600002, 0x21400421, 0x008D0180, 0x008D01A0},
            "nothing to choose by"},
        {"cmp.tmp.f0.0 (8) r10:ud r12:ud r13:ud", {0x0A600010, 0x21400421, 0x008D0180, 0x008D01A0},
            "condition 10"},
        {"cmp.z.f0.1 (8) null:ud r12:ud r13:ud {Q3}",
            {0x01602010, 0x20000420, 0x028D0180, 0x008D01A0}, "f0.1 has no bits"},
        {"mov (16) r10:ud r12:ud {Q2}", {0x00801001, 0x21400021, 0x008D0180, 0},
            "cannot begin at quarter 2"},
        {"math.inv (16) r10:f r12:f null:f", {0x01800038, 0x214073BD, 0x008D0180, 0x008D0000},
            "more than 8 channels", kGeneration6},
        {"math.quot (16) r10:d r12:d r14:d", {0x0C800038, 0x214014A5, 0x008D0180, 0x008D01C0},
            "more than 8 channels"},
        {"mov (8) r10:df r12.xzxz:df {Align16}", {0x00600101, 0x214F0339, 0x00680188, 0},
            "tears a double"},
        {"mov (1) a0.0:uw 4094:uw; "
         "mov (1) r10:ud [a0.0+0]:ud",
            {0x00000001, 0x22000168, 0, 0x00000FFE, 0x00000001, 0x21400021, 0x00008000, 0},
            "leads to byte 4094"},
        {"send.5 (8) r10:ud r20.4:ud 0x02100000", {0x05600031, 0x21400C21, 0x008D0290, 0x02100000},
            "does not begin with a whole register"},
        {"send.5 (8) r10:ud r20:ud 0x02100000", {0x05600031, 0x21400C21, 0x008D0280, 0x02100000},
            "must come from message registers", kGeneration6},
        {"send.5 (8) r10:ud r127:ud 0x04100000", {0x05600031, 0x21400C21, 0x008D0FE0, 0x04100000},
            "message of 2 registers"},
        {"send.5 (8) null:ud r20:ud 0x02100000", {0x05600031, 0x20000C20, 0x008D0280, 0x02100000},
            "no room for a response"},
        {"send.5 (8) null:ud r20:ud 0x02000000", {0x05600031, 0x20000C20, 0x008D0280, 0x02000000},
            "no send handler"},
        {"jmpi (1) +4; "
         "nop (1)",
            {0x00000020, 0x00000C00, 0, 0x00000004, 0x0000007E, 0, 0, 0}, "out of the kernel"},
        {"jmpi (1) -1; "
         "nop (1)",
            {0x00000020, 0x00000C00, 0, 0x0000FFFF, 0x0000007E, 0, 0, 0},
            "middle of instruction 0"},
        {"while (8) #0", {0x00600027, 0, 0, 0}, "more than 100 instructions"},
        {"break (8) #2,#0; "
         "nop (1)",
            {0x00600028, 0, 0, 0x00000004, 0x0000007E, 0, 0, 0}, "channels wait elsewhere"},
        {"min (8)", {0x00600012, 0, 0, 0}, "unknown opcode 18"},
        {"half an instruction", {0x00600001, 0x21400021}, "ends within"},
    };
    for (const auto& test : cases) {
        eu::CMachine machine(test.generation, 8);
        machine.SetInstructionLimit(100);
        const testing::AssertionResult result = machine.RunFragment(test.code);
        EXPECT_FALSE(result) << test.text;
        EXPECT_THAT(result.message(), HasSubstr(test.reason)) << test.text;
    }
}

TEST(EUMachine, TellsWhereAKernelFailed) {
    eu::CMachine machine(kGeneration7, 8);
    const CWords code = {
        0x00600001, 0x214003FD, 0x00000000, 0x3F800000, // mov (8) r10:f 1.0:f
        0x80710040, 0x214077BD, 0x028D0180, 0x008D41C0, // (-f0.1) add.sat (8) r10:f r12:f -r14:f
    };
    EXPECT_TRUE(machine.RunFragment(code));
    EXPECT_STREQ(machine.Run(code).message(),
        "instruction 2: the kernel runs past its last instruction\n"
        "     0  mov (8) r10.0<1>:f  0x3f800000:f {Q1}\n"
        "     1  (-f0.1) add.sat (8) r10.0<1>:f  r12.0<8;8,1>:f  -r14.0<8;8,1>:f {Q1}\n");
}

} // namespace
