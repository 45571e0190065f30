#include "media/encode/bit_writer.h"

#include <gmock/gmock.h>

namespace Media {
namespace {

using testing::ElementsAre;

TEST(BitWriter, WritesCodesOfEveryLengthOverWhatTheBufferHeld) {
    std::vector<uint8_t> bytes(19, 0xFF);
    CBitWriter bits(bytes);
    bits.PutBits(0xFF000001, 24);
    bits.PutBits(0xB3, 8);
    const uint32_t start = bits.BeginRun();
    bits.PutExpGolomb(0);
    bits.PutExpGolomb(4);
    bits.PutSignedExpGolomb(-1);
    EXPECT_EQ(bits.EndRun(start).bitCount, 9u);
    bits.Align();
    bits.PutSignedExpGolomb(INT32_MIN);
    bits.PutBytes(std::array<uint8_t, 2>{7, 8});
    EXPECT_TRUE(bits.Fits());
    EXPECT_EQ(bits.GetSize(), 17u);
    EXPECT_THAT(bytes, ElementsAre(0, 0, 1, 0xB3, 0b1'00101'01, 0x80, 0, 0, 0, 0, 0x80, 0, 0, 0,
                           0x80, 7, 8, 0xFF, 0xFF));
}

TEST(BitWriter, StaysFailedAfterWhatDoesNotFit) {
    std::vector<uint8_t> bytes(2);
    CBitWriter bits(bytes);
    bits.PutBits(0x7FFF, 15);
    EXPECT_TRUE(bits.Fits());
    bits.PutBits(3, 2);
    bits.PutBit(true);
    EXPECT_FALSE(bits.Fits());
    EXPECT_THAT(bytes, ElementsAre(0xFF, 0xFE));
}

} // namespace
} // namespace Media
