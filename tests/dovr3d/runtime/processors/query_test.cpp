// The commands of the queries that only tools and later interfaces have, and what is read from the
// values that the test stores in the GPU's place.
#include <sys/mman.h>

#include <cstdio>

#include "dovr3d/runtime/processors/query/kernel_capture.h"
#include "dovr3d/runtime/processors/query/kernel_trace_query.h"
#include "dovr3d/runtime/processors/query/query_processor.h"
#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/resources/graphics_heap.h"
#include "services/event_trace.h"
#include "services/instrumentation_driver.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;
using enum EQueryType;
using Lines = std::vector<std::string>;

// snprintf cuts off what exceeds 31 characters; the lines expected here, such as FFFFFFFF@0, are
// far shorter.
template <class... Values>
std::string Print(const char* format, Values... values) {
    char text[32];
    std::snprintf(text, sizeof text, format, values...);
    return text;
}

// Plays both partners of a query: Answer replies to the driver requests, and Store puts report
// values into the query's block. A test makes a query with Create, gets its commands as printable
// lines from Begin and End, and then takes the result with Read.
class QueryProcessor : public PipelineTest {
protected:
    static constexpr uint32_t kRingSize = 0x20000;
    static constexpr uint32_t kRingAddress = 0x700000;

    // The constructor runs before SetUp, so the display and its answers are in place before any
    // set-up code can ask for them.
    QueryProcessor() {
        sim::AddDisplay(
            {.answerEscape = [this](const D3DKMT_ESCAPE& escape) { return Answer(escape); }});
        KmtCloseAdapter();
        MetricsInitialize();
        // The kernel-mode driver answers the ring's address in 32 bits.
        ring = static_cast<uint8_t*>(mmap(nullptr, kRingSize, PROT_READ | PROT_WRITE,
            MAP_PRIVATE | MAP_ANONYMOUS | MAP_32BIT, -1, 0));
        // Slot 7 holds the ring's first byte and slot 9 the byte behind its last.
        mapping_[7] = uint32_t(uintptr_t(ring));
        mapping_[9] = mapping_[7] + kRingSize;
    }
    // The query goes first, because destroying one with a stream still sends requests, and the
    // ring should be mapped until then. Setting NoCollection again undoes what the trace test
    // clears.
    void TearDown() override {
        Queries().DestroyQuery(query);
        munmap(ring, kRingSize);
        MetricsInitialize();
        KmtCloseAdapter();
        eventTraceState.obstacles |= SEventTraceState::NoCollection;
    }

    CPublicQueryProcessor& Queries() { return *context->GetQueryProcessor(); }
    void Create(EQueryType type) {
        Queries().DestroyQuery(query);
        query = Queries().CreateQuery(type);
        ASSERT_NE(query, nullptr);
    }
    EQueryType CounterSet(uint32_t set) {
        return (IsVorn6() ? Vorn6Counters : Vorn7Counters) + set;
    }

    // Returns the words behind the header of the batch that the work led to. The batches are
    // counted beforehand because a query may write nothing: then no batch is added, and the last
    // one in the list would belong to earlier work.
    template <class Work>
    Words Submit(Work work) {
        context->GetCommandTransport()->AcquireCommandBuffer();
        const size_t count = device.batches.size();
        EXPECT_EQ(work(), kSuccess);
        Flush();
        if (device.batches.size() == count)
            return {};
        const Words& words = device.batches.back().words;
        return {words.begin() + kBatchHeaderWords, words.end()};
    }
    // The commands about registers; behind @ stands the field of the query's block.
    template <class Work>
    Lines List(Work work) {
        using enum sim::ECommand;
        // Keeps the offset inside a 4 KB page without its two lowest bits, then takes off where
        // the block begins in that page. With a block at 0x40, an address ending in 0x1C0 gives
        // 0x180, printed as 384.
        const auto field = [&](uint32_t address) {
            return (address & 0xFFC) - query->GetBlock()->GetOffsetInPage();
        };
        Lines lines;
        // Commands of other kinds are skipped, so the expected lists say nothing about them. A
        // restored register is marked with <. For a memory write the AND of its two data words is
        // printed, so FFFFFFFF appears only if both are all ones.
        for (const auto& [kind, offset, w] : sim::ReadCommands(Submit(work), GetParam()).commands) {
            if (kind == SetRegister)
                lines.push_back(Print("%X=%X", w[1], w[2]));
            else if (kind == SaveRegister || kind == RestoreRegister)
                lines.push_back(
                    Print("%X%s@%u", w[1], kind == SaveRegister ? "" : "<", field(w[2])));
            else if (kind == SaveCounterReport)
                lines.push_back(Print("report@%u", field(w[1])));
            else if (kind == WriteMemory)
                lines.push_back(Print("%X@%u", w[3] & w[4], field(w[2])));
            else if (kind == CombinePredicate)
                lines.push_back(Print("predicate %X", w[0] & 0xFF));
        }
        return lines;
    }
    Lines Begin() {
        return List([&] { return Queries().BeginQuery(*query); });
    }
    Lines End() {
        return List([&] { return Queries().EndQuery(*query); });
    }

