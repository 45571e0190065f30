/*
 * Checks that the search for a backslash steps over two-byte characters whose second byte looks
 * like one, once Japanese is set.
 */
#include "services/narrow_path.h"

#include "support/machine.h"

namespace {

class NarrowPath : public MachineTest {};

TEST_F(NarrowPath, HalfOfACharacterIsNoBackslash) {
    const char path[] = "C:\\\x95\\\xE0\xE0\\b";
    EXPECT_STREQ(GetFileName(path), "b");
    sim::SetJapanese(true);
    EXPECT_STREQ(GetFileName(path), "b");
    EXPECT_STREQ(GetFileName("C:\\a\\\x95\\.exe"), "\x95\\.exe");
    EXPECT_STREQ(GetFileName("\x95\\.exe"), "\x95\\.exe");
    EXPECT_STREQ(GetFileName("a\\"), "");
    // Bytes 3-4 and 5-6 are pairs, so 7 holds the first true backslash.
    EXPECT_EQ(FindBackslash(path + 3), path + 7);
    EXPECT_EQ(FindBackslash("\x95\\"), nullptr);
    EXPECT_EQ(FindBackslash("a\x95"), nullptr); // cut off within a character
}

} // namespace
