// A buffer of zeros with an allocation of its own, seen as a constant buffer: where the system
// kernel keeps the registers of the threads that it stops.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/runtime/state/cache/cache_keys.h"
#include "dovr3d/runtime/state/cache/state_cache_entry.h"

namespace Dovr3D {

class CSurfaceState;

class CResourceStateCacheData final : public CPrivateStateCacheData {
public:
    using SKey = SResourceStateCacheKey;

    static uint32_t Create(Owner& owner, const SKey& key, CResourceStateCacheData*& out) {
        return CreateObject(out, owner, key);
    }
    CResourceStateCacheData(Owner& owner, const SKey& key)
        : CPrivateStateCacheData(owner), size_(key.size) {}
    ~CResourceStateCacheData() override;
    uint32_t Initialize();

    // The buffer has no part in a heap.
    bool IsEvicted() const override { return false; }
    uint32_t Upload() override { return kSuccess; }

    // The view of the buffer; null for a size of 0.
    CSurfaceState* GetView() const { return view_; }

private:
    const uint32_t size_;
    CSurfaceState* view_ = nullptr;
};

} // namespace Dovr3D
