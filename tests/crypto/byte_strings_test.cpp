/*
 * Byte strings with the most significant byte first are turned into words with the least
 * significant word first, and back. Tables of cases cover empty input, lengths that are no
 * multiple of four and leading zeros. A destination that is too small must be reported and left
 * untouched, so each one is filled with nines beforehand.
 */
#include "crypto/byte_strings.h"

#include <gtest/gtest.h>

#include <vector>

namespace crypto {
namespace {

using Bytes = std::vector<uint8_t>;
using Words = std::vector<uint32_t>;

TEST(ByteStrings, BecomeWordsFromTheEnd) {
    const struct {
        Bytes bytes;
        Words words;
    } cases[] = {
        {{}, {0}},
        {{7}, {7}},
        {{1, 2, 3, 4}, {0x01020304}},
        {{1, 2, 3, 4, 5}, {0x02030405, 0x1}},
        {{0, 0, 0, 1, 2, 3, 4, 5}, {0x02030405, 0x1}},
    };
    for (const auto& [bytes, expected] : cases) {
        SCOPED_TRACE(testing::PrintToString(bytes));
        Words words(expected.size(), 9);
        // The result is the number of words, and an empty string still gives one zero word. Five
        // bytes 1 to 5 give two words: the last four bytes form the first word and the 1 is left
        // for the second.
        EXPECT_EQ(WordsFromBytesBE(words, bytes), static_cast<int>(expected.size()));
        EXPECT_EQ(words, expected);
        // With one word less the call returns 0 and writes nothing. For the cases of one word this
        // destination is empty.
        Words tooFew(expected.size() - 1, 9);
        EXPECT_EQ(WordsFromBytesBE(tooFew, bytes), 0);
        EXPECT_EQ(tooFew, Words(expected.size() - 1, 9));
    }
}

TEST(ByteStrings, TakeNumbersRightAlignedOrNotAtAll) {
    const struct {
        Words words;
        size_t size;
        bool fits;
        Bytes bytes;
    } cases[] = {
        {{0x02030405, 0x1}, 8, true, {0, 0, 0, 1, 2, 3, 4, 5}},
        {{0x02030405, 0x1, 0}, 5, true, {1, 2, 3, 4, 5}},
        {{0x02030405, 0x1}, 4, false, {9, 9, 9, 9}},
        {{0}, 4, true, {0, 0, 0, 0}},
        {{0}, 0, true, {}},
    };
    for (const auto& [words, size, fits, expected] : cases) {
        SCOPED_TRACE(testing::Message() << testing::PrintToString(words) << " into " << size);
        Bytes bytes(size, 9);
        // The value decides whether it fits and not the number of words: a zero word on top still
        // fits into five bytes, and zero fits into none.
        EXPECT_EQ(WordsToBytesBE(bytes, words), fits);
        EXPECT_EQ(bytes, expected);
    }
}

} // namespace
} // namespace crypto
