// Resources that the application has destroyed, kept with their memory for the next request that
// is the same.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "platform/d3dddi_resources.h"

namespace D3d {

class D3DRESOURCE;
class LH_D3DDEVICE;

// It owns what is parked. Empty it while the device still has its context.
class CResourceCache final : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kCapacity = 15;

    explicit CResourceCache(LH_D3DDEVICE&) {}

    // For good. What the cache holds already stays until its memory is needed.
    void SwitchOff() { isEnabled_ = false; }
    // Such a resource is allocated without the runtime's handle, as it may outlive it.
    bool Accepts(const D3DDDIARG_CREATERESOURCE& arguments) const;

    // Takes the newest that matches out of the cache; null when there is none.
    D3DRESOURCE* FindCachedResource(const D3DDDIARG_CREATERESOURCE& arguments);
    // These destroy the oldest beyond the capacity, or all, and answer the last failure.
    HRESULT Park(D3DRESOURCE& resource);
    HRESULT Trim() { return Shrink(kCapacity); }
    HRESULT Empty() { return Shrink(0); }

    uint32_t GetHitCount() const { return hitCount_; } // No caller reaches this.

private:
    HRESULT Shrink(uint32_t count);
    D3DRESOURCE* Take(uint32_t index);

    // The oldest first.
    D3DRESOURCE* parked_[kCapacity + 1] = {};
    uint32_t count_ = 0;
    uint32_t hitCount_ = 0;
    bool isEnabled_ = true;
};

} // namespace D3d
