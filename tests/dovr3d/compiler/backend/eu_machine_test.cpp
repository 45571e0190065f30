// The machine's own tests: instructions assembled by hand, whose results are plain.
#include "support/eu_machine/machine.h"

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
    uint32_t generation;
    CWords code;
    CWords expected; // from r10 on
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
        {"mov (8) r10:ud r12.2<0;1,0>:ud", kGeneration7, {0x00600001, 0x21400021, 0x00000188, 0},
            CWords(8, 3)},
        {"mov (8) r10:ud r12<8;4,2>:ud", kGeneration7, {0x00600001, 0x21400021, 0x008A0180, 0},
            {1, 3, 5, 7, 9, 11, 13, 15}},
        {"mov (16) r10:ud r12:ud", kGeneration7, {0x00800001, 0x21400021, 0x008D0180, 0},
            {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}},
        {"add (8) r10:d r12.1<4;4,0>:d -r12<4;4,0>:d", kGeneration7,
            {0x00600040, 0x214014A5, 0x00680184, 0x00684180}, CWords(8, 1)},
        {"mov (8) r10.1<2>:uw r12<16;8,2>:uw", kGeneration7,
            {0x00600001, 0x41420129, 0x00AE0180, 0},
            {0x1FFFF, 0x2FFFF, 0x3FFFF, 0x4FFFF, 0x5FFFF, 0x6FFFF, 0x7FFFF, 0x8FFFF}},
        {"mov (16) r10:ud r12:uw", kGeneration7, {0x00800001, 0x21400121, 0x008D0180, 0},
            {1, 0, 2, 0, 3, 0, 4, 0, 5, 0, 6, 0, 7, 0, 8, 0}},
        {"mov (8) r10:d r14<32;8,4>:b", kGeneration7, {0x00600001, 0x214002A5, 0x00CF01C0, 0},
            {~0u, ~1u, ~2u, ~3u, ~4u, ~5u, ~6u, ~7u}},
        {"mov (8) r10:d 0x8F654321:v", kGeneration7, {0x00600001, 0x21400365, 0, 0x8F654321},
            {1, 2, 3, 4, 5, 6, ~0u, ~7u}},
        {"mov (4) r10:f 0x80B84830:vf", kGeneration7, {0x00400001, 0x214002FD, 0, 0x80B84830},
            Floats({1.0f, 3.0f, -1.5f, -0.0f})},
        {"mov (8) r10.xz:ud r12.wzyx:ud {Align16}", kGeneration7,
            {0x00600101, 0x21450021, 0x0061018B, 0}, {4, ~0u, 2, ~0u, 8, ~0u, 6, ~0u}},
        {"mov (8) r10:ud r12.4.xyzw<0>:ud {Align16}", kGeneration6,
            {0x00600101, 0x214F0021, 0x000E0194, 0}, {5, 6, 7, 8, 5, 6, 7, 8}},
    });
}

TEST(EUMachine, FollowsTheAddressRegister) {
    Check({
        {"mov (1) a0.2:uw 380:uw; mov (4) r10:ud [a0.2+8]<4;4,1>:ud", kGeneration7,
            {0x00000001, 0x22040168, 0, 0x0000017C, 0x00400001, 0x21400021, 0x00698808, 0},
            {2, 3, 4, 5}},
        {"mov (8) a0:uw 0x01234567:v; mul (8) a0:uw a0:uw 4:uw; add (8) a0:uw a0:uw 384:uw; mov "
         "(8) r10:ud [a0.0+0]<vxh;1,0>:ud",
            kGeneration7,
            {0x00600001, 0x22000368, 0, 0x01234567, 0x00600041, 0x22002D08, 0x008D0200, 0x00000004,
                0x00600040, 0x22002D08, 0x008D0200, 0x00000180, 0x00600001, 0x21400021, 0x01E08000,
                0},
            {8, 7, 6, 5, 4, 3, 2, 1}},
        {"mov (1) a0.1:uw 400:uw; mov (1) a0.2:uw 384:uw; mov (8) r10:ud [a0.1+0]<vxh;4,1>:ud",
            kGeneration7,
            {0x00000001, 0x22020168, 0, 0x00000190, 0x00000001, 0x22040168, 0, 0x00000180,
                0x00600001, 0x21400021, 0x01E98400, 0},
            {5, 6, 7, 8, 1, 2, 3, 4}},
        {"mov (1) a0.0:uw 320:uw; mov (4) [a0.0+8]:ud r12:ud", kGeneration7,
            {0x00000001, 0x22000168, 0, 0x00000140, 0x00400001, 0xA0080021, 0x00690180, 0},
            {~0u, ~0u, 1, 2, 3, 4, ~0u, ~0u}},
    });
}

TEST(EUMachine, ConvertsBetweenTypes) {
    Check({
        {"mul (8) r10:d r15:f -0.7:f", kGeneration7,
            {0x00600041, 0x21407FA5, 0x008D01E0, 0xBF333333},
            {0, ~0u, ~1u, ~1u, ~2u, ~3u, ~3u, ~4u}},
        {"mov (1) r10.0:d 3e9:f; mov (1) r10.1:ud 3e9:f; mov.sat (1) r10.2:d 3e9:f; mov.sat (1) "
         "r10.3:ud -1.0:f; mov.sat (1) r10.4:ud 300:d; mov.sat (1) r10.20:ub 300:d",
            kGeneration7,
            {0x00000001, 0x214003E5, 0, 0x4F32D05E, 0x00000001, 0x214403E1, 0, 0x4F32D05E,
                0x80000001, 0x214803E5, 0, 0x4F32D05E, 0x80000001, 0x214C03E1, 0, 0xBF800000,
                0x80000001, 0x215000E1, 0, 0x0000012C, 0x80000001, 0x215400F1, 0, 0x0000012C},
            {0x80000000, 3000000000, 0x7FFFFFFF, 0, 300, 0xFFFFFFFF}},
        {"mov (8) r10:f r14:d", kGeneration7, {0x00600001, 0x214000BD, 0x008D01C0, 0},
            Floats({-1, -2, -3, -4, -5, -6, -7, -8})},
        {"mul.sat (8) r10:f r15:f 0.25:f", kGeneration7,
            {0x80600041, 0x21407FBD, 0x008D01E0, 0x3E800000},
            Floats({0.25f, 0.5f, 0.75f, 1, 1, 1, 1, 1})},
        {"f32to16 (8) r10:ud r15:f; f16to32 (8) r10:f -r10<16;8,2>:w", kGeneration7,
            {0x00600013, 0x214003A1, 0x008D01E0, 0, 0x00600014, 0x214001BD, 0x00AE4140, 0},
            Floats({-1, -2, -3, -4, -5, -6, -7, -8})},
    });
}

TEST(EUMachine, RoundsAsTheControlRegisterSays) {
    // 1 + 2^-11, halfway between two halves, and 1/3.
    const CWords code = {
        0x00000013, 0x214003E1, 0x00000000, 0x3F801000, // f32to16 (1) r10.0:ud 1.00048828125:f
        0x09000038, 0x214477BD, 0x00000160,
        0x00000164, // math.fdiv (1) r10.1:f r11.0<0;1,0>:f r11.1<0;1,0>:f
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

} // namespace
