/*
 * Runs a query from creation to answer on the query processor of the context's hardware layer.
 * Begin and End drop the kept answer and submit their work through RunHardwareWork; GetData polls
 * until the answer is there, keeps it in result_ and lets the kind's deliver function lay it out
 * for the caller.
 */
#include "d3d9/queries/query.h"

#include "d3d9/device/context/hardware_work.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/query/private_query.h"
#include "dovr3d/runtime/processors/query/query_processor.h"
#include "platform/process.h"
#include "services/metrics/instrumentation_hook.h"
#include "services/metrics/metrics_overrides.h"

namespace D3d {

CQuery* CQuery::Create(LH_D3DCONTEXT& context, uint32_t type) {
    const SQueryKind* kind = FindQueryKind(type);
    if (!kind || (kind->traits & SQueryKind::kNeedsInstrumentation && !IsInstrumentationAllowed()))
        return nullptr;
    auto* query = new CQuery(context, *kind);
    // The constructor cannot return a failure, so a null query_ tells of one.
    if (query && query->query_)
        return query;
    delete query;
    return nullptr;
}

// context_ must be declared before query_, whose initialiser already uses it. Draws are counted
// even if CreateQuery failed; the destructor tests the same trait, so deleting such a query
// restores the count.
CQuery::CQuery(LH_D3DCONTEXT& context, const SQueryKind& kind)
    : context_(context), kind_(kind), query_(GetProcessor().CreateQuery(kind.hardwareType)) {
    if (kind_.traits & SQueryKind::kCountsDraws)
        context_.AddStatisticsQuery();
}

CQuery::~CQuery() {
    GetProcessor().DestroyQuery(query_);
    if (kind_.traits & SQueryKind::kCountsDraws)
        context_.RemoveStatisticsQuery();
}

Dovr3D::CPublicQueryProcessor& CQuery::GetProcessor() const {
    return *context_.GetHardwareContext().GetQueryProcessor();
}

void CQuery::Begin() {
    if (!(kind_.traits & SQueryKind::kHasBegin))
        return;
    isReady_ = false;
    RunHardwareWork(context_, [&] { return GetProcessor().BeginQuery(*query_); });
}

void CQuery::End() {
    if (!(kind_.traits & SQueryKind::kHasEnd))
        return;
    isReady_ = false;
    RunHardwareWork(context_, [&] { return GetProcessor().EndQuery(*query_); });
}

bool CQuery::GetData(void* data) {
    // A stream of counters has a new answer for every call.
    if (!isReady_ || query_->HasCounterStream()) {
        isReady_ = Dovr3D::Succeeded(
            GetProcessor().GetQueryData(*query_, Dovr3D::EQueryWait::Poll, result_));
    }
    // Until the answer is there, the caller's memory stays untouched.
    if (isReady_ && data)
        kind_.deliver(result_, data);
    return isReady_;
}

bool AreQueriesSkipped() {
    return IsOverrideActive(EMetricsOverride::NullQuery, GetCurrentProcessId());
}

} // namespace D3d
