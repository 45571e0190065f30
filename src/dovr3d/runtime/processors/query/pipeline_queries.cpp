/*
 * Writes the GPU commands behind the application's queries and turns the values they leave in
 * memory into results. Begin and End hand a lambda to Write or WriteEnd of the base class,
 * directly or through BeginSpan and EndSpan, and the GPU stores into the query's block when it
 * gets there. Queries with two ends save the same counters twice, and Read subtracts on the CPU,
 * so it must not run before the GPU has passed the end. Predicates compare the stored values on
 * the GPU instead. Span queries also track whether a batch was lost in between.
 */
#include "dovr3d/runtime/processors/query/pipeline_queries.h"

#include <algorithm>
#include <bit>
#include <cstddef>

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/query/query_processor.h"
#include "dovr3d/runtime/processors/query/query_writer.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "services/adapter_flag.h"
#include "services/performance_counter.h"

namespace Dovr3D {

namespace {

using V6HDL::EPredicateCombination;
using V6HDL::EPredicateComparison;
using V6HDL::EPredicateLoad;

// Offsets in the block of a query that stores one value at its beginning and one at its end.
constexpr uint32_t kBeginValue = 0;
constexpr uint32_t kEndValue = 8;
constexpr uint32_t kTwoValues = 16;

// What a predicate's fields hold until the GPU has written them.
constexpr uint64_t kUnwritten = ~uint64_t{0};

constexpr uint64_t kTimestampMask = (uint64_t{1} << 36) - 1;

// Every counter is two registers.
constexpr uint32_t kCounterSize = sizeof(uint64_t);
constexpr uint32_t kHullInvocationsRegister = 0x2300; // the domain stage's follows
constexpr uint32_t kInputVerticesRegister = 0x2310;   // the others follow, up to the pixel stage's
constexpr uint32_t kComputeInvocationsRegister = 0x2290;
// The two tessellation counters lie directly before the eight common ones: 0x2300 + 2 * 8 =
// 0x2310. Generation 7 can therefore save ten counters with one call.
constexpr uint32_t kTessellationCounters = 2;
constexpr uint32_t kCommonCounters = 8;

constexpr uint32_t kVorn6PrimitivesWrittenRegister = 0x2288;
constexpr uint32_t kVorn6StorageNeededRegister = 0x2280;
// Generation 7 counts the written primitives and the needed storage for each stream.
constexpr uint32_t kVorn7PrimitivesWrittenRegister = 0x5200;
constexpr uint32_t kVorn7StorageNeededRegister = 0x5240;
constexpr uint32_t kStreamCount = 4;

// Offsets in a stream's part of the block, which holds the statistics at the beginning and at the
// end.
constexpr uint32_t kWritten = offsetof(SStreamStatistics, primitivesWritten);
constexpr uint32_t kNeeded = offsetof(SStreamStatistics, storageNeeded);
constexpr uint32_t kStreamEnd = sizeof(SStreamStatistics);
constexpr uint32_t kStreamSize = 2 * sizeof(SStreamStatistics);

void SaveCounter(CQueryWriter& writer, uint32_t field, uint32_t reg, uint32_t count = 1) {
    writer.SaveRegisters(field, reg, 2 * count);
}

// The stamp is written after the flush, so it tells when the earlier work was finished, not when
// the command was read.
void SaveTimestamp(CQueryWriter& writer, uint32_t field) {
    writer.FlushAndWrite(FlushFlags::kEverything, EPostSync::Timestamp, field);
}

// The depth stall lets earlier depth tests finish first, so that their samples fall on the right
// side of the query's edge.
void SaveDepthCount(CQueryWriter& writer, uint32_t field) {
    writer.FlushAndWrite(FlushFlags::kDepthStall, EPostSync::DepthCount, field);
}

EPredicateLoad GetLoad(bool isInverted) {
    return isInverted ? EPredicateLoad::LoadInverted : EPredicateLoad::Load;
}

} // namespace

// ---- Event

uint32_t CEventQuery::End() {
    // The stamp that WriteEnd adds is enough; an event stores no value.
    return WriteEnd([](CQueryWriter&) {});
}

uint32_t CEventQuery::Read(UQueryResult& result) {
    // This can be a constant because the processor calls Read only once the end has completed.
    // Until then GetQueryData answers for the query.
    result.isComplete = true;
    return kSuccess;
}

// ---- Queries with a beginning and an end

CSpanQuery::CSpanQuery(CPublicQueryProcessor& processor, EQueryType type, uint32_t blockSize)
    : CPrivateQuery(processor, type, blockSize) {
    // Through this list the processor reaches the query when a batch is lost.
    Join(processor.GetSpanQueries());
}

void CSpanQuery::OnBatchLost() {
    // A running query may have had its begin or measured work in the lost batch. One that has
    // ended is hit only if its end was not yet submitted; an older result stays valid. The next
    // successful BeginSpan sets the flag again.
    if (isRunning_ || !GetContext().GetResourceManager()->IsSubmitted(GetSequence()))
        isWhole_.store(false, std::memory_order_relaxed);
}

// ---- Occlusion

COcclusionQuery::COcclusionQuery(CPublicQueryProcessor& processor, EQueryType type)
    : CSpanQuery(processor, type, kTwoValues) {}

COcclusionQuery::~COcclusionQuery() {
    // Balances the begin that the state processor was told of, when the query is destroyed while
    // it runs.
    if (IsRunning())
        GetContext().GetStateProcessor()->EndOcclusionQuery();
}

uint32_t COcclusionQuery::Begin() {
    // BeginSpan marks the query as running even if writing fails. When the caller flushes and
    // begins again, the state processor is therefore not told a second time.
    if (!IsRunning())
        GetContext().GetStateProcessor()->BeginOcclusionQuery();
    return BeginSpan([&](CQueryWriter& writer) {
        if (IsGeneration7() && GetType() == EQueryType::OcclusionPredicate) {
            // Both stores come before the depth count, which they would otherwise overwrite. If
            // the end is never written, the begin count is compared with kUnwritten and differs,
            // as if samples had passed.
            writer.Store(kBeginValue, kUnwritten);
            writer.Store(kEndValue, kUnwritten);
        }
        SaveDepthCount(writer, kBeginValue);
    });
}

uint32_t COcclusionQuery::End() {
    // EndSpan clears the running flag on success, so it is remembered here. After a failure the
    // query still runs, and the repeated call reports the end once.
    const bool wasRunning = IsRunning();
    const uint32_t result =
        EndSpan([](CQueryWriter& writer) { SaveDepthCount(writer, kEndValue); });
    if (wasRunning && Succeeded(result))
        GetContext().GetStateProcessor()->EndOcclusionQuery();
    return result;
}

uint32_t COcclusionQuery::SetPredicate(bool isInverted) {
    if (GetType() != EQueryType::OcclusionPredicate)
        return kInvalidRequest;
    if (!IsGeneration7())
        return kSuccess;
    return Write([&](CQueryWriter& writer) {
        writer.Flush();
        // Equal counts mean that no sample passed. With 500 at both ends the predicate becomes
        // true, or false if inverted; with 500 and 620 it is the other way round.
        writer.Compare(kBeginValue, kEndValue, GetLoad(isInverted), EPredicateCombination::Set,
            EPredicateComparison::SourcesEqual);
    });
}

uint32_t COcclusionQuery::Read(UQueryResult& result) {
    // A query that is still running is not whole either and gets the largest count too.
    result.samples = IsWhole() ? LoadDifference(kBeginValue, kEndValue) : UINT64_MAX;
    return kSuccess;
}

// ---- Time

bool CTimestampQuery::HasShortStamps() const {
    return GetContext().GetAdapterFlags().IsSet(EAdapterFlag::ShortTimestamps);
}

uint32_t CTimestampQuery::End() {
    if (HasShortStamps()) {
        // The CPU's clock is read next to the end, as the reference for extending the short stamp.
        // The value extended for the previous end is dropped, or Read would return it again.
        clockAtEnd_ = ReadPerformanceCounter();
        extended_.reset();
    }
    return WriteEnd([](CQueryWriter& writer) { SaveTimestamp(writer, 0); });
}

uint32_t CTimestampQuery::Read(UQueryResult& result) {
    // Extended once and kept, so that repeated reads agree and the extender, which the processor's
    // queries share, sees each stamp once.
    if (HasShortStamps() && !extended_)
        extended_ = processor_.GetTimestampExtender().Extend(
            Load(0), clockAtEnd_, GetPerformanceFrequency());
    // Without an extended value the stamp is cut to 36 bits, so it ranges from 0 to 68,719,476,735
    // and then starts over.
    result.timestamp = extended_.value_or(Load(0) & kTimestampMask);
    return kSuccess;
}

CTimestampRateQuery::CTimestampRateQuery(CPublicQueryProcessor& processor)
    : CSpanQuery(processor, EQueryType::TimestampDisjoint, kTwoValues) {}

uint32_t CTimestampRateQuery::Begin() {
    return BeginSpan([](CQueryWriter& writer) { SaveTimestamp(writer, kBeginValue); });
}

uint32_t CTimestampRateQuery::End() {
    return EndSpan([](CQueryWriter& writer) { SaveTimestamp(writer, kEndValue); });
}

// Time stamps count at one rate, whatever the GPU's own clock does. But a stamp that was lost with
// its batch still tells an earlier time, so the stamps cannot be compared then.
uint32_t CTimestampRateQuery::Read(UQueryResult& result) {
    result.rate = {CTimestampExtender::kFrequency, !IsWhole()};
    return kSuccess;
}

// ---- Pipeline statistics

CPipelineStatisticsQuery::CPipelineStatisticsQuery(CPublicQueryProcessor& processor)
    : CSpanQuery(processor, EQueryType::PipelineStatistics, 2 * sizeof(SPipelineStatistics)) {}

// Where the end values start, which is also the size of the begin values. Generation 6 saves eight
// counters, so its end values start at byte 64.
uint32_t CPipelineStatisticsQuery::GetEndField() const {
    return IsGeneration7() ? sizeof(SPipelineStatistics) : kCommonCounters * kCounterSize;
}

void CPipelineStatisticsQuery::SaveCounters(CQueryWriter& writer, uint32_t field) const {
    // The flush comes first so that the counters include the work before this point.
    writer.Flush();
    if (!IsGeneration7())
        return SaveCounter(writer, field, kInputVerticesRegister, kCommonCounters);
    // The run of ten fills bytes 0 to 79. The compute counter's register lies apart, so it is
    // saved separately, at byte 80.
    constexpr uint32_t kInOneRun = kTessellationCounters + kCommonCounters;
    SaveCounter(writer, field, kHullInvocationsRegister, kInOneRun);
    SaveCounter(writer, field + kInOneRun * kCounterSize, kComputeInvocationsRegister);
}

uint32_t CPipelineStatisticsQuery::Begin() {
    return BeginSpan([&](CQueryWriter& writer) { SaveCounters(writer, 0); });
}

uint32_t CPipelineStatisticsQuery::End() {
    return EndSpan([&](CQueryWriter& writer) { SaveCounters(writer, GetEndField()); });
}

uint32_t CPipelineStatisticsQuery::Read(UQueryResult& result) {
    std::array<uint64_t, sizeof(SPipelineStatistics) / kCounterSize> values{};
    // If the query is not whole, the loop does not start and the values stay zero. On generation 6
    // it fills the first eight, and the tessellation and compute values stay zero.
    for (uint32_t field = 0; IsWhole() && field < GetEndField(); field += kCounterSize)
        values[field / kCounterSize] = LoadDifference(field, GetEndField() + field);
    if (IsGeneration7()) {
        // Generation 7 saves the hull and domain counters first, but the result has them after the
        // common ones. Rotating the first ten values by two moves index 2 to 0, and 0 and 1 to 8
        // and 9; the compute value stays at 10.
        std::rotate(values.begin(), values.begin() + kTessellationCounters,
            values.begin() + kTessellationCounters + kCommonCounters);
    }
    result.statistics = std::bit_cast<SPipelineStatistics>(values);
    return kSuccess;
}

// ---- Stream output

CStreamOutputQuery::CStreamOutputQuery(CPublicQueryProcessor& processor, EQueryType type)
    : CPrivateQuery(processor, type,
          kStreamSize * (type == EQueryType::AnyStreamOverflow ? kStreamCount : 1)) {}

uint32_t CStreamOutputQuery::GetStreamCount() const {
    return IsGeneration7() && GetType() == EQueryType::AnyStreamOverflow ? kStreamCount : 1;
}

void CStreamOutputQuery::SaveCounters(CQueryWriter& writer, uint32_t nth, uint32_t field) const {
    field += nth * kStreamSize;
    if (!IsGeneration7()) {
        SaveCounter(writer, field + kWritten, kVorn6PrimitivesWrittenRegister);
        return SaveCounter(writer, field + kNeeded, kVorn6StorageNeededRegister);
    }
    // A type that names a stream finds it by its distance from Stream0Statistics, with two types
    // for each stream: distance 5 gives stream 2, whose written primitives are at 0x5200 + 2 * 8 =
    // 0x5210. Its values still go to the first part of the block, since nth is 0.
    const bool namesStream = GetType() >= EQueryType::Stream0Statistics;
    const uint32_t stream = namesStream ? (GetType() - EQueryType::Stream0Statistics) / 2 : nth;
    SaveCounter(writer, field + kWritten, kVorn7PrimitivesWrittenRegister + stream * kCounterSize);
    SaveCounter(writer, field + kNeeded, kVorn7StorageNeededRegister + stream * kCounterSize);
}

uint32_t CStreamOutputQuery::Begin() {
    return Write([&](CQueryWriter& writer) {
        writer.Flush();
        for (uint32_t nth = 0; nth < GetStreamCount(); ++nth) {
            if (IsGeneration7() && IsPredicate()) {
                // SaveCounters then replaces the marks at the beginning; those at the end stay
                // until End's commands run.
                for (const uint32_t field :
                    {kWritten, kWritten + kStreamEnd, kNeeded, kNeeded + kStreamEnd})
                    writer.Store(nth * kStreamSize + field, kUnwritten);
            }
            SaveCounters(writer, nth, 0);
        }
    });
}

uint32_t CStreamOutputQuery::End() {
    return WriteEnd([&](CQueryWriter& writer) {
        writer.Flush();
        for (uint32_t nth = 0; nth < GetStreamCount(); ++nth)
            SaveCounters(writer, nth, kStreamEnd);
    });
}

// Stream output has not overflowed when as much was written as needed storage, so that both
// counters have grown alike.
uint32_t CStreamOutputQuery::SetPredicate(bool isInverted) {
    if (!IsPredicate())
        return kInvalidRequest;
    if (!IsGeneration7())
        return kSuccess;
    return Write([&](CQueryWriter& writer) {
        writer.Flush();
        for (uint32_t nth = 0; nth < GetStreamCount(); ++nth) {
            const uint32_t written = nth * kStreamSize + kWritten;
            const uint32_t needed = nth * kStreamSize + kNeeded;
            // Keep leaves the predicate alone. This comparison is there for its difference, which
            // DeltasEqual below sets against that of the needed storage. Written going from 100 to
            // 150 and needed from 100 to 160 gives 50 and 60: an overflow.
            writer.Compare(written, written + kStreamEnd, EPredicateLoad::Keep,
                EPredicateCombination::Set, EPredicateComparison::SourcesEqual);
            // And keeps the predicate true only while no stream has overflowed. The inversion
            // waits for the last stream, because inverting earlier would combine opposite answers.
            writer.Compare(needed, needed + kStreamEnd,
                GetLoad(isInverted && nth + 1 == GetStreamCount()),
                nth ? EPredicateCombination::And : EPredicateCombination::Set,
                EPredicateComparison::DeltasEqual);
        }
    });
}

uint32_t CStreamOutputQuery::Read(UQueryResult& result) {
    result.stream = {};
    // Runs once, except for AnyStreamOverflow on generation 7, where the differences of the four
    // streams are added up.
    for (uint32_t at = 0; at < GetStreamCount() * kStreamSize; at += kStreamSize) {
        result.stream.primitivesWritten +=
            LoadDifference(at + kWritten, at + kStreamEnd + kWritten);
        result.stream.storageNeeded += LoadDifference(at + kNeeded, at + kStreamEnd + kNeeded);
    }
    return kSuccess;
}

} // namespace Dovr3D
