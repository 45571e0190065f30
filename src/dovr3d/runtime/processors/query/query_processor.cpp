/*
 * Creates the queries of a context, passes begin and end on to them, and decides when a result may
 * be read. CreateQuery picks a class by type and generation and initializes the object, which
 * takes its block from the heap made in Initialize. GetQueryData stands between the caller and
 * Read and checks that the query's last end was submitted and has completed. When a batch is lost,
 * the processor walks the list that span queries join in their constructor.
 */
#include "dovr3d/runtime/processors/query/query_processor.h"

#include <algorithm>

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/query/counter_set_query.h"
#include "dovr3d/runtime/processors/query/kernel_trace_query.h"
#include "dovr3d/runtime/processors/query/pipeline_queries.h"
#include "dovr3d/runtime/processors/query/tool_queries.h"
#include "dovr3d/runtime/resources/graphics_heap.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace Dovr3D {

using enum EQueryType;

uint32_t CPublicQueryProcessor::Create(CContext& context, CPublicQueryProcessor*& out) {
    out = nullptr;
    if (context.GetGeneration() < kGeneration6 || context.GetGeneration() > kGeneration7_5)
        return kInvalidRequest;
    return CreateObject(out, context);
}

CPublicQueryProcessor::~CPublicQueryProcessor() {
    SafeRelease(heap_);
}

uint32_t CPublicQueryProcessor::Initialize() {
    // Without a heap the queries of a deferred context get no blocks, which
    // CPrivateQuery::Initialize accepts as success.
    if (context_.IsDeferred())
        return kSuccess;
    return CGraphicsHeapManager::Create(
        *context_.GetResourceManager(), EPrivateBufferKind::ReadBack, heap_);
}

bool CPublicQueryProcessor::IsGeneration7Processor() const {
    // This includes 7.5, the highest generation that Create accepts.
    return context_.GetGeneration() > kGeneration6;
}

bool CPublicQueryProcessor::MapResults() {
    // Having no heap counts as success, as there is nothing to map.
    return !heap_ || heap_->MapPages();
}

bool CPublicQueryProcessor::UnmapResults() {
    return !heap_ || heap_->UnmapPages();
}

std::span<const EQueryType> CPublicQueryProcessor::GetCounterTypes() const {
    static constexpr EQueryType kVorn6[] = {Vorn6Counters, Vorn6Counters + 1, Vorn6Counters + 2,
        Vorn6Counters + 3, Vorn6Overrides, ToolValues, KernelCapture};
    static constexpr EQueryType kVorn7[] = {Vorn7Counters, Vorn7Counters + 1, Vorn7Counters + 2,
        Vorn7Counters + 3, Vorn7Overrides, ToolValues, KernelTrace, KernelCapture};
    if (IsGeneration7Processor())
        return kVorn7;
    return kVorn6;
}

bool CPublicQueryProcessor::IsPerfCounterTypeSupported(EQueryType type) const {
    return context_.GetStateProcessor()->GetCapabilities().hasPerformanceCounters &&
           std::ranges::count(GetCounterTypes(), type);
}

CPrivateQuery* CPublicQueryProcessor::NewQuery(EQueryType type) {
    // Relies on the stream output types lying next to each other in the enumeration.
    if (type >= StreamStatistics && type <= Stream3Overflow)
        return new CStreamOutputQuery(*this, type);
    if (type >= LegacyCounters && type < KernelTrace) {
        // A counter type that cannot be used here still gets a query, the plain base class, whose
        // begin and end succeed without writing commands. Types that reach the default case below
        // get one that fails instead.
        return IsPerfCounterTypeSupported(type) ? new CCounterSetQuery(*this, type)
                                                : new CPrivateQuery(*this, type);
    }
    switch (type) {
    case Event:
        return new CEventQuery(*this);
    case Occlusion:
    case OcclusionPredicate:
        return new COcclusionQuery(*this, type);
    case Timestamp:
        return new CTimestampQuery(*this);
    case TimestampDisjoint:
        return new CTimestampRateQuery(*this);
    case PipelineStatistics:
        return new CPipelineStatisticsQuery(*this);
    case KernelTrace:
        return IsGeneration7Processor() ? new CKernelTraceQuery(*this)
                                        : new CPrivateQuery(*this, type);
    case Vorn6Overrides:
    case Vorn7Overrides:
        return new COverrideQuery(*this, type);
    case ToolValues:
        return new CToolValuesQuery(*this);
    default:
        return new CUnsupportedQuery(*this, type);
    }
}

CPrivateQuery* CPublicQueryProcessor::CreateQuery(EQueryType type) {
    CPrivateQuery* query = NewQuery(type);
    if (!query)
        return nullptr;
    // The reference is taken before Initialize, so that SafeRelease can destroy the query if that
    // fails. SafeRelease also clears the pointer, so the caller then gets null.
    query->IncRefCount();
    if (!Succeeded(query->Initialize()))
        SafeRelease(query);
    return query;
}

CPrivateQuery* CPublicQueryProcessor::CreateQuery(const CPrivateQuery& source) {
    return CreateQuery(source.GetType());
}

void CPublicQueryProcessor::DestroyQuery(CPrivateQuery*& query) {
    SafeRelease(query);
}

uint32_t CPublicQueryProcessor::BeginQuery(CPrivateQuery& query) {
    return query.Begin();
}

uint32_t CPublicQueryProcessor::EndQuery(CPrivateQuery& query) {
    return query.End();
}

void CPublicQueryProcessor::OnBatchLost() {
    for (CSpanQuery* query = spanQueries_; query; query = query->GetNext())
        query->OnBatchLost();
}

uint32_t CPublicQueryProcessor::WritePredicate(CPrivateQuery& query, bool value) {
    // The queries' own predicate is true when nothing passed or overflowed, so `value` true means
    // not inverted.
    return query.SetPredicate(!value);
}

uint32_t CPublicQueryProcessor::GetQueryData(
    CPrivateQuery& query, EQueryWait wait, UQueryResult& result) {
    CPrivateResourceManager& resources = *context_.GetResourceManager();
    // Checked before any wait, because the GPU cannot complete work that it was never given. Poll
    // just reports that there is no result yet; the other modes tell the caller to flush first.
    if (!resources.IsSubmitted(query.GetSequence()))
        return wait == EQueryWait::Poll ? kStillRunning : kOutOfBatchSpace;
    // While the blocks are unmapped, Read would have no memory to load from.
    if (query.GetBlock() && !query.GetBlock()->GetCpuAddress())
        return kInvalidRequest;
    const bool isComplete = wait == EQueryWait::Wait
                                ? resources.WaitForSequence(query.GetSequence())
                                : resources.IsSequenceComplete(query.GetSequence());
    // A wait that does not succeed also answers kStillRunning, and `result` stays untouched.
    return isComplete ? query.Read(result) : kStillRunning;
}

} // namespace Dovr3D
