// The queries that applications have: the GPU stores a value at a query's end, or the same values
// at its beginning and its end.
#pragma once

#include <atomic>
#include <optional>

#include "containers/chained.h"
#include "dovr3d/runtime/processors/query/private_query.h"

namespace Dovr3D {

class CEventQuery final : public CPrivateQuery {
public:
    explicit CEventQuery(CPublicQueryProcessor& processor)
        : CPrivateQuery(processor, EQueryType::Event) {}

    uint32_t Begin() override { return kInvalidRequest; }
    uint32_t End() override;
    uint32_t Read(UQueryResult& result) override;
};

// A query that tells what has happened between its beginning and its end. If a batch from in
// between was lost, the query knows nothing, and must say so.
class CSpanQuery : public CPrivateQuery, public Ktl::CChained<CSpanQuery> {
public:
    CSpanQuery(CPublicQueryProcessor& processor, EQueryType type, uint32_t blockSize);

    void OnBatchLost();

protected:
    bool IsRunning() const { return isRunning_; }
    bool IsWhole() const { return isWhole_.load(std::memory_order_relaxed) && !isRunning_; }

    template <class Commands>
    uint32_t BeginSpan(const Commands& commands) {
        isRunning_ = true;
        const uint32_t result = Write(commands);
        isWhole_.store(Succeeded(result), std::memory_order_relaxed);
        return result;
    }
    template <class Commands>
    uint32_t EndSpan(const Commands& commands) {
        const uint32_t result = WriteEnd(commands);
        isRunning_ &= !Succeeded(result);
        return result;
    }

private:
    bool isRunning_ = false;
    // Whether no batch was lost. Another thread may read it.
    std::atomic<bool> isWhole_ = true;
};

// Programs leave out what an occlusion query says cannot be seen. So a query that lost a batch
// answers the largest count.
class COcclusionQuery final : public CSpanQuery {
public:
    COcclusionQuery(CPublicQueryProcessor& processor, EQueryType type);
    ~COcclusionQuery() override;

    uint32_t Begin() override;
    uint32_t End() override;
    uint32_t SetPredicate(bool isInverted) override;
    uint32_t Read(UQueryResult& result) override;
};

class CTimestampQuery final : public CPrivateQuery {
public:
    explicit CTimestampQuery(CPublicQueryProcessor& processor)
        : CPrivateQuery(processor, EQueryType::Timestamp, sizeof(uint64_t)) {}

    uint32_t Begin() override { return kInvalidRequest; }
    uint32_t End() override;
    uint32_t Read(UQueryResult& result) override;

private:
    bool HasShortStamps() const;

    uint64_t clockAtEnd_ = 0;
    std::optional<uint64_t> extended_;
};

// Tells whether the time stamps from between its beginning and its end can be compared.
class CTimestampRateQuery final : public CSpanQuery {
public:
    explicit CTimestampRateQuery(CPublicQueryProcessor& processor);

    uint32_t Begin() override;
    uint32_t End() override;
    uint32_t Read(UQueryResult& result) override;
};

// Answers zeros when a batch from between its beginning and its end was lost.
class CPipelineStatisticsQuery final : public CSpanQuery {
public:
    explicit CPipelineStatisticsQuery(CPublicQueryProcessor& processor);

    uint32_t Begin() override;
    uint32_t End() override;
    uint32_t Read(UQueryResult& result) override;

private:
    uint32_t GetEndField() const;
    void SaveCounters(CQueryWriter& writer, uint32_t field) const;
};

// Tells what stream output has written, or whether it has overflowed. Generation 6 has one stream,
// whichever the type names.
class CStreamOutputQuery final : public CPrivateQuery {
public:
    CStreamOutputQuery(CPublicQueryProcessor& processor, EQueryType type);

    uint32_t Begin() override;
    uint32_t End() override;
    uint32_t SetPredicate(bool isInverted) override;
    uint32_t Read(UQueryResult& result) override;

private:
    bool IsPredicate() const { return (GetType() - EQueryType::AnyStreamOverflow) % 2 == 0; }
    uint32_t GetStreamCount() const;
    // Saves the counters of the n-th stream that the query watches.
    void SaveCounters(CQueryWriter& writer, uint32_t nth, uint32_t field) const;
};

} // namespace Dovr3D
