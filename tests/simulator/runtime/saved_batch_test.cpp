/*
 * Turns handwritten batches of 32-bit words into listings and checks both results: the text, and
 * the fault that tells where reading stopped. List passes the words on as bytes, together with one
 * fixed generation, so the engine has to be inferred from the header and the commands. The first
 * test takes batches that can be read to their end, the second takes batches that are cut short or
 * hold words that make no sense.
 */
#include "simulator/runtime/saved_batch.h"

#include <gmock/gmock.h>

#include <vector>

#include "simulator/eu/generation.h"

namespace {

using testing::HasSubstr;
using Words = std::vector<uint32_t>;

// The missing bytes are taken off the end, so that a batch can stop within a word; there must not
// be more of them than the words have. The result is often read after the words are gone and must
// not point into them.
sim::SSavedBatch List(const Words& words, size_t missingBytes = 0) {
    return sim::ListSavedBatch(
        {reinterpret_cast<const uint8_t*>(words.data()), 4 * words.size() - missingBytes},
        eu::kGeneration7_5);
}

TEST(SavedBatch, IsListedAsItsEngineReadsIt) {
    // Offsets are in bytes, and a zero word between commands is skipped: the one at 20 in the
    // first case is not listed. Three cases share the header word 00010AEB, and their commands
    // tell the engines apart; a register write fits several, so no single one is named. A listed
    // line holds ten words, and the twelve of StagedSurface run on to a second.
    const std::pair<const char*, Words> cases[] = {
        {"the 3D pipeline:\n"
         "     0  Header                   00020AEB 00000000 00000000 00002000\n"
         "    16  SelectPipeline           69040000\n"
         "    24  StagedTable              F8FE0000 00010002 00000040\n",
            {0x00020AEB, 0, 0, 0x2000, 0x69040000, 0, 0xF8FE0000, 0x00010002, 0x40}},
        {"the video engine:\n"
         "     0  Header                   00010AEB 00000000 00000000 00003000\n"
         "    16  AddressBlock             F0040001 80000001 00000000\n"
         "    28  BitstreamBuffers         70040002 00000000 00000000 00000000\n",
            {0x00010AEB, 0, 0, 0x3000, 0xF0040001, 0x80000001, 0, 0x70040002, 0, 0, 0}},
        {"the media pipeline:\n"
         "     0  Header                   00110AEB 00000401 00000000 00004000\n"
         "    16  SelectPipeline           69040001\n"
         "    20  StagedSurface            F8FF0002 00010002 00000000 00000000 00000000 00000000"
         " 00000000 00000000 00000000 00000000\n"
         "                                 00000000 00000000\n"
         "    68  LoadComputeConstants     70010002 00000000 00000020 00000040\n",
            {0x00110AEB, 0x401, 0, 0x4000, 0x69040001, 0xF8FF0002, 0x00010002, 0, 0, 0, 0, 0, 0, 0,
                0, 0, 0, 0x70010002, 0, 0x20, 0x40}},
        {"the enhancement engine:\n"
         "     0  Header                   00010AEB 00000000 00000000 00004000\n"
         "    16  DescribeVeboxSurface     74000004 00000000 00000000 00000000 00000000 00000000\n",
            {0x00010AEB, 0, 0, 0x4000, 0x74000004, 0, 0, 0, 0, 0}},
        {"a media engine:\n" // any of them
         "     0  Header                   00010AEB 00000000 00000000 00004000\n"
         "    16  SetRegister              11000001 00002358 00000000\n",
            {0x00010AEB, 0, 0, 0x4000, 0x11000001, 0x2358, 0}},
        {"the overlay:\n"
         "     0  Header                   00000AEB 00000000 00000002 00000000\n",
            {0x00000AEB, 0, 2, 0}},
    };
    for (const auto& [listing, words] : cases) {
        const sim::SSavedBatch batch = List(words);
        EXPECT_EQ(batch.listing,
            "batch of " + std::to_string(4 * words.size()) + " bytes for " + listing);
        EXPECT_EQ(batch.fault, "");
    }
    // Bit 7 of a flush is no part of its length. No other engine can skip what follows.
    Words flushed = {0x00010AEB, 0, 0, 0x4000, 0x13000081, 4, 0, 0, 0x70000003, 0, 0, 0, 0};
    // With bit 7 counted, the flush would be 131 words long instead of 3. In 200 words that still
    // fits, so it would swallow the video command without a fault, and the engine would go
    // unnamed.
    flushed.resize(200);
    EXPECT_THAT(List(flushed).listing, HasSubstr("for the video engine"));
}

TEST(SavedBatch, TellsWhereItCannotBeRead) {
    // The header ends at byte 16, IndexRecord takes bytes 20 to 35 and BindIndexBuffer 36 to 47.
    // Each shorter cut below therefore ends inside a different part.
    const Words whole = {
        0x00020AEB, 0, 0, 0x2000, 0x69040000, 0xF80A0002, 1, 16, 0, 0x780A0001, 0, 0};
    const auto first = [&](size_t count) { return Words(whole.begin(), whole.begin() + count); };
    EXPECT_EQ(List(whole).fault, "");
    // The length of a StagedTable comes from the high half of its second word plus two: 0xFFFF
    // gives 65537 words.
    const std::pair<const char*, sim::SSavedBatch> cases[] = {
        {"byte 36, word 780a0001: BindIndexBuffer has 3 words, and only 2 are left",
            List(first(11))},
        {"byte 20, word f80a0002: the file ends behind this record", List(first(9))},
        {"byte 20, word f80a0002: IndexRecord has 4 words, and only 2 are left", List(first(7))},
        {"byte 18: the file ends within a word", List(first(5), 2)},
        {"byte 12: the file ends within the header", List(first(3))},
        {"byte 0: the file ends within the header", List({})},
        {"byte 0: this is no header", List({0x00905A4D, 3, 4, 0xFFFF, 0xB8})},
        {"byte 16, word 7fff0000: an unknown command", List({0x00020AEB, 0, 0, 0, 0x7FFF0000})},
        {"byte 16, word ffffffff", List({0x00010AEB, 0, 0, 0, ~0u})},
        {"byte 20, word f8fe0000: StagedTable has 65537 words",
            List({0x00010AEB, 0, 0, 0, 0x69040001, 0xF8FE0000, 0xFFFF0000})},
    };
    for (const auto& [fault, batch] : cases)
        EXPECT_THAT(batch.fault, HasSubstr(fault));
    // What can be read is listed.
    EXPECT_THAT(cases[0].second.listing, HasSubstr("    20  IndexRecord "));
}

} // namespace
