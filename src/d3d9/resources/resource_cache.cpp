#include "d3d9/resources/resource_cache.h"

#include <algorithm>

#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_lifetime.h"
#include "platform/results.h"

namespace D3d {

namespace {

bool IsSameSurface(const D3DDDI_SURFACEINFO& a, const D3DDDI_SURFACEINFO& b) {
    return a.Width == b.Width && a.Height == b.Height && a.Depth == b.Depth &&
           a.SysMemPitch == b.SysMemPitch && a.SysMemSlicePitch == b.SysMemSlicePitch;
}

bool IsSameRequest(const D3DDDIARG_CREATERESOURCE& a, const D3DDDIARG_CREATERESOURCE& b) {
    return a.Format == b.Format && a.Pool == b.Pool && a.MultisampleType == b.MultisampleType &&
           a.MultisampleQuality == b.MultisampleQuality && a.SurfCount == b.SurfCount &&
           a.MipLevels == b.MipLevels && a.Fvf == b.Fvf && a.RefreshRate == b.RefreshRate &&
           a.Flags.Value == b.Flags.Value && a.Rotation == b.Rotation &&
           std::equal(a.pSurfList, a.pSurfList + a.SurfCount, b.pSurfList, IsSameSurface);
}

} // namespace

bool CResourceCache::Accepts(const D3DDDIARG_CREATERESOURCE& arguments) const {
    using Flags = D3DDDI_RESOURCEFLAGS;
    constexpr uint32_t kNeverCached = Flags::SharedResource | Flags::VertexBuffer |
                                      Flags::IndexBuffer | Flags::Overlay | Flags::Primary |
                                      Flags::ZBuffer;
    return isEnabled_ && arguments.Pool != D3DDDIPOOL_SYSTEMMEM && arguments.Flags.Value &&
           !(arguments.Flags.Value & kNeverCached);
}

D3DRESOURCE* CResourceCache::FindCachedResource(const D3DDDIARG_CREATERESOURCE& arguments) {
    for (uint32_t index = count_; index--;) {
        if (IsSameRequest(parked_[index]->GetCreateArgs(), arguments)) {
            ++hitCount_;
            return Take(index);
        }
    }
    return nullptr;
}

HRESULT CResourceCache::Park(D3DRESOURCE& resource) {
    if (std::count(parked_, parked_ + count_, &resource))
        return S_OK;
    resource.EnableColorKey(false);
    resource.SetContentTag(0);
    parked_[count_++] = &resource;
    return Trim();
}

// The resource leaves the cache before it is destroyed: a destruction may submit, and a submission
// trims the cache.
HRESULT CResourceCache::Shrink(uint32_t count) {
    HRESULT result = S_OK;
    while (count_ > count) {
        const HRESULT destruction = DestroyResourceNow(Take(0));
        if (destruction < 0)
            result = destruction;
    }
    return result;
}

D3DRESOURCE* CResourceCache::Take(uint32_t index) {
    D3DRESOURCE* resource = parked_[index];
    std::copy(parked_ + index + 1, parked_ + count_, parked_ + index);
    --count_;
    return resource;
}

} // namespace D3d
