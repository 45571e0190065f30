/*
 * Checks a string that owns its text and has a null text until it is given one. Setting,
 * formatting and copying take the exact size with the closing zero, while an append that doesn't
 * fit moves the text and reserves more. ExpectText compares text, length and capacity together, so
 * most tests pin down when the block is replaced. The text may be built from parts of itself, and
 * failures must leave a consistent string.
 */
#include "containers/text_string.h"

#include <string>

#include "containers/allocator.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace {

using CText = Ktl::CString<Dovr3D::CAllocator>;

class TextString : public MachineTest {};

void ExpectText(const CText& string, const std::string& text, uint64_t capacity) {
    ASSERT_NE(string.GetText(), nullptr);
    EXPECT_EQ(string.GetText(), text);
    EXPECT_EQ(string.GetLength(), text.size());
    EXPECT_EQ(string.GetCapacity(), capacity);
}

TEST_F(TextString, HasNoTextAtFirst) {
    CText string;
    // Null arguments are ignored, by the formatting calls too, so the string still has no text
    // when it is copied below.
    string.Set(nullptr);
    string.Append(nullptr);
    string.Format(nullptr);
    string.AppendFormat(nullptr);
    for (const CText& empty : {CText(), CText(nullptr), CText(string)}) {
        EXPECT_EQ(empty.GetText(), nullptr);
        EXPECT_EQ(empty.GetLength(), 0u);
        EXPECT_EQ(empty.GetCapacity(), 0u);
    }
}

// The first text takes its exact size; a text that has to move for an append gets 128 bytes more.
TEST_F(TextString, GrowsAheadOnlyWhenAnAppendDoesNotFit) {
    const auto append = [](CText& string, const std::string& text) { string.Append(text.c_str()); };
    const auto appendFormat = [](CText& string, const std::string& text) {
        string.AppendFormat("%s", text.c_str());
    };
    // Both ways to append must grow alike, so the same steps run for each.
    for (void (*add)(CText&, const std::string&) : {+append, +appendFormat}) {
        CText string;
        add(string, "abc");
        ExpectText(string, "abc", 4);
        add(string, "");
        ExpectText(string, "abc", 4);
        add(string, "de");
        ExpectText(string, "abcde", 134);
        const char* block = string.GetText();
        const std::string filling(128, 'x');
        // 5 + 128 characters and the closing zero are exactly the 134 bytes there are. One more
        // character makes 135, and with 128 extra 263.
        add(string, filling);
        ExpectText(string, "abcde" + filling, 134);
        EXPECT_EQ(string.GetText(), block) << "it fits to the byte";
        add(string, "y");
        ExpectText(string, "abcde" + filling + "y", 263);

        CText fromEmpty("");
        // An empty text is still a text with one byte. The append therefore has to move it and
        // reserves ahead: 3 + 1 + 128 = 132.
        ExpectText(fromEmpty, "", 1);
        add(fromEmpty, "abc");
        ExpectText(fromEmpty, "abc", 132);
    }
}

TEST_F(TextString, ReplacesItsTextInExactSize) {
    CText string("a longer text");
    string.Append(" that has grown");
    // The copy holds 28 characters and a zero; it doesn't take over the room that the append
    // reserved.
    ExpectText(CText(string), "a longer text that has grown", 29);
    string = "short";
    ExpectText(string, "short", 6);
    string.Format("%-5u|%08x|%.2f%%|%hd", 7u, 0xABCu, 12.5, short{-3});
    ExpectText(string, "7    |00000abc|12.50%|-3", 25);
    string.Format("a%cb", 0);
    EXPECT_EQ(string.GetLength(), 1u) << "the text ends at its first zero byte";
}

TEST_F(TextString, MayBeMadeFromItself) {
    CText string("abc");
    // The source lies in the block being replaced, so it must be copied before that block is given
    // up.
    string.Set(string.GetText() + 1);
    ExpectText(string, "bc", 3);
    string.Append(string.GetText());
    ExpectText(string, "bcbc", 133);
    // This fits without a move, so the append writes over the zero that ends its own source. The
    // length has to be known before that.
    string.Append(string.GetText() + 2);
    ExpectText(string, "bcbcbc", 133);
    string.AppendFormat("-%s-%s", string.GetText(), string.GetText());
    ExpectText(string, "bcbcbc-bcbcbc-bcbcbc", 133);
    // Places 14 and 18 are the last six and the last two characters of the 20.
    string.Format("%s+%s", string.GetText() + 14, string.GetText() + 18);
    ExpectText(string, "bcbcbc+bc", 10);
    // 9 + 20 characters no longer fit 10 bytes, so the text moves while it is also an argument: 29
    // + 1 + 128 = 158.
    string.AppendFormat("=%s=%s", string.GetText(), string.GetText());
    ExpectText(string, "bcbcbc+bc=bcbcbc+bc=bcbcbc+bc", 158);
}

TEST_F(TextString, KeepsItsTextWhenTheFormatIsRejected) {
    // A wide character that the locale cannot write.
    const wchar_t unwritable[] = {0x7FFFFFFF, 0};
    CText string("abc");
    // The "de" comes before the conversion that fails, and must not stay behind the old text.
    string.AppendFormat("de%ls", unwritable);
    ExpectText(string, "abc", 4);
    string.Format("de%ls", unwritable);
    ExpectText(string, "abc", 4);
}

TEST_F(TextString, LosesOnlyWhatItReplacesWhenMemoryRunsOut) {
    // Each of the five steps allocates once. A failed append keeps the old text, while a failed
    // Format or assignment leaves none.
    EXPECT_EQ(WithEachAllocationFailing([] {
        CText string("abc");
        const std::string first = string.GetText() ? "abc" : "";
        string.Append("de");
        const std::string second = string.GetText() ? string.GetText() : "";
        EXPECT_TRUE(second == first || second == first + "de") << second;
        string.AppendFormat("%200d", 1);
        const std::string third = string.GetText() ? string.GetText() : "";
        EXPECT_TRUE(third.size() == second.size() || third.size() == second.size() + 200);
        EXPECT_EQ(string.GetLength(), third.size());
        string.Format("%d", 12);
        // Either the new text or none: the old, longer one must not survive.
        EXPECT_EQ(string.GetLength(), string.GetText() ? 2u : 0u);
        string = "x";
        EXPECT_EQ(string.GetLength(), string.GetText() ? 1u : 0u);
    }),
        5u);
}

} // namespace
