// Runs the queries of one context, on every generation.
//
// It owns the heap of their result blocks and what the queries of one kind have in common, and
// hands out queries, which are destroyed before it. Begin, end and predicate write commands: after
// kOutOfBatchSpace the caller flushes and asks again.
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
    // These two answer kOutOfBatchSpace while the end has not been submitted.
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
    // No result yet: neither success nor a reason.
    static constexpr uint32_t kStillRunning = 0;

    static uint32_t Create(CContext& context, CPublicQueryProcessor*& out);
    explicit CPublicQueryProcessor(CContext& context) : context_(context) {}
    ~CPublicQueryProcessor() override;
    uint32_t Initialize();

    // Null when memory ran out. A type that is not served makes a query that says so when used.
    CPrivateQuery* CreateQuery(EQueryType type);
    CPrivateQuery* CreateQuery(const CPrivateQuery& source);
    void DestroyQuery(CPrivateQuery*& query);

    uint32_t BeginQuery(CPrivateQuery& query);
    uint32_t EndQuery(CPrivateQuery& query);
    uint32_t GetQueryData(CPrivateQuery& query, EQueryWait wait, UQueryResult& result);
    // The hardware's predicate becomes true when no sample passed, or no stream overflowed; with
    // `value` false the other way round. Generation 6 has no predicate and writes nothing.
    uint32_t WritePredicate(CPrivateQuery& query, bool value);

    // What was written since the last submission will never run.
    void OnBatchLost();

    // The blocks are mapped from the start; while they aren't, no result can be read. False when a
    // page refuses.
    bool MapResults();
    bool UnmapResults(); // No caller reaches this.

    bool IsGeneration7Processor() const;
    // The tools' types that this generation has, whether or not its counters can be used.
    std::span<const EQueryType> GetCounterTypes() const;
    bool IsPerfCounterTypeSupported(EQueryType type) const;

    // ---- For the queries

    CContext& GetContext() const { return context_; }
    // Null in a deferred context.
    CGraphicsHeapManager* GetHeap() const { return heap_; }
    CTimestampExtender& GetTimestampExtender() { return timestamps_; }
    SCounterSelection& GetCounterSelection() { return counters_; }
    // The first of those that there are, each of which knows the next.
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
