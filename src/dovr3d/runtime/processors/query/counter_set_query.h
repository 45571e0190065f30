// Measures with the hardware's performance counters, for a tool.
#pragma once

#include "dovr3d/runtime/processors/query/counter_stream.h"
#include "dovr3d/runtime/processors/query/private_query.h"

namespace Dovr3D {

struct SCounterLayout;

// The GPU writes a report of all counters at each end. When the tool samples, the query also owns
// the stream of the reports between them, and each read answers the next interval. In a process
// that may not be measured it writes nothing, and all its values are 0.
class CCounterSetQuery final : public CPrivateQuery {
public:
    CCounterSetQuery(CPublicQueryProcessor& processor, EQueryType type);
    ~CCounterSetQuery() override { delete stream_; }

    uint32_t Begin() override;
    uint32_t End() override;
    uint32_t Read(UQueryResult& result) override;
    bool HasCounterStream() const override { return stream_; }

private:
    uint32_t ApplyCounterSelection();
    void SwitchReports(CQueryWriter& writer, bool on) const;
    uint64_t GetTime(const uint8_t* report, uint64_t mask) const;
    void ReadInterval(const uint8_t* begin, const uint8_t* end, CCounterValues& values) const;

    const SCounterLayout& layout_;
    const bool measures_;
    SCounterConfiguration configuration_{};
    CounterStream* stream_ = nullptr;
    uint64_t clockAtEnd_ = 0;
};

} // namespace Dovr3D
