/*
 * Runs metrics commands as words in and words out, and checks the result in the first answered
 * word, the data behind it and the files that a collection makes in the tool's folder. Each test
 * starts from reset state with architecture 3 learnt from the simulated driver. Run sends one
 * command with privileges and room for a large answer, whereas the last test builds its own
 * requests to vary sizes and privileges. Order matters between commands: statistics need a started
 * collection, and some settings need command 2 with a 1 before them.
 */
#include "services/metrics/metrics_commands.h"

#include <array>

#include "services/metrics/metrics_recording.h"
#include "services/metrics/performance_tool.h"

namespace {

class MetricsCommandsTest : public InstrumentationTest {
protected:
    MetricsCommandsTest() { LearnArchitecture(3); }

    void LearnArchitecture(uint32_t architecture, uint32_t variant = 0) {
        // An architecture once learnt would be kept, so the state is reset before another one can
        // be taken.
        MetricsInitialize();
        answers[6] = {{24, architecture}, {28, variant}};
        EXPECT_EQ(Run({kFamily, 6}), 0u);
    }

    // Answers the result; `answer` holds the words behind it.
    uint32_t Run(std::vector<uint32_t> words, size_t wordCount = 0) {
        // Pads with zeros up to the input size that some commands demand; a longer list is never
        // cut.
        words.resize(std::max(words.size(), wordCount));
        // A word that the command leaves alone then can't pass for an answered 0, nor for one of
        // the command before.
        answer.fill(0xEEEEEEEE);
        returned = RunMetricsCommand({Bytes(words), Bytes(answer), true});
        return answer[0];
    }

    template <class Words>
    static std::span<uint8_t> Bytes(Words& words) {
        // The span points into the caller's words, which have to outlive the request.
        return {reinterpret_cast<uint8_t*>(words.data()), words.size() * sizeof(uint32_t)};
    }

    static std::vector<uint32_t> WithFolder(
        std::vector<uint32_t> words, std::u16string_view folder) {
        // The field has 512 words, or 1024 characters, and starts at word 2, so the given words
        // have to be exactly two. A folder of 1024 characters fills it without a terminator.
        words.resize(words.size() + 512);
        std::memcpy(words.data() + 2, folder.data(), folder.size() * sizeof(char16_t));
        return words;
    }

    std::u16string PathAt(uint32_t word) const {
        // Reads up to the terminator. Path fields have 512 words, so a second one behind word 1
        // starts at word 513.
        return reinterpret_cast<const char16_t*>(answer.data() + word);
    }

    uint32_t StartCollection() {
        // The file is there to make the folder exist, as a collection in a missing folder is
        // refused.
        sim::PutFile(R"(C:\tool\readme.txt)", "");
        return Run(WithFolder({1, 1}, u"C:\\tool"));
    }

    template <class File>
    static std::unique_ptr<File> ReadFileOfTool(const std::string& name) {
        const auto content = sim::FileContent("C:\\tool\\" + name);
        auto file = std::make_unique<File>();
        // A missing file or a wrong size fails the test without ending it, as ASSERT_TRUE can't be
        // used in a function that returns a value. The copy below is therefore limited to the
        // smaller size.
        EXPECT_TRUE(content && content->size() == sizeof(File)) << name;
        if (content)
            std::memcpy(file.get(), content->data(), std::min(content->size(), sizeof(File)));
        return file;
    }

