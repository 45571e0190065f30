/*
 * Has the GPU save its counters into the query's block at both ends of the measured work, and
 * turns their differences into the numbered values a tool expects. SCounterLayout holds what
 * differs between the generations, so writing and reading share one path. Begin first makes sure
 * that the hardware has the right counter set, then writes its saves; End writes them in reverse
 * order. Read picks two reports, from the block or from the stream's ring, and ReadInterval
 * subtracts them.
 */
#include "dovr3d/runtime/processors/query/counter_set_query.h"

#include <span>

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/query/query_processor.h"
#include "dovr3d/runtime/processors/query/query_writer.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "services/adapter_flag.h"
#include "services/metrics/counter_register_lists.h"
#include "services/metrics/instrumentation_hook.h"
#include "services/performance_counter.h"

namespace Dovr3D {

// Consecutive values of a query's result, each the growth of one word of the counter report.
struct SCounterRun {
    uint32_t firstValue;
    uint32_t firstWord;
    uint32_t lastWord; // before firstWord where the words run backwards
};

struct SCounterLayout {
    uint32_t reportSize;
    uint32_t reportFormat; // as the control register takes it
    uint32_t ticksPerCount;
    uint64_t timeUnitsPerSecond;
    std::span<const SCounterRun> runs;
    // The place in the result of the two counters that are no part of a report, and the number of
    // bits that the second counter has below its count.
    uint32_t wideValues;
    uint32_t secondWideShift;
    // The place in the result of two values about the clock: whether it changed, and how fast it
    // ran.
    uint32_t clockValues;

