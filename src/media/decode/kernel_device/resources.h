// All that a kernel's argument can name, in tables by index. The tables own what the client has
// made through them. A full table, an index that names nothing and every other failure give E_FAIL.
#pragma once

#include <array>
#include <optional>

#include "media/decode/kernel_device/client_records.h"
#include "media/hw/interface/samplers.h"
#include "media/os/client_surfaces.h"
#include "media/os/os_resource.h"

namespace Media {

class CKernelResources {
public:
    static constexpr uint32_t kSampler8x8Count = 8;
    static constexpr uint32_t kAvsStateCount = SStateHeapSettings().scalerCount;

    explicit CKernelResources(CMediaDevice& device)
        : device_(device), surfaces2D_(device, kKernelLimits.surfaces2D) {}
    CKernelResources(const CKernelResources&) = delete;

    // The 2D surfaces are the application's own.
    const VpSurfaceTable* GetSurface2DTable() const { return surfaces2D_.GetTable(); }

    HRESULT CreateBuffer(SBufferRequest& request);
    HRESULT DestroyBuffer(SBufferRequest& request);
    HRESULT ReadBuffer(SBufferRequest& request);
    HRESULT WriteBuffer(SBufferRequest& request);
    HRESULT LockBuffer(SBufferRequest& request);
    HRESULT UnlockBuffer(SBufferRequest& request);

    HRESULT CreateUserSurface2D(SUserSurfaceRequest& request);
    HRESULT DestroyUserSurface2D(SUserSurfaceRequest& request);
    HRESULT GetUserSurface2DInfo(SUserSurfaceRequest& request);

    HRESULT CreateSurface3D(SSurface3DRequest& request);
    HRESULT DestroySurface3D(SSurface3DRequest& request);
    HRESULT ReadSurface3D(SSurface3DRequest& request);
    HRESULT WriteSurface3D(SSurface3DRequest& request);
    HRESULT LockSurface3D(SSurface3DRequest& request);
    HRESULT UnlockSurface3D(SSurface3DRequest& request);

    HRESULT CreateSampler(SSamplerRequest& request);
    HRESULT DestroySampler(SSamplerRequest& request);
    HRESULT CreateAvsSampler(SAvsSamplerRequest& request);
    HRESULT DestroyAvsSampler(SAvsSamplerRequest& request);
    HRESULT CreateSampler8x8State(SSampler8x8Request& request);
    HRESULT DestroySampler8x8State(SSampler8x8Request& request);

    // For an index that names nothing, these functions answer null, or a surface that is not live.
    MediaOsSurface FindBuffer(uint32_t index) const;
    MediaOsSurface FindSurface2D(uint32_t index) const { return surfaces2D_.GetAt(index); }
    MediaOsSurface FindUserSurface2D(uint32_t index) const;
    MediaOsSurface FindSurface3D(uint32_t index) const;
    const SamplerParameters* FindSampler(uint32_t index) const;
    const Sampler8x8State* FindSampler8x8State(uint32_t index) const;

private:
    struct SMemory {
        explicit operator bool() const { return surface.IsLive(); }

        COwnedSurface surface;
        CResourceLock clientLock;
    };

    // How many entries the sampler takes: one of the scaler also takes some behind its own.
    uint32_t GetSamplerSpan(const SamplerParameters& sampler) const;
    HRESULT ReleaseSampler(uint32_t index);
    // The 3D surface that a request names. Null when the surface doesn't have the request's sizes.
    const COwnedSurface* MatchSurface3D(const SSurface3DRequest& request) const;

    CMediaDevice& device_;
    CClientSurfaces surfaces2D_;
    std::array<SMemory, kKernelLimits.buffers> buffers_;
    std::array<SMemory, kKernelLimits.userSurfaces2D> userSurfaces_;
    std::array<SMemory, kKernelLimits.surfaces3D> surfaces3D_;
    // A sampler that takes several entries stands in the first. The others are kept free for it,
    // and hold the first alternative of SamplerParameters.
    std::array<std::optional<SamplerParameters>, kKernelLimits.samplers> samplers_;
    std::array<std::optional<Sampler8x8State>, kSampler8x8Count> sampler8x8States_;
    std::array<std::optional<AvsState>, kAvsStateCount> avsStates_;
};

} // namespace Media