    // type_identity_t keeps the value from deciding the type: Store(4, 1) writes four bytes of
    // uint32_t, and eight bytes have to be asked for with Store<uint64_t>.
    template <class Value = uint32_t>
    void Store(uint32_t field, std::type_identity_t<Value> value) {
        std::memcpy(query->GetBlock()->GetCpuAddress() + field, &value, sizeof value);
    }
    // Polls instead of waiting, so a result that is not there shows up as a status to compare
    // with.
    UQueryResult Read(uint32_t expected = kSuccess) {
        UQueryResult result{};
        EXPECT_EQ(Queries().GetQueryData(*query, EQueryWait::Poll, result), expected);
        return result;
    }

    static constexpr size_t kBatchHeaderWords = 4;
    CPrivateQuery* query = nullptr;
    uint8_t* ring = nullptr;
    // The kernel-mode driver's answers, and what it got.
    uint32_t isReferenced = 1;
    uint32_t samplingState = 0;
    uint32_t busyAnswers = 0;
    std::vector<CRecordBytes> configurations;
    std::vector<::Words> streamRequests;

private:
    NTSTATUS Answer(const D3DKMT_ESCAPE& escape) {
        const CRecordBytes record(escape);
        const auto put = [&](uint32_t offset, auto value) {
            std::memcpy(
                static_cast<uint8_t*>(escape.pPrivateDriverData) + offset, &value, sizeof value);
        };
        if (record.GetWord(8) == 11) {
            EXPECT_EQ(escape.Flags.Value, 1u);
            streamRequests.push_back(record.GetWords());
            // The comma belongs to the middle operand: while busyAnswers is above 0, it is counted
            // down and 4 is answered, afterwards 0.
            put(32, busyAnswers ? busyAnswers--, 4 : 0);
            // Writes the address of mapping_, not its ten words, so the array has to live as long
            // as the fixture. The pointer's eight bytes end at 100, where the ring's GPU address
            // follows.
            put(92, &mapping_);
            put(100, kRingAddress);
            return STATUS_SUCCESS;
        }
        put(16, 0);
        switch (record.GetWord(20)) {
        case 1: // whether a tool collects
            put(6172, std::array{1u, isReferenced});
            break;
        case 3: // the counters' frequency
            // Both numbers reappear in the counter values: 77 in the upper half of one value, 88
            // as the next.
            put(24, std::array{77, 88});
            break;
        case 4:
            put(2200, std::array{samplingState, 5u});
            break;
        case 5:
            configurations.push_back(record);
            break;
        case 6: // the architecture
            put(24, 4);
            break;
        case 10: // the stages that are traced
            put(20, 0x25);
            break;
        }
        return STATUS_SUCCESS;
    }

    uint32_t mapping_[10] = {};
};
ON_EACH_CONTEXT_GENERATION(QueryProcessor);

using Vorn7QueryProcessor = QueryProcessor;
FROM_GENERATION_7(Vorn7QueryProcessor);

