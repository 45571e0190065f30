// Two small queries of a performance tool.
#pragma once

#include "dovr3d/runtime/processors/query/private_query.h"
#include "services/metrics/metrics_overrides.h"

namespace Dovr3D {

// Between the beginning and the end of this query, the overrides are in force that the tool had set
// when the query was made.
class COverrideQuery final : public CPrivateQuery {
public:
    COverrideQuery(CPublicQueryProcessor& processor, EQueryType type);

    uint32_t Begin() override;
    uint32_t End() override;
    uint32_t Read(UQueryResult& result) override;

private:
    void SetRegisters(CQueryWriter& writer, const SRegisterList& list) const;

    SOverrideRegisters registers_{};
};

// Hands back two values that its creator gave it.
class CToolValuesQuery final : public CPrivateQuery {
public:
    explicit CToolValuesQuery(CPublicQueryProcessor& processor)
        : CPrivateQuery(processor, EQueryType::ToolValues) {}

    uint32_t End() override { return kInvalidRequest; }
    uint32_t Read(UQueryResult& result) override;

    uint32_t values[2] = {};
};

} // namespace Dovr3D
