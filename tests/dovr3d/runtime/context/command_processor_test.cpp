/*
 * Compares the words that the command processor writes with the exact words expected. A helper
 * lends it a buffer and a cursor, lets it write, and returns what lies between start and cursor;
 * for flushes a second helper picks out the flag words. Tests in the common suite run for each
 * context generation, while two derived suites hold expectations that apply to generation 6 or 7
 * alone. Adapter flags change the words, and once set they stay in force for the rest of a test.
 */
#include "dovr3d/runtime/context/command_processor.h"

#include <gmock/gmock.h>

#include "services/adapter_flag.h"
#include "support/host_device.h"

namespace {

using namespace Dovr3D;
using namespace Dovr3D::FlushFlags;
using Words = std::vector<uint32_t>;
using testing::ElementsAre;

// Runs the writers on a plain buffer in place of a batch, so nothing is submitted.
class Commands : public ContextTest {
protected:
    template <class Writer>
    Words Written(Writer write) {
        // The filler makes a word stand out that a writer steps over without setting it. The room
        // is 400 bytes, and the longest command written here, a flush of 192 bytes, fits well.
        Words words(100, 0xDEADBEEF);
        auto* const start = reinterpret_cast<uint8_t*>(words.data());
        uint8_t* cursor = start;
        write(*context->GetCommandProcessor(), cursor);
        words.resize((cursor - start) / sizeof(uint32_t));
        return words;
    }

    // The flag words of a flush's commands; it takes the same room whatever it does.
    Words FlagsOfFlush(uint32_t flags, EPostSync postSync = EPostSync::None) {
        // Slot 5, offset 24 and data 0 are arbitrary, as only the flag words are looked at.
        const Words words = Written([&](CCommandProcessor& commands, uint8_t*& cursor) {
            commands.WriteFlushRelocated(cursor, flags, postSync, 5, 24, 0);
        });
        EXPECT_EQ(words.size() * sizeof(uint32_t), GetParam() == kGeneration6 ? 96u : 192u);
        // The announced size must match what was written for any combination of flags, because
        // room is reserved before it is known how many commands the flush needs.
        EXPECT_EQ(words.size() * sizeof(uint32_t), context->GetCommandProcessor()->GetFlushSize());
        Words flagWords;
        for (size_t i = 0; i < words.size(); ++i) {
            // The flags directly follow the header of a flush command, so two entries in the
            // result mean that the flush was split into two commands, in this order.
            if (words[i] == 0x7A000003)
                flagWords.push_back(words[i + 1]);
        }
        return flagWords;
    }