// The report of the beginning lies at 0 and that of the end right behind it, at 192 or 256 by
// generation. The single registers follow from twice that offset, 384 or 512. The first list of
// each pair belongs to Vorn6.
TEST_P(QueryProcessor, CountersAreSavedAtBothEnds) {
    Create(CounterSet(2));
    const Lines kBegin[] = {{"2360=D", "2094@384", "91B8@416", "91BC@420", "91C0@424", "91C4@428",
                                "report@0", "2360=D"},
        {"2360=15", "2094@512", "91B8@544", "91BC@548", "91C0@552", "91C4@556", "report@0",
            "2360=15"}};
    const Lines kEnd[] = {{"2360=D", "2364@400", "2368@408", "report@192", "91B8@432", "91BC@436",
                              "91C0@440", "91C4@444", "2094@392"},
        {"2360=15", "2364@528", "2368@536", "report@256", "91B8@560", "91BC@564", "91C0@568",
            "91C4@572", "2094@520"}};
    EXPECT_EQ(Begin(), kBegin[!IsVorn6()]);
    EXPECT_EQ(End(), kEnd[!IsVorn6()]);

    // The set is sent once, without the registers of a stream.
    Begin();
    ASSERT_EQ(configurations.size(), 1u);
    // The set begins at byte 24 of the record, so the other offsets are counted from there. The
    // word at 1036 is the first of those that the stream test below finds filled.
    EXPECT_EQ(configurations[0].GetWord(24), 2u);
    EXPECT_EQ(configurations[0].GetWord(24 + 1036), 0u);
    EXPECT_EQ(configurations[0].GetWord(24 + 1064), 255u);
    EXPECT_EQ(configurations[0].GetWord(24 + 1068), 0x9160u);
    EXPECT_EQ(configurations[0].GetWord(24 + 1136), 0xE0400000u);

    // The other generation's sets succeed and do nothing.
    Create(IsVorn6() ? Vorn7Counters : Vorn6Counters);
    EXPECT_THAT(Begin(), IsEmpty());
    EXPECT_THAT(End(), IsEmpty());
    Read();
}

TEST_P(QueryProcessor, NoSetIsSentWhileNoToolHasAskedForTheCounters) {
    isReferenced = 0;
    // The answer changes before Reopen, so the query belongs to a context that was opened while
    // the counters were unreferenced.
    Reopen();
    Create(CounterSet(1));
    Begin();
    EXPECT_THAT(configurations, IsEmpty());
}

TEST_P(QueryProcessor, CounterValuesAreTheGrowthOfTheReportsWords) {
    const uint32_t report = IsVorn6() ? 192 : 256;
    Create(CounterSet(0));
    Begin();
    End();
    // Each word grows by its number, across the end of its range; the time by 12800 ticks.
    for (uint32_t word = 0; word < report / 4; ++word) {
        // Word 5, for example, goes from 0xFFFFFFFF to 4, which is a growth of 5 in 32 bits. Each
        // expected value thus tells which word of the report it was taken from.
        Store(4 * word, ~0u);
        Store(report + 4 * word, word - 1);
    }
    // The time on Vorn6 wraps after 29 bits: from 0x1FFFFFFF to 1599 are 1600 steps, and 1600 * 8
    // = 12800 ticks. The other generation counts the 12800 in full 32 bits. The first expected
    // value is 1000 on the one and 1000000 on the other.
    Store(4, IsVorn6() ? 0x1FFFFFFF : ~0u);
    Store(report + 4, IsVorn6() ? 1599 : 12799);
    Store(2 * report + 8, 1);
    // These are the fields into which EndQuery saves 91B8 to 91C4. The topmost digit F must vanish
    // from both results, and Vorn7 also gives the second without its last hexadecimal digit, 0x456
    // for 0x4560.
    Store<uint64_t>(2 * report + 48, 0xF00000000123);
    Store<uint64_t>(2 * report + 56, 0xF00000004560);

    const CCounterValues values = Read().counters;
    // The lower half is the 1 stored above at 2 * report + 8, the upper half the 77 from the
    // driver's answer.
    constexpr uint64_t kClock = uint64_t{77} << 32 | 1;
    if (IsVorn6()) {
        EXPECT_THAT(std::span(values).first(43),
            ElementsAreArray<uint64_t>({1000, 26, 7, 6, 5, 4, 3, 15, 14, 13, 12, 11, 10, 9, 31, 25,
                24, 8, 23, 22, 21, 20, 30, 0x123, 0x4560, 32, 33, 34, 35, 36, 37, 38, 39, 40, 41,
                42, 43, 44, 45, 46, 47, kClock, 88}));
        return;
    }
    EXPECT_THAT(
        values, ElementsAreArray<uint64_t>({1000000, 44, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14,
                    15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 35, 36, 37, 38, 39,
                    30, 31, 32, 33, 34, 40, 41, 42, 43, 45, 46, 47, 0x123, 0x456, 48, 49, 50, 51,
                    52, 53, 54, 55, 56, 57, 58, 59, 60, 61, 62, 63, kClock, 88, 0x100000001}));
}

