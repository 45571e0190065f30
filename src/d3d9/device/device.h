// The object behind the runtime's device handle.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <utility>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "d3d9/device/submission/gpu_context.h"
#include "d3d9/device/submission/overlay_sync.h"
#include "d3d9/device/submission/runtime_callbacks.h"
#include "d3d9/device/submission/surface_turns.h"

struct D3DDDIARG_CREATEDEVICE;
struct SAdapterInfo;
struct SarqResInfo;

namespace D3d {

class CResourceCache;
class D3DRESOURCE;
class DeviceLayer9;
class Dovr2DContext;
class LH_D3DADAPTER;
class LH_D3DCONTEXT;

// Flags of LockAllocation.
inline constexpr uint32_t kLockReadOnly = Dovr3D::LockFlags::kReadOnly;
inline constexpr uint32_t kLockWriteOnly = Dovr3D::LockFlags::kWriteOnly;
inline constexpr uint32_t kLockDoNotWait =
    Dovr3D::LockFlags::kDoNotWait; // unless the runtime insists
inline constexpr uint32_t kLockThroughAperture = 0x8;

// What the media side keeps with a device. The guest is deleted first when the device is destroyed.
class IDeviceGuest {
public:
    virtual ~IDeviceGuest() = default;
    virtual void ForgetResource(const D3DRESOURCE& resource) = 0;
    // Tells the kernel-mode driver which picture the commands of an overlay belong to.
    virtual uint32_t GetWorkloadTag() const = 0;
};

// Owns the GPU contexts with their command buffers, the context that holds all Direct3D state, the
// blit context and the cache of destroyed resources. Hands out allocations and submits batches;
// what goes into a batch is its clients' business.
class LH_D3DDEVICE final : public CRuntimeCallbacks {
public:
    // Answers E_OUTOFMEMORY without memory for the device object itself, E_FAIL for all that fails
    // later.
    static HRESULT Create(
        LH_D3DADAPTER& adapter, const D3DDDIARG_CREATEDEVICE& arguments, LH_D3DDEVICE*& device);
    // Frees the device whatever happens, and answers the first failure.
    static HRESULT Destroy(LH_D3DDEVICE& device);

    static LH_D3DDEVICE* FromHandle(HANDLE handle) { return static_cast<LH_D3DDEVICE*>(handle); }

    LH_D3DADAPTER& GetAdapter() const { return adapter_; }
    const SAdapterInfo& GetAdapterInfo() const;
    uint32_t GetInterface() const { return interface_; } // 9 for Direct3D 9
    // No caller reaches this.
    uint32_t GetCpuFeatureLevel() const { return cpuFeatureLevel_; }

    // The context is set before it makes its first resource and cleared after its last one is gone.
    // Before and after that both functions answer null.
    LH_D3DCONTEXT* GetContext() const { return context_; }
    Dovr2DContext* GetBlitContext() const { return blitContext_; }
    CResourceCache* GetResourceCache() const { return resourceCache_; }

    CSurfaceTurns& GetSurfaceTurns() { return surfaceTurns_; }
    COverlaySync& GetOverlaySync() { return overlaySync_; }

    IDeviceGuest* GetGuest() const { return guest_; }
    // Takes the guest over, to delete it with the device.
    void SetGuest(IDeviceGuest* guest) { guest_ = guest; }

    // The layer of an application that has one. It outlives the device and deletes itself.
    DeviceLayer9* GetLayer() const { return layer_; }
    void SetLayer(DeviceLayer9* layer) { layer_ = layer; }

    // Called when any resource is destroyed for good: the overlay and the media side let go of it.
    void ForgetResource(const D3DRESOURCE& resource);

    // --- Allocations that belong to no resource of the runtime. 0 and null stand for failures.

    // `info` comes back with the allocation's layout.
    [[nodiscard]] D3DKMT_HANDLE CreateAllocation(
        SarqResInfo& info, const void* systemMemory = nullptr);
    HRESULT DestroyAllocation(D3DKMT_HANDLE allocation);
    [[nodiscard]] void* LockAllocation(D3DKMT_HANDLE allocation, uint32_t flags);
    // The runtime may answer with another allocation, which `allocation` names then.
    [[nodiscard]] void* LockAllocationDiscard(D3DKMT_HANDLE& allocation);
    bool UnlockAllocation(D3DKMT_HANDLE allocation);

    // --- GPU contexts. An index without a context gives null, 0 or false.

    HRESULT CreateGpuContext(uint32_t node, uint32_t& index);
    // Destroys the slot's GPU context, unless that is the main one.
    void DestroyGpuContext(uint32_t slot);
    void SetGpuContextIndex(uint32_t slot, uint32_t index);
    // The index of the slot's GPU context; that of the main one for a slot that has none.
    uint32_t GetGpuContextIndex(uint32_t slot) const {
        return slot < kClientSlotCount ? slots_[slot] : kMainGpuContext;
    }

    SGpuContext* GetGpuContext(uint32_t index) const { return gpuContexts_.GetElement(index); }
    HANDLE GetGpuContextHandle(uint32_t index) const {
        const SGpuContext* context = GetGpuContext(index);
        return context ? context->handle : nullptr;
    }
    uint32_t GetSubmissionCount(uint32_t index = kMainGpuContext) const {
        const SGpuContext* context = GetGpuContext(index);
        return context ? context->submissionCount : 0;
    }

    // True when the buffer changed hands. False is no failure if the client has the buffer already.
    bool SetCommandBufferClient(uint32_t index, ECommandBufferClient client);
    // Submits what the main context's client has written and hands the buffer on.
    [[nodiscard]] bool FlushCommandBufferClient(ECommandBufferClient client);
    [[nodiscard]] bool Flush() { return FlushCommandBufferClient(ECommandBufferClient::None); }

    // False when the runtime refused the batch. Either way the GPU context begins anew, without
    // client.
    [[nodiscard]] bool SubmitCommandBuffer(
        uint32_t index, bool isNullRendering, const SBufferSizes& request = {});

private:
    static void* operator new(size_t size) noexcept;
    static void operator delete(void* device) noexcept;

    LH_D3DDEVICE(LH_D3DADAPTER& adapter, const D3DDDIARG_CREATEDEVICE& arguments);
    ~LH_D3DDEVICE() = default;

    bool Initialize();
    HRESULT TearDown();
    HRESULT DestroyGpuContextAt(uint32_t index);
    [[nodiscard]] HRESULT SendCommands(std::span<const uint8_t> commands,
        std::span<const D3DDDI_PATCHLOCATIONLIST> patches, D3DDDICB_RENDER& render) const;
    void TrimResourceCache();

    LH_D3DADAPTER& adapter_;
    const uint32_t interface_;
    const uint32_t cpuFeatureLevel_;

    Ktl::CDynamicArray<SGpuContext*, CAllocator> gpuContexts_;
    std::array<uint32_t, kClientSlotCount> slots_{};
    CSurfaceTurns surfaceTurns_{*this};
    COverlaySync overlaySync_{*this};

    LH_D3DCONTEXT* context_ = nullptr;
    Dovr2DContext* blitContext_ = nullptr;
    CResourceCache* resourceCache_ = nullptr;
    IDeviceGuest* guest_ = nullptr;
    DeviceLayer9* layer_ = nullptr;
};

} // namespace D3d
