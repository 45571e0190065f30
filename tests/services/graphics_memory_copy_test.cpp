/*
 * Copies blocks of bytes to destinations of differing alignment and compares the whole buffer, so
 * that a byte written outside the block shows as well.
 */
#include "services/graphics_memory_copy.h"

#include <gtest/gtest.h>

#include <numeric>

TEST(CopyToGraphicsMemory, CopiesExactlyItsBytesAtEveryAlignment) {
    for (const size_t size : {0, 1, 15, 16, 17, 127, 128, 300}) {
        std::vector<uint8_t> source(size);
        std::iota(source.begin(), source.end(), 1);
        for (size_t offset = 0; offset < 17; ++offset) {
            // For 15 bytes at offset 16 this makes 47, with 16 guarding each side.
            std::vector<uint8_t> copy(offset + size + 16, 0xEE), expected = copy;
            std::ranges::copy(source, expected.begin() + offset);
            CopyToGraphicsMemory(copy.data() + offset, source.data(), size);
            ASSERT_EQ(copy, expected) << size << " bytes at " << offset;
        }
    }
}