    // Offsets in the query's block, which begins with the two reports.
    uint32_t ClockField(bool isEnd) const { return 2 * reportSize + 8 * isEnd; }
    uint32_t HeadField() const { return 2 * reportSize + 16; }
    uint32_t TailField() const { return HeadField() + 8; }
    uint32_t WideField(bool isEnd) const { return 2 * reportSize + 32 + 16 * isEnd; }
    uint32_t BlockSize() const { return WideField(true) + 16; }
};

namespace {

// {2, 7, 3} fills values 2 to 6 from words 7, 6, 5, 4 and 3. The numbers that the runs leave out
// are filled elsewhere: 0 is the time, 23 and 24 are the wide counters, and 41 and 42 describe the
// clock.
constexpr SCounterRun kVorn6Runs[] = {{1, 26, 26}, {2, 7, 3}, {7, 15, 9}, {14, 31, 31},
    {15, 25, 24}, {17, 8, 8}, {18, 23, 20}, {22, 30, 30}, {25, 32, 47}};
constexpr SCounterRun kVorn7Runs[] = {
    {1, 44, 44}, {2, 3, 29}, {29, 35, 39}, {34, 30, 34}, {39, 40, 43}, {43, 45, 47}, {48, 48, 63}};

// The runs must stay inside the report: 192 bytes are 48 words, and the last run ends at word 47;
// 256 bytes are 64 words, and it ends at 63.
constexpr SCounterLayout kVorn6Layout = {192, 13, 8, 1'000'000, kVorn6Runs, 23, 0, 41};
constexpr SCounterLayout kVorn7Layout = {256, 21, 1, 1'000'000'000, kVorn7Runs, 46, 4, 64};
// The value in which generation 7 also tells which interval this is, and of how many.
constexpr uint32_t kIntervalValue = 66;

constexpr uint32_t kClockRegister = 0x2094;
constexpr uint32_t kWideCounterRegisters = 0x91B8;
// Differences are cut to 44 bits, so a counter that wraps once still gives its growth: from
// 0xFFFFFFFFFFE to 3 is 5.
constexpr uint64_t kWideCounterMask = (uint64_t{1} << 44) - 1;
constexpr uint32_t kTriggerRegister = 0x2378;
constexpr uint32_t kTriggerOn = 0x80800000;
// The low six bits of the head and tail registers are no part of the position; in the head,
// kHasWrapped is one of them.
constexpr uint32_t kPositionMask = ~0x3Fu;
constexpr uint32_t kHasWrapped = 0x2;
constexpr uint32_t kWaitForPixels = FlushFlags::kStall | FlushFlags::kRenderTargetCache;

const SCounterLayout& GetLayout(EQueryType type) {
    return type >= EQueryType::Vorn7Counters ? kVorn7Layout : kVorn6Layout;
}

template <class Value = uint32_t>
Value ReadWord(const uint8_t* report, uint32_t word) {
    // Copied, because a 64-bit value at kTimeWord begins at byte 4 and so isn't aligned.
    Value value;
    std::memcpy(&value, report + word * sizeof(uint32_t), sizeof value);
    return value;
}

constexpr uint32_t kTimeWord = 1;

constexpr uint64_t Join(uint32_t low, uint32_t high) {
    return uint64_t{high} << 32 | low;
}

} // namespace

CCounterSetQuery::CCounterSetQuery(CPublicQueryProcessor& processor, EQueryType type)
    : CPrivateQuery(processor, type, GetLayout(type).BlockSize()), layout_(GetLayout(type)),
      measures_(IsInstrumentationAllowed()) {
    const uint32_t set = (type - EQueryType::Vorn6Counters) % kCounterSetCount;
    bool needsStream = false;
    // If the stream can't be created, stream_ stays null and the query measures the span from
    // Begin to End as one interval.
    if (measures_ && FillCounterConfiguration(set, configuration_, needsStream) && needsStream)
        stream_ = CounterStream::Create();
}

// The kernel-mode driver sets the counters up at once, so work that uses another set of them must
// have been submitted before.
uint32_t CCounterSetQuery::ApplyCounterSelection() {
    SCounterSelection& selection = processor_.GetCounterSelection();
    const CPrivateResourceManager& resources = *GetContext().GetResourceManager();
    if (selection.metricsSet != configuration_.metricsSet &&
        !resources.IsSubmitted(selection.lastUseSequence))
        return kOutOfBatchSpace;
    // BuildCounterRegisterProgram has already noted the new set in the selection. A failed send
    // must clear it, or the next query with this set would take it for loaded and not send it.
    if (BuildCounterRegisterProgram(configuration_, selection.metricsSet, stream_) &&
        !SendCounterConfiguration(configuration_))
        selection = {};
    selection.lastUseSequence = resources.GetCurrentSequence();
    return kSuccess;
}

void CCounterSetQuery::SwitchReports(CQueryWriter& writer, bool on) const {
    // An untimed stream is started and stopped by the trigger, the rest through the control
    // register. The format stays below bit 5, where the timer's bits begin: shift 5 gives 5 << 6 |
    // 0x20 = 0x160, and with format 0x15 the register gets 0x175.
    if (stream_ && !stream_->IsTimed())
        return writer.SetRegister(kTriggerRegister, on ? kTriggerOn : 0);
    const uint32_t timer = on && stream_ ? stream_->GetTimerControl() : 0;
    writer.SetRegister(kCounterControlRegister, layout_.reportFormat | timer);
}

uint32_t CCounterSetQuery::Begin() {
    if (!measures_)
        return kSuccess;
    const uint32_t result = ApplyCounterSelection();
    if (!Succeeded(result))
        return result;
    return Write([&](CQueryWriter& writer) {
        writer.SetRegister(kCounterControlRegister, layout_.reportFormat);
        // Earlier drawing must finish before the first values are taken. The stream is switched on
        // after the query's own report, so that its reports fall inside the query.
        writer.Flush(kWaitForPixels);
        writer.SaveRegisters(layout_.ClockField(false), kClockRegister, 1);
        writer.SaveRegisters(layout_.WideField(false), kWideCounterRegisters, 4);
        writer.SaveCounterReport(0);
        SwitchReports(writer, true);
    });
}

uint32_t CCounterSetQuery::End() {
    clockAtEnd_ = ReadPerformanceCounter();
    processor_.GetCounterSelection().lastUseSequence =
        GetContext().GetResourceManager()->GetCurrentSequence();
    return WriteEnd([&](CQueryWriter& writer) {
        if (!measures_)
            return;
        writer.Flush(kWaitForPixels);
        // The reports must stop before head and tail are saved, or the two could belong to
        // different moments.
        SwitchReports(writer, false);
        writer.SaveRegisters(layout_.HeadField(), kReportHeadRegister, 1);
        writer.SaveRegisters(layout_.TailField(), kReportTailRegister, 1);
        writer.SaveCounterReport(layout_.reportSize);
        writer.SaveRegisters(layout_.WideField(true), kWideCounterRegisters, 4);
        writer.SaveRegisters(layout_.ClockField(true), kClockRegister, 1);
    });
}

uint32_t CCounterSetQuery::Read(UQueryResult& result) {
    result.counters = {};
    CReportWindow::SStep step{.index = 1, .count = 1};
    if (stream_) {
        const auto head = Load<uint32_t>(layout_.HeadField());
        const auto found = stream_->GetWindow().ReadCounterReports(stream_->GetRing(),
            head & kPositionMask, Load<uint32_t>(layout_.TailField()) & kPositionMask,
            head & kHasWrapped, layout_.reportSize);
        if (!found)
            return kInvalidRequest;
        step = *found;
    }
    // A side that the step lacks is taken from the block: the interval before the ring's first
    // report starts at Begin, and the one after its last finishes at End. Without a stream both
    // sides come from there.
    const uint8_t* begin = step.previous ? step.previous : GetMemory();
    const uint8_t* end = step.current ? step.current : GetMemory() + layout_.reportSize;
    // The ring's first report may be older than the query, and ends no interval then.
    if (step.isFirst && ReadWord<uint64_t>(begin, kTimeWord) > ReadWord<uint64_t>(end, kTimeWord))
        return kSuccess;

    ReadInterval(begin, end, result.counters);
    if (IsGeneration7())
        result.counters[kIntervalValue] = Join(step.index, step.count);
    return kSuccess;
}

// The count is widened before the multiplication: at 8 ticks per count, 0x20000000 counts would
// already overflow 32 bits.
uint64_t CCounterSetQuery::GetTime(const uint8_t* report, uint64_t mask) const {
    return ComposeTimestamp(clockAtEnd_, GetPerformanceFrequency(),
        uint64_t{ReadWord(report, kTimeWord)} * layout_.ticksPerCount, mask);
}

void CCounterSetQuery::ReadInterval(
    const uint8_t* begin, const uint8_t* end, CCounterValues& values) const {
    const bool isShort =
        !IsGeneration7() && GetContext().GetAdapterFlags().IsSet(EAdapterFlag::ShortTimestamps);
    const uint64_t mask = isShort ? CTimestampExtender::kPeriod - 1 : UINT32_MAX;
    const uint64_t beginTime = GetTime(begin, mask);
    uint64_t endTime = GetTime(end, mask);
    // The time wrapped between the reports. With the 32-bit mask, 0xFFFFFFF0 to 0x10 becomes
    // 0xFFFFFFF0 to 0x100000010, which is 32 ticks.
    if (endTime < beginTime)
        endTime += mask + 1;
    // A frequency of 0 leaves the time at 0. On generation 6, 25000 ticks at 12500000 per second
    // give 2000.
    if (const uint64_t frequency = ScaleTimestampFrequency(GetPerformanceFrequency()))
        values[0] = (endTime - beginTime) * layout_.timeUnitsPerSecond / frequency;

    for (const SCounterRun& run : layout_.runs) {
        const int step = run.lastWord < run.firstWord ? -1 : 1;
        uint32_t value = run.firstValue;
        // Ending on inequality serves both directions. The 32-bit subtraction absorbs one wrap of
        // the word: 5 - 0xFFFFFFFE is 7.
        for (uint32_t word = run.firstWord; word != run.lastWord + step; word += step)
            values[value++] = ReadWord(end, word) - ReadWord(begin, word);
    }
    const auto wide = [&](uint32_t at) {
        return LoadDifference(layout_.WideField(false) + at, layout_.WideField(true) + at) &
               kWideCounterMask;
    };
    values[layout_.wideValues] = wide(0);
    values[layout_.wideValues + 1] = wide(8) >> layout_.secondWideShift;

    uint32_t rate = 0;
    // Must precede the Join, which puts the rate filled in here above the flag: a changed clock
    // and a rate of 600 give 0x0000025800000001.
    FillCounterSetFrequencyFields(beginTime, endTime, rate, values[layout_.clockValues + 1]);
    values[layout_.clockValues] =
        Join(LoadDifference(layout_.ClockField(false), layout_.ClockField(true)) != 0, rate);
}

} // namespace Dovr3D