    std::array<uint32_t, 1541> answer;
    int32_t returned = 0;
};

TEST_F(MetricsCommandsTest, ACollectionMakesTheFilesAndFillsThem) {
    ASSERT_EQ(StartCollection(), 0u);
    EXPECT_EQ(returned, 1);
    EXPECT_TRUE(IsHookActive());
    EXPECT_EQ(PathAt(1), uR"(\??\C:\tool\GfxMetrics.cfg)");
    EXPECT_EQ(PathAt(513), uR"(\??\C:\tool\GfxMetrics.dat)");

    const auto configuration = ReadFileOfTool<std::array<uint32_t, 384>>("GfxMetrics.cfg");
    for (const auto& [offset, word] : Words{{0, 0x12344321}, {4, 1024}, {8, 14}, {512, 0x12344321},
             {516, 1212}, {520, 1}, {1024, 0}, {1132, 0}})
        EXPECT_EQ((*configuration)[offset / 4], word) << offset;

    // The tables follow each other without gaps: 14 entries of 4624 bytes from 1024 end at 65760,
    // and 9 of 4616 bytes from there end at 107304. The words at 12 and 520 hold these two
    // offsets.
    const auto data = ReadFileOfTool<std::array<uint32_t, 28544>>("GfxMetrics.dat");
    for (const auto& [offset, word] : Words{{0, 0x12344321}, {4, 1024}, {8, 14}, {12, 65760},
             {16, 9}, {512, 0x12344321}, {516, 33}, {520, 107304}, {524, 1},
             {1024 + 2 * 4624 + 4608, 0x30420500}, {1024 + 2 * 4624 + 4612, 2},
             {1024 + 13 * 4624 + 4612, 24}, {65760 + 3 * 4616 + 4608, 3},
             {65760 + 3 * 4616 + 4612, 1}, {65760 + 2 * 4616 + 4612, 0}})
        EXPECT_EQ((*data)[offset / 4], word) << offset;
    const auto textAt = [&](uint32_t offset) {
        return std::u16string(reinterpret_cast<const char16_t*>(data->data() + offset / 4));
    };
    EXPECT_EQ(textAt(1024 + 4624), u"drv.general.dev.frame_rate");
    EXPECT_EQ(textAt(1024 + 4624 + 512), u"frame_rate");
    EXPECT_EQ(textAt(1024 + 4624 + 2560), u"The current framerate.");
    EXPECT_EQ(textAt(65760 + 8 * 4616), u"drv.ov.limit_active_eu_cores");
    EXPECT_EQ(textAt(107304 + 4608), u"some_interpretation");

    // Stopping needs the full 514 words too, although no folder is given. It ends the hook but
    // leaves the files.
    EXPECT_EQ(Run({1, 0}, 514), 0u);
    EXPECT_FALSE(IsHookActive());
    EXPECT_EQ(sim::FileContent(R"(C:\tool\GfxMetrics.dat)")->size(), 114176u);
}

TEST_F(MetricsCommandsTest, StatisticsBelongToTheTargetProcess) {
    EXPECT_EQ(Run({3, 77}), 1u);
    // The command was answered, hence the 1; its refusal is in the first word of the answer.
    EXPECT_EQ(returned, 1);
    ASSERT_EQ(StartCollection(), 0u);
    EXPECT_EQ(Run({3, 77}), 0u);
    EXPECT_EQ(PathAt(2), uR"(\??\C:\tool\GfxDrvMetrics-77.stat)");
    // The file is made for process 77, but this process isn't the target and collects nothing.
    EXPECT_FALSE(IsCollecting());
    const auto statistics = ReadFileOfTool<std::array<uint32_t, 896>>("GfxDrvMetrics-77.stat");
    for (const auto& [offset, word] :
        Words{{0, 0x12344321}, {4, 0}, {8, 1024}, {512, 1232}, {1024, 0}, {3440, 0xFF}})
        EXPECT_EQ((*statistics)[offset / 4], word) << offset;
    EXPECT_EQ(Run({4, 0}), 0u);
    EXPECT_EQ(sim::FileContent(R"(C:\tool\GfxDrvMetrics-77.stat)"), std::nullopt);

    EXPECT_EQ(Run({3, GetCurrentProcessId()}), 0u);
    EXPECT_TRUE(IsCollecting());
    EXPECT_EQ(Run({4, 0}), 0u);
    EXPECT_FALSE(IsCollecting());
}

TEST_F(MetricsCommandsTest, AFolderThatIsNoneStartsNothing) {
    EXPECT_EQ(Run(WithFolder({1, 1}, u"C:\\none\\such")), 1u);
    // The field is full here, so no terminator ends the folder.
    EXPECT_EQ(Run(WithFolder({1, 1}, std::u16string(1024, u'a'))), 1u);
    EXPECT_FALSE(IsHookActive());
    EXPECT_EQ(sim::CountOpenHandles(), 1u); // the kernel adapter
}

TEST_F(MetricsCommandsTest, OverridesAreWrittenWhereTheyAreRead) {
    ASSERT_EQ(StartCollection(), 0u);
    EXPECT_EQ(Run({7, 1, 1}), 0u);
    EXPECT_EQ(Run({7, 8, 1}), 0u);
    // Switching off later keeps the high bit: a request for 1 is stored as 0x10000001 and one for
    // 0 as 0x10000000, as the file shows below.
    EXPECT_EQ(Run({7, 8, 0}), 0u);
    EXPECT_EQ(Run({7, 3, 1}), 0u);
    // The overrides end at 8, and ~0u has to be refused like 9 rather than be taken for a negative
    // index.
    EXPECT_EQ(Run({7, 9, 1}), 7u);
    EXPECT_EQ(Run({7, ~0u, 1}), 7u);
    const auto configuration = ReadFileOfTool<SMetricsConfigurationFile>("GfxMetrics.cfg");
    EXPECT_EQ(configuration->overrideRequests[1], 0x10000001u);
    EXPECT_EQ(configuration->targetOverrides[3], 0x10000001u);
    EXPECT_EQ(configuration->targetOverrides[8], 0x10000000u);
}

TEST_F(MetricsCommandsTest, CustomCountersAreCheckedAndNumbered) {
    // The command itself and 128 pairs of two words: 1 + 2 * 128.
    constexpr size_t kWords = 257;
    const auto readList = [&](uint32_t set) {
        EXPECT_EQ(Run({kFamily, 4, set}), 0u);
        // From word 2 on the answer holds the set, the number of the list, the count of pairs and
        // then the pairs. Index 1 of the result is thus the list's number, and its end depends on
        // the count in word 4.
        return std::vector<uint32_t>(answer.begin() + 2, answer.begin() + 5 + 2 * answer[4]);
    };
    EXPECT_EQ(readList(0), (std::vector<uint32_t>{0, 0, 1, 0x2360, 0}));
    EXPECT_EQ(Run({2, 1}), 0u);
    EXPECT_EQ(Run({13, 0x2360, 1, 0x236C, 2, 0x9EC0, 3}, kWords), 0u);
    // Numbers start at 256. The pair of 0x2360 is the driver's own and keeps its 0, although the
    // caller sent a 1 for it.
    const std::vector<uint32_t> installed{0, 256, 3, 0x2360, 0, 0x236C, 2, 0x9EC0, 3};
    EXPECT_EQ(readList(0), installed);

    // The bad register stands behind a good one: the whole list is refused, and the installed one
    // must stay as it was, which the check after the full list shows. 0x2361, for one, isn't a
    // multiple of 4.
    for (const uint32_t refused : {0x2361u, 0x235Cu, 0x23B4u, 0x9EC4u, 0x25100u, ~3u})
        EXPECT_EQ(Run({13, 0x236C, 2, refused, 3}, kWords), 4u) << refused;
    std::vector<uint32_t> full{13};
    for (uint32_t i = 0; i < 128; ++i)
        full.insert(full.end(), {0x9800 + 4 * i, i});
    // 128 foreign pairs don't fit beside the driver's own 0x2360. With one of them exchanged for a
    // register of the driver, the list is taken.
    EXPECT_EQ(Run(full), 7u);
    EXPECT_EQ(readList(0), installed);
    full[1] = 0x2364; // the driver's own
    EXPECT_EQ(Run(full), 0u);
    // 257 follows 256 directly, so the refused lists in between haven't used up a number.
    EXPECT_EQ(readList(0)[1], 257u);
    EXPECT_EQ(readList(0).back(), 127u);

    // Each empty list is installed too and takes the next number. After 65535 the count goes back
    // to 256 and not to 0, which is read when command 2 has switched the lists off.
    for (uint32_t generation = 258; generation <= 65535; ++generation)
        Run({13}, kWords);
    EXPECT_EQ(readList(0)[1], 65535u);
    Run({13}, kWords);
    EXPECT_EQ(readList(0)[1], 256u);
    EXPECT_EQ(Run({2, 0}), 0u);
    EXPECT_EQ(readList(0)[1], 0u);

    LearnArchitecture(4);
    EXPECT_EQ(Run({13, 0x2FF90, 1}, kWords), 0u);
}

TEST_F(MetricsCommandsTest, EachArchitectureHasItsRegisterLists) {
    struct {
        uint32_t architecture;
        uint32_t variant;
        uint32_t set;
        uint32_t result;
        uint32_t count;
        uint32_t control;
    } const cases[] = {
        {3, 0, 1, 0, 56, 0xC},
        {3, 0, 2, 7, 0, 0},
        {4, 0, 1, 0, 86, 0xC},
        {4, 1, 1, 0, 80, 0xC},
        {4, 0, 2, 0, 92, 0x14},
        {4, 2, 2, 0, 81, 0x14},
        {5, 4, 1, 0, 1, 0},
        {5, 5, 2, 0, 1, 0},
        {5, 0, 3, 7, 0, 0},
    };
    // The counts depend on the variant as well: set 1 of architecture 4 has 86 pairs for variant 0
    // and 80 for variant 1.
    for (const auto& c : cases) {
        LearnArchitecture(c.architecture, c.variant);
        EXPECT_EQ(Run({kFamily, 4, c.set}), c.result) << c.architecture << " " << c.set;
        // A refused set has no list in the answer to compare.
        if (c.result)
            continue;
        EXPECT_EQ(answer[2], c.set);
        EXPECT_EQ(answer[4], c.count);
        EXPECT_EQ(answer[5], 0x2360u);
        EXPECT_EQ(answer[6], c.control);
    }
}

TEST_F(MetricsCommandsTest, SettingsAreStoredAndReadBack) {
    struct {
        std::vector<uint32_t> store;
        std::vector<uint32_t> read;
        uint32_t position; // in the answer
        std::vector<uint32_t> stored;
    } const cases[] = {
        {{18, 5, 6, 7, 8}, {kFamily, 9}, 1, {5, 6, 7, 8}},
        {{10, 0, 5, 6, 7}, {kFamily, 7, 1}, 3, {5, 6, 7}},
        {{11, 2, 5, 6}, {kFamily, 11, 0, 0}, 2, {5, 6, ~0u}},
        {{20, 5, 1, 2, 3, 4}, {kFamily, 11, 0, 0}, 2 + 44, {1, 2, 3, 4}},
    };
    EXPECT_EQ(Run({kFamily, 10}), 0u);
    EXPECT_EQ(answer[1], 1u);
    EXPECT_EQ(answer[2], 0x80000u);
    // Command 10 would be refused as not ready without this.
    Run({2, 1});
    for (const auto& c : cases) {
        // Command 11 is sent with its full 514 words. It stores two values here, and the place
        // behind them reads as ~0u.
        EXPECT_EQ(Run(c.store, c.store[0] == 11 ? 514 : 0), 0u) << c.store[0];
        EXPECT_EQ(Run(c.read), 0u) << c.read[1];
        const auto first = answer.begin() + c.position;
        EXPECT_EQ(std::vector<uint32_t>(first, first + c.stored.size()), c.stored) << c.store[0];
    }
    EXPECT_EQ(Run({11, 25}, 514), 7u);
    EXPECT_EQ(Run({20, 6, 1, 2, 3, 4}), 7u);

    EXPECT_EQ(Run({16, 1, 0, 0, 0, 0}), 1u); // not armed
    // Command 15 arms what command 16 needs, so the same words that were refused before now
    // succeed.
    EXPECT_EQ(Run({15, 1, 9, 0, 0, 0, 0}), 0u);
    EXPECT_EQ(Run({16, 1, 0, 0, 0, 0}), 0u);
    EXPECT_EQ(Run({26, 3}), 0u);
    EXPECT_EQ(std::vector(answer.begin() + 1, answer.begin() + 7),
        (std::vector<uint32_t>{2, 3, 1, 1280, 1, 0x80000}));
}

TEST_F(MetricsCommandsTest, WhatOnlyTheKernelModeDriverKnowsIsAskedOfIt) {
    Run({2, 1});
    // The kernel-mode driver has no entry for 14 yet and refuses, which reaches the caller as 3.
    EXPECT_EQ(Run({14, 0, 0, 0, 5}), 3u); // no answer
    answers[14] = {{20, 1}, {24, 2}, {28, 3}};
    EXPECT_EQ(Run({14, 0, 0, 0, 5}), 0u);
    EXPECT_EQ(
        std::vector(answer.begin() + 1, answer.begin() + 4), (std::vector<uint32_t>{1, 2, 3}));
    // Word 4 of the command is passed on at offset 32 of the record.
    EXPECT_EQ(records.back().GetWord(32), 5u);
}

TEST_F(MetricsCommandsTest, CommandsAreRefusedForTheFirstReasonThatHolds) {
    using enum EMetricsStatus;
    // Some rows give two reasons at once to show which one is named. An unlearnt architecture with
    // 43 instead of 44 bytes of output is BufferTooSmall, but with the unknown command 99 it is
    // NotSupported. For command 15 a lack of privilege comes before a short buffer, and NotReady
    // after it. Subcommand 6 succeeds with nothing learnt, as it is the one that learns the
    // architecture.
    struct {
        uint32_t architecture; // 0: not learnt
        std::vector<uint32_t> words;
        size_t inputSize;
        size_t outputSize;
        bool isPrivileged;
        EMetricsStatus status;
    } const cases[] = {
        {3, {0}, 3, 44, true, BufferTooSmall},
        {3, {0}, 4, 3, true, BufferTooSmall},
        {3, {0}, 4, 43, true, BufferTooSmall},
        {3, {0}, 4, 44, true, Success},
        {0, {0}, 4, 43, true, BufferTooSmall},
        {0, {0}, 4, 44, true, NotSupported},
        {0, {99}, 4, 4, true, NotSupported},
        {3, {99}, 4, 4, true, InvalidCommand},
        {3, {22}, 4, 4, true, InvalidCommand},
        {6, {0}, 4, 44, true, InvalidCommand},
        {3, {15}, 4, 4, false, NotAllowed},
        {3, {15}, 4, 4, true, BufferTooSmall},
        {3, {15}, 28, 12, true, NotReady},
        {3, {16}, 24, 8, true, Success},
        {3, {3, 77}, 8, 2056, true, NotReady},
        {3, {10}, 20, 4, true, NotReady},
        {2, {5, 1}, 19, 128, true, BufferTooSmall},
        {2, {5, 1}, 20, 128, true, Success},
        {2, {6, 0x55555555}, 12, 4, true, BufferTooSmall}, // 12 times that wraps to 4
        {2, {9, 0}, 8, 144, true, Success},
        {3, {5, 0}, 8, 128, true, InvalidCommand},
        {2, {13}, 1028, 4, true, InvalidCommand},
        {0, {kFamily, 6}, 8, 8, true, Success},
        {0, {kFamily, 2}, 8, 32, true, NotSupported},
        {3, {kFamily, 6}, 7, 8, true, BufferTooSmall},
        {3, {kFamily, 8}, 8, 19, true, BufferTooSmall},
        {3, {kFamily, 3}, 24, 20, true, NotReady},
        {3, {kFamily, 12}, 8, 8, true, InvalidCommand},
        {3, {kFamily, 0}, 8, 8, true, InvalidCommand},
    };
    for (const auto& c : cases) {
        MetricsInitialize();
        if (c.architecture)
            LearnArchitecture(c.architecture);
        std::vector<uint32_t> words = c.words;
        // 257 words are 1028 bytes, the largest input size of the table, so the first bytes taken
        // below are always there. Sizes count bytes and may cut a word, as 19 does.
        words.resize(257);
        std::vector<uint8_t> output(c.outputSize);
        const SMetricsRequest request{Bytes(words).first(c.inputSize), output, c.isPrivileged};
        // Validation runs with metricsMutex held. The lock is released before RunMetricsCommand,
        // which is called without it throughout.
        std::unique_lock lock(metricsMutex);
        EXPECT_EQ(ValidateMetricsCommand(request), c.status)
            << "command " << c.words[0] << " architecture " << c.architecture << " sizes "
            << c.inputSize << " " << c.outputSize;
        lock.unlock();
        // These three don't imply -1: a command that isn't ready, for example, returned 1 above,
        // with the refusal in its answer.
        const bool canBeAsked =
            c.status == Success || c.status == NotAllowed || c.status == NotReady;
        if (!canBeAsked) {
            EXPECT_EQ(RunMetricsCommand(request), -1);
        }
    }
    // An empty request has no room even for a result, so only the return value can tell.
    EXPECT_EQ(RunMetricsCommand({}), -1);
    EXPECT_EQ(Run({0}), 1u); // nothing here carries it out
    EXPECT_EQ(returned, -1);
}

} // namespace
