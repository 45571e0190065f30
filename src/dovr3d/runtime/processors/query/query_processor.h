// Runs the queries of one context, on every generation.
//
// The processor owns the heap of the result blocks and what the queries of one kind have in common,
// and hands out queries, which are destroyed before it. Begin, end and predicate write commands:
// after kOutOfBatchSpace the caller flushes and asks again.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/runtime/processors/query/query_types.h"
#include "dovr3d/runtime/processors/query/timestamp_extender.h"

namespace Dovr3D {

class CContext;
class CGraphicsHeapManager;
class CPrivateQuery;
class CSpanQuery;

enum class EQueryWait : uint32_t {
    Poll,
    // PollSubmitted and Wait answer kOutOfBatchSpace while the query's end has not been submitted.
    PollSubmitted,
    Wait,
};

// What the hardware's counters are set up for.
struct SCounterSelection {
    uint32_t metricsSet = ~0u;
    uint64_t lastUseSequence = 0;
};

class CPublicQueryProcessor final : public Ktl::CObject<CAllocator> {
public:
    // The answer while there is no result yet: neither success nor a reason for a failure.
    static constexpr uint32_t kStillRunning = 0;

    static uint32_t Create(CContext& context, CPublicQueryProcessor*& out);
    explicit CPublicQueryProcessor(CContext& context) : context_(context) {}
    ~CPublicQueryProcessor() override;
    uint32_t Initialize();

    // Null when memory ran out. For a type that is not served it makes a query that fails when
    // used.
    CPrivateQuery* CreateQuery(EQueryType type);
    CPrivateQuery* CreateQuery(const CPrivateQuery& source); // No caller reaches this.
    void DestroyQuery(CPrivateQuery*& query);

    uint32_t BeginQuery(CPrivateQuery& query);
    uint32_t EndQuery(CPrivateQuery& query);
    uint32_t GetQueryData(CPrivateQuery& query, EQueryWait wait, UQueryResult& result);
    // Makes the hardware's predicate true when no sample passed, or no stream overflowed; with
    // `value` false the other way round. Generation 6 has no predicate and writes nothing.
    // No caller reaches this.
    uint32_t WritePredicate(CPrivateQuery& query, bool value);

    // Tells the queries that what was written since the last submission will never run.
    void OnBatchLost();

    // Map and unmap the blocks of the results. They are mapped from the start; while they aren't,
    // no result can be read. False when a page refuses. No caller reaches this.
    bool MapResults();
    bool UnmapResults();

    bool IsGeneration7Processor() const;
    // The types of a performance tool's queries that this generation has, whether or not its
    // counters can be used.
    std::span<const EQueryType> GetCounterTypes() const;
    bool IsPerfCounterTypeSupported(EQueryType type) const;

    // ---- For the queries

    CContext& GetContext() const { return context_; }
    // The heap of the result blocks. Null in a deferred context.
    CGraphicsHeapManager* GetHeap() const { return heap_; }
    CTimestampExtender& GetTimestampExtender() { return timestamps_; }
    SCounterSelection& GetCounterSelection() { return counters_; }
    // The first of the span queries that exist, each of which knows the next.
    CSpanQuery*& GetSpanQueries() { return spanQueries_; }

private:
    CPrivateQuery* NewQuery(EQueryType type);

    CContext& context_;
    CGraphicsHeapManager* heap_ = nullptr;
    CTimestampExtender timestamps_;
    SCounterSelection counters_;
    CSpanQuery* spanQueries_ = nullptr;
};

} // namespace Dovr3D