TEST_P(Vorn7QueryProcessor, AStreamIsSwitchedOnMappedAndReadIntervalByInterval) {
    samplingState = 2;
    busyAnswers = 1;
    Create(CounterSet(0));
    // Pairs of byte offset and value, as Answer records them. Only operation 1 carries two words
    // more, one of them the ring's size.
    const auto request = [](uint32_t operation) {
        ::Words words{{0, 104}, {8, 11}, {16, 2}, {24, operation}};
        if (operation == 1)
            words.insert({{36, 2}, {48, kRingSize}});
        return words;
    };
    // The first request is answered with 4, so operation 3 and a second operation 1 follow before
    // the 7. exchange empties the list, so that the requests made by destroying the query can be
    // compared alone at the end.
    EXPECT_THAT(std::exchange(streamRequests, {}),
        ElementsAre(request(1), request(3), request(1), request(7)));

    EXPECT_EQ(Begin().back(), "2360=175");
    ASSERT_EQ(configurations.size(), 1u);
    Words program;
    for (uint32_t at = 1036; at < 1064; at += 4)
        program.push_back(configurations[0].GetWord(24 + at));
    EXPECT_THAT(program, ElementsAre(255, 0x2368, 0x700001, 0x23B0, 0x700004, 0x2364, 0x700038));
    EXPECT_EQ(End().front(), "2360=15");
    // Nothing can be read before the two ring positions, saved by EndQuery at 528 and 536, hold
    // sensible values.
    Read(kInvalidRequest);

    // The positions enclose the reports at 256 and 512 of the ring; the low bits 0x38 and 1 do not
    // count. Word 3 goes from 0 in the first report over 10 and 30 in the ring to 70 in the last,
    // which makes three intervals with growths of 10, 20 and 40.
    Store(528, kRingAddress + 3 * 256 + 0x38);
    Store(536, kRingAddress + 256 + 1);
    ring[256 + 12] = 10;
    ring[512 + 12] = 30;
    Store(256 + 12, 70);
    // Each read moves on by one interval, and the fourth starts over with the first. Value 66
    // holds the number of intervals above and the current one below.
    for (const auto& [growth, interval] : {std::pair{10u, 1}, {20, 2}, {40, 3}, {10, 1}}) {
        const CCounterValues values = Read().counters;
        EXPECT_EQ(values[2], growth);
        EXPECT_EQ(values[66], uint64_t{3} << 32 | interval);
    }
    Queries().DestroyQuery(query);
    EXPECT_THAT(streamRequests, ElementsAre(request(8), request(3)));
}

TEST_P(QueryProcessor, AStreamsStatisticsAreSavedAndSubtracted) {
    Create(Stream0Statistics + 4);
    const Lines kEnd[] = {
        {"2288@16", "228C@20", "2280@24", "2284@28"}, {"5210@16", "5214@20", "5250@24", "5254@28"}};
    EXPECT_EQ(Begin().size(), 4u);
    EXPECT_EQ(End(), kEnd[!IsVorn6()]);
    // The first two values are those of the beginning, the others those of the end: 11 - 1 = 10
    // primitives written and 22 - 2 = 20 for the storage.
    Store<std::array<uint64_t, 4>>(0, {1, 2, 11, 22});
    EXPECT_EQ(Read().stream.primitivesWritten, 10u);
    EXPECT_EQ(Read().stream.storageNeeded, 20u);

    // Unmapping makes the result unreadable but keeps the stored values, which are there again
    // after mapping.
    ASSERT_TRUE(Queries().UnmapResults());
    Read(kInvalidRequest);
    ASSERT_TRUE(Queries().MapResults());
    EXPECT_EQ(Read().stream.storageNeeded, 20u);
}

