// The object behind the runtime's query handle, and behind a resource that stands for a query.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "d3d9/queries/query_kinds.h"

namespace Dovr3D {
class CPrivateQuery;
class CPublicQueryProcessor;
} // namespace Dovr3D

namespace D3d {

class LH_D3DCONTEXT;

// Owns a query of the hardware layer and keeps its last answer. It is deleted before the context.
class CQuery final : public Ktl::CObject<CAllocator> {
public:
    // Null for a query type that is not offered, and when memory ran out.
    static CQuery* Create(LH_D3DCONTEXT& context, uint32_t type);
    ~CQuery() override;

    uint32_t GetDataSize() const { return kind_.dataSize; }

    // Both functions do nothing for a type that has no beginning or no end.
    void Begin();
    void End();
    // False while the answer is not there. Without `data` that is all one learns. Another thread
    // may be drawing meanwhile, so this submits nothing.
    bool GetData(void* data);

private:
    CQuery(LH_D3DCONTEXT& context, const SQueryKind& kind);
    Dovr3D::CPublicQueryProcessor& GetProcessor() const;

    LH_D3DCONTEXT& context_;
    const SQueryKind& kind_;
    Dovr3D::CPrivateQuery* query_ = nullptr;
    bool isReady_ = false;
    Dovr3D::UQueryResult result_{};
};

// Whether a tool wants every query answered at once, with nothing.
bool AreQueriesSkipped();

} // namespace D3d