    // Zero words come first and the command ends the reserved room: 16 idle words and 8 of a store
    // make 24, the 96 bytes that GetStoreDataSize reports.
    static Words Padded(std::initializer_list<uint32_t> words, size_t idleCount = 16) {
        Words padded(idleCount);
        padded.insert(padded.end(), words);
        return padded;
    }
};
ON_EACH_CONTEXT_GENERATION(Commands);

// With records, three words before the command name the allocation slot 3 and the offset 40, and
// the address in the command stays 0. With addresses the record and the idle words both disappear.
// A 64-bit value is written with its low half first.
TEST_P(Commands, NameMemoryByARecordOrByItsAddress) {
    const auto store = [](CCommandProcessor& commands, uint8_t*& cursor) {
        commands.WriteStoreDataRelocated(cursor, 3, 40, 0x1122334455667788);
    };
    const auto save = [](CCommandProcessor& commands, uint8_t*& cursor) {
        commands.WriteRegisterToMemoryRelocated(cursor, 3, 40, 0x2358);
    };
    EXPECT_EQ(
        Written(store), Padded({0x90000001, 3, 40, 0x10400003, 0, 0, 0x55667788, 0x11223344}));
    EXPECT_EQ(Written(save), Padded({0x92000001, 3, 40, 0x12000001, 0x2358, 0}));
    EXPECT_EQ(context->GetCommandProcessor()->GetStoreDataSize(), 96u);

    device.SetFlag(EAdapterFlag::GlobalCounterReports);
    Open({.submissionMode = ESubmissionMode::Addresses});
    EXPECT_THAT(Written(save), ElementsAre(0x12000001, 0x2358, 0));
    EXPECT_THAT(Written([](CCommandProcessor& commands, uint8_t*& cursor) {
        // The operands are packed into their words: the report address 0x12345678 is cut to a
        // multiple of 64 and gets bit 0, giving 0x12345641, and the batch start drops the low bits
        // of 0x1003.
        commands.WriteReport(cursor, 0x12345678);
        commands.WriteBatchStart(cursor, 0x1003);
        commands.WriteNoopWithId(cursor, true, 9);
        commands.WriteSwitchWord(cursor, true);
    }),
        ElementsAre(0x14000001, 0x12345641, 0, 0x18800000, 0x1000, 0x400009, 0x04000001));
}

// A suite of its own is needed because the tests of Commands are instantiated for each context
// generation.
class Vorn6Commands : public Commands {};
INSTANTIATE_TEST_SUITE_P(, Vorn6Commands, testing::Values(kGeneration6));

// Even without flags a flush writes the current sequence, which is 2 in a new context. The rest of
// the 24 words stays zero.
TEST_P(Vorn6Commands, AFlushWithNothingToDoStoresTheSequence) {
    Words expected = {0xFA000001, 1, 16, 0x7A000003, 0x4000, 4, 2, 0};
    expected.resize(24);
    EXPECT_EQ(Written([](CCommandProcessor& commands, uint8_t*& cursor) {
        commands.WriteFlushDefault(cursor, 0);
    }),
        expected);
}

// Where caches are both written back and invalidated, the write-back gets a command of its own
// ahead of the other; in a single command, stale data could be fetched again before the new data
// has arrived.
TEST_P(Vorn6Commands, FlushesWriteBackBeforeTheyInvalidate) {
    EXPECT_THAT(FlagsOfFlush(0x0F), ElementsAre(0x101001, 0xC04));
    EXPECT_THAT(FlagsOfFlush(kEverything), ElementsAre(0x101001, 0x104C1C));
    EXPECT_THAT(FlagsOfFlush(kDepthStall | kDepthCache), ElementsAre(0x1));
    EXPECT_THAT(FlagsOfFlush(kDepthStall, EPostSync::DepthCount), ElementsAre(0xA000));
    EXPECT_THAT(FlagsOfFlush(0, EPostSync::Data), ElementsAre(0x104000));

    // From here on the adapter asks for extra commands. The depth stall, for one, now takes two,
    // with 0x4000 ahead of 0x2000.
    device.SetFlag(EAdapterFlag::WriteBeforeDepthStall);
    device.SetFlag(EAdapterFlag::WriteBeforeWriteCacheFlush);
    device.SetFlag(EAdapterFlag::ReadCacheFlushWrites);
    EXPECT_THAT(FlagsOfFlush(kDepthStall), ElementsAre(0x4000, 0x2000));
    EXPECT_THAT(
        FlagsOfFlush(kRenderTargetCache | kVertexCache), ElementsAre(0x104000, 0x101000, 0x4010));
}

class Vorn7Commands : public Commands {};
INSTANTIATE_TEST_SUITE_P(, Vorn7Commands, testing::Values(kGeneration7));

// The order is that of generation 6, but the expected words here all have bit 24 set. A flush
// fills 48 words, so its 8 words of record and command follow 40 idle ones.
TEST_P(Vorn7Commands, FlushesWriteBackBeforeTheyInvalidate) {
    EXPECT_THAT(FlagsOfFlush(kEverything), ElementsAre(0x1105021, 0x1000C1C));
    EXPECT_THAT(FlagsOfFlush(kStall | kPixelStall), ElementsAre(0x1104002));
    EXPECT_THAT(FlagsOfFlush(kStall | kRenderTargetCache | kDepthStall), ElementsAre(0x1101000));
    EXPECT_EQ(Written([](CCommandProcessor& commands, uint8_t*& cursor) {
        commands.WriteFlushRelocated(cursor, 0, EPostSync::Data, 1, 0, 7);
    }),
        Padded({0xFA000001, 1, 0, 0x7A000003, 0x1004000, 0, 7, 0}, 40));
}

// Texture cache flushes neither stall nor count. If they did count, the depth cache flush would be
// every second one and would stall in each even round, not just in rounds 4 and 8, where bit 20
// appears.
TEST_P(Vorn7Commands, EveryFourthFlushStallsWhereTheAdapterWantsIt) {
    device.SetFlag(EAdapterFlag::StallEveryFourthFlush);
    for (uint32_t count = 1; count <= 8; ++count) {
        EXPECT_THAT(FlagsOfFlush(kTextureCache), ElementsAre(0x1000400));
        EXPECT_THAT(FlagsOfFlush(kDepthCache), ElementsAre(count % 4 ? 0x1000001 : 0x1100001));
    }
}

TEST_P(Vorn7Commands, SharesOutTheCacheAndSteersDraws) {
    EXPECT_THAT(Written([](CCommandProcessor& base, uint8_t*& cursor) {
        // The cast holds because this suite runs for generation 7 alone.
        auto& commands = static_cast<CVorn7CommandProcessor&>(base);
        commands.WriteL3Configuration(cursor, {0, 256, 32, 0, 64, 32, 128});
        // Two numbers share one word, the second in the upper half: 5 and 6 give 0x60005.
        commands.WriteUrbClear(cursor, 5, 6);
        commands.WriteTopologyFilter(cursor, 0x0F);
        commands.WritePredicate(cursor, V6HDL::EPredicateLoad::LoadInverted,
            V6HDL::EPredicateCombination::And, V6HDL::EPredicateComparison::SourcesEqual);
    }),
        ElementsAre(0x11000001, 0xB010, 0x730000, 0x11000001, 0xB020, 0x800040, 0x11000001, 0xB024,
            0x80410, 0x0C800000, 0x60005, 0x0680000F, 0x060000CA));
}

} // namespace
