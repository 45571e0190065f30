// Collects the records that instrumented kernels write, one for each thread, from generation 7 on.
#pragma once

#include "dovr3d/runtime/processors/query/private_query.h"

namespace Dovr3D {

class CJournalResource;
class CPrivateResource;
class CSurfaceState;

// The query owns the buffer of the records with its view, and the buffer into which their number is
// copied.
class CKernelTraceQuery final : public CPrivateQuery {
public:
    explicit CKernelTraceQuery(CPublicQueryProcessor& processor)
        : CPrivateQuery(processor, EQueryType::KernelTrace) {}
    ~CKernelTraceQuery() override;
    uint32_t Initialize() override;

    uint32_t Begin() override;
    uint32_t End() override;
    uint32_t Read(UQueryResult& result) override;

private:
    void Detach();

    CJournalResource* journal_ = nullptr;
    CSurfaceState* view_ = nullptr;
    CPrivateResource* count_ = nullptr;
};

// Runs the instrumentation's own kernel, whose threads write their records through the view, and
// submits it. Succeeds without doing anything in a context that is not instrumented.
// No caller reaches this.
uint32_t DispatchKernelTrace(
    CContext& context, CSurfaceState& view, uint32_t x, uint32_t y, uint32_t z);

} // namespace Dovr3D
