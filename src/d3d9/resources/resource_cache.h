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

// Owns the parked resources. Empty the cache while the device still has its context.
class CResourceCache final : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kCapacity = 15;

    explicit CResourceCache(LH_D3DDEVICE&) {}

    // Switches the cache off for good. What it holds already stays until the memory is needed.
    void SwitchOff() { isEnabled_ = false; }
    // Whether a destroyed resource with these arguments can be parked. Such a resource is allocated
    // without the runtime's handle, as it may outlive that.
    bool Accepts(const D3DDDIARG_CREATERESOURCE& arguments) const;

    // Takes the newest resource that matches out of the cache; null when there is none.
    D3DRESOURCE* FindCachedResource(const D3DDDIARG_CREATERESOURCE& arguments);
    // Park and Trim destroy the oldest resources beyond the capacity, Empty destroys all. They
    // answer the last failure.
    HRESULT Park(D3DRESOURCE& resource);
    HRESULT Trim() { return Shrink(kCapacity); }
    HRESULT Empty() { return Shrink(0); }

    uint32_t GetHitCount() const { return hitCount_; } // No caller reaches this.

private:
    HRESULT Shrink(uint32_t count);
    D3DRESOURCE* Take(uint32_t index);

    // The parked resources, the oldest first.
    D3DRESOURCE* parked_[kCapacity + 1] = {};
    uint32_t count_ = 0;
    uint32_t hitCount_ = 0;
    bool isEnabled_ = true;
};

} // namespace D3d