TEST_P(Vorn7QueryProcessor, PredicatesCompareTheSavedValues) {
    Create(OcclusionPredicate);
    EXPECT_THAT(Begin(), ElementsAre("FFFFFFFF@0", "FFFFFFFF@8"));
    End();
    // The two 64-bit values at 0 and 8 are loaded back into registers before the predicate
    // compares them.
    EXPECT_THAT(List([&] { return Queries().WritePredicate(*query, true); }),
        ElementsAre("2400<@0", "2404<@4", "2408<@8", "240C<@12", "predicate 82"));

    Create(AnyStreamOverflow);
    // Four streams share 128 bytes, 32 for each, which puts the last saved word at 124.
    EXPECT_EQ(Begin().size(), 4u * 8);
    EXPECT_EQ(End().back(), "525C@124");
    Lines lines = List([&] { return Queries().WritePredicate(*query, false); });
    // The last predicate's four loads stand right before it. The fourth stream begins at 96, so
    // they fetch its storage value of the beginning, 96 + 8 = 104, and of the end, 96 + 24 = 120.
    EXPECT_THAT(std::span(lines).last(5).first(4),
        ElementsAre("2400<@104", "2404<@108", "2408<@120", "240C<@124"));
    // Two predicates remain for each stream; the second one's operation differs for the first and
    // the last stream.
    std::erase_if(lines, [](const std::string& line) { return !line.starts_with("predicate"); });
    EXPECT_THAT(lines, ElementsAre("predicate 2", "predicate 83", "predicate 2", "predicate 8B",
                           "predicate 2", "predicate 8B", "predicate 2", "predicate CB"));
}

TEST_P(QueryProcessor, CapturedKernelsStandWhereTheToolLooksForThem) {
    Emit();
    CKernelCapture capture;
    // The second capture must give the same arrangement, so only its result is looked at.
    for (int turn = 0; turn < 2; ++turn)
        ASSERT_EQ(capture.Capture(*context), kSuccess);
    std::string found;
    // bit_cast compiles only if the captured block is exactly as large as ten of these records.
    for (const SCapturedKernel& kernel :
        std::bit_cast<std::array<SCapturedKernel, 10>>(capture.GetKernels())) {
        found += kernel.code ? 'x' : '-';
        if (kernel.code) {
            EXPECT_EQ(
                std::memcmp(kernel.code,
                    ReadHeap(EStatePool::Instructions, kernel.startAddress, kernel.size).data(),
                    kernel.size),
                0);
        }
    }
    // One character stands for each of the ten slots. Slot 0 is filled, slots 1 to 3 and 7 to 9
    // are empty, at least one of slots 4 and 5 is filled, and slot 6 may be either.
    EXPECT_THAT(found, testing::MatchesRegex("x---(x.|.x).---"));
}

TEST_P(Vorn7QueryProcessor, ATraceRunsItsOwnKernelAndLeavesTheStateAlone) {
    eventTraceState.obstacles &= ~SEventTraceState::NoCollection;
    Reopen();
    Emit();
    // Taken before the query begins, as the measure for both later comparisons: another kernel
    // must run during the trace, and this one again after it.
    const uint32_t plain = state->GetCache().GetKernelStartAddress(EStage::Pixel);
    Create(KernelTrace);
    Submit([&] { return Queries().BeginQuery(*query); });
    Emit();
    EXPECT_NE(state->GetCache().GetKernelStartAddress(EStage::Pixel), plain);
    Flush();

    // The pointer is kept so that a dispatch which leaves its own record current would be noticed.
    const SStateRecord* record = state->GetCurrentRecord();
    const Words words =
        Submit([&] { return DispatchKernelTrace(*context, *record->instrumentationUav, 2, 3, 4); });
    const auto dispatches = FindAll(words, sim::ECommand::DispatchThreadGroups);
    ASSERT_EQ(dispatches.size(), 1u);
    // Each group count follows a start of 0, so 2, 3 and 4 stand at every second word.
    EXPECT_THAT(std::span(dispatches[0]).subspan(3, 6), ElementsAre(0, 2, 0, 3, 0, 4));
    EXPECT_EQ(state->GetCurrentRecord(), record);

    Submit([&] { return Queries().EndQuery(*query); });
    const SKernelTraceResult trace = Read().trace;
    EXPECT_NE(trace.records, nullptr);
    // Records take 32 bytes, so the count is held to what fits into the trace's memory.
    EXPECT_EQ(trace.recordCount, trace.size / 32); // the count that was never written is too large
    Emit();
    EXPECT_EQ(state->GetCache().GetKernelStartAddress(EStage::Pixel), plain);
}

} // namespace
