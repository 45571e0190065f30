/*
 * Checks two helpers for reading counter queries: a window that walks through the reports in a
 * ring buffer pair by pair, and an extender that turns wrapping time stamps into steadily growing
 * ones. The window keeps its position between calls, so repeated calls with the same arguments
 * give successive pairs. Both run on plain memory and numbers, without a device.
 */
#include "dovr3d/runtime/processors/query/counter_stream.h"

#include <gmock/gmock.h>

#include <numeric>
#include <optional>
#include <random>

#include "dovr3d/runtime/processors/query/timestamp_extender.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kAddress = 0x10000;
constexpr uint32_t kReport = 192;

// A ring of 1024 bytes whose words are numbered; a report is told by its first and its last.
class ReportWindow : public testing::Test {
protected:
    ReportWindow() { std::iota(words.begin(), words.end(), 0); }

    // Sums up a step as previous report, current report and index/count, so that a whole step is
    // compared as one string.
    std::string Step(uint32_t head, uint32_t tail, bool hasWrapped = false) {
        const CReportWindow::SRing ring{
            reinterpret_cast<const uint8_t*>(words.data()), kAddress, sizeof words};
        const auto step = window.ReadCounterReports(ring, head, tail, hasWrapped, kReport);
        if (!step)
            return "refused";
        return Name(step->previous) + " " + Name(step->current) + " " +
               std::to_string(step->index) + "/" + std::to_string(step->count) +
               (step->isFirst ? " first" : "");
    }
    // Words are numbered below 256, so the lowest byte of a word is its number. A null report
    // means that the query's own report takes this place.
    static std::string Name(const uint8_t* report) {
        return report ? std::to_string(report[0]) + "-" + std::to_string(report[kReport - 4])
                      : "own";
    }

    std::array<uint32_t, 256> words;
    CReportWindow window;
};

// Two reports lie between tail and head. With the query's own reports at both ends they make three
// pairs, and the fourth call begins again.
TEST_F(ReportWindow, GoesThroughThePairsAndBeginsAgain) {
    for (const char* expected :
        {"own 16-63 1/3 first", "16-63 64-111 2/3", "64-111 own 3/3", "own 16-63 1/3 first"})
        EXPECT_EQ(Step(kAddress + 64 + 2 * kReport, kAddress + 64), expected);
}

// After wrapping, the window counts back from the head in whole reports. Five of them take 960
// bytes, so the oldest begins at 896 - 960 + 1024 = 960, which is word 240. Its 48 words run over
// the end to word 31, and the joined copy must still be valid as the previous report of the next
// step.
TEST_F(ReportWindow, JoinsAReportThatStraddlesTheEnd) {
    EXPECT_EQ(Step(kAddress + 896, kAddress, true), "own 240-31 1/6");
    EXPECT_EQ(Step(kAddress + 896, kAddress, true), "240-31 32-79 2/6");
}

TEST_F(ReportWindow, BearsPositionsThatMakeNoSense) {
    EXPECT_EQ(Step(kAddress - 64, kAddress), "refused");
    EXPECT_EQ(Step(kAddress, kAddress), "own own 1/1");
    EXPECT_EQ(Step(kAddress, kAddress), "own own 1/1");
    window.Restart();
    // A tail far outside the ring is bounded to what the ring can hold: five reports and thus six
    // pairs.
    EXPECT_EQ(Step(kAddress, kAddress + 0x100000), "own 0-47 1/6 first");
}

TEST(TimestampExtender, TellsStampsApartWhateverTheProcessorsClock) {
    for (const uint64_t clockFrequency : {3'100'000, 10'000'000, 14'318'180}) {
        CTimestampExtender extender;
        std::mt19937 random(clockFrequency);
        double seconds = 1000;
        std::optional<uint64_t> offset;
        // Queries may be read in another order than they ended.
        for (int i = 0; i < 500; ++i, seconds += random() % 4000'000 / 1e3 - 300) {
            const auto time = uint64_t(seconds * CTimestampExtender::kFrequency);
            // The extender sees the stamp within its period and a processor time taken 0.1 seconds
            // earlier, from which it must find the right period.
            const uint64_t extended = extender.Extend(time % CTimestampExtender::kPeriod,
                uint64_t((seconds - 0.1) * clockFrequency), clockFrequency);
            // The extended time may differ from the true one by a constant, but that constant must
            // not change. The first round has nothing to compare with and sets it.
            ASSERT_EQ(extended - time, offset.value_or(extended - time)) << seconds;
            offset = extended - time;
        }
    }
}

} // namespace
} // namespace Dovr3D
