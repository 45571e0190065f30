// The media side's one way to a Direct3D device.
//
// It is made when the device is first used for video and goes with the device. It owns the lists of
// allocations that the media batches name and the tag that their headers carry. It answers for the
// adapter with a block of its own choosing, so that a test can make the adapter of any generation.
// Resources (os_resource.h) and command buffers (command_buffer.h) are made on it.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "commands/media_batch_header.h"
#include "d3d9/device/adapter/adapter_info.h"
#include "d3d9/device/device.h"
#include "media/os/allocation_list.h"
#include "media/os/media_heap.h"

namespace Media {

// The slots of the device's GPU contexts, beside the main one. Each context is made by its first
// user.
inline constexpr uint32_t kVideoSlot = 1;
inline constexpr uint32_t kVeboxSlot = 5;
// The engines that GPU contexts run on.
inline constexpr uint32_t kVideoEngine = 1;
inline constexpr uint32_t kVeboxEngine = 3;

// Whoever keeps pointers to the application's surfaces derives from this, and hears when a surface
// is destroyed.
class CResourceObserver {
public:
    virtual void ForgetResource(const D3d::D3DRESOURCE& resource) = 0;
    // Answers the observer itself when it is the CClientSurfaces whose client sees this table.
    virtual class CClientSurfaces* FindClientSurfaces(const struct VpSurfaceTable*) {
        return nullptr;
    }

protected:
    explicit CResourceObserver(class CMediaDevice& device);
    CResourceObserver(const CResourceObserver&) = delete;
    ~CResourceObserver();

private:
    friend class CMediaDevice;

    CResourceObserver* next_;
    CResourceObserver** link_; // the list's pointer to this observer
};

class CMediaDevice final : public D3d::IDeviceGuest, public CMediaObject {
public:
    static constexpr uint32_t kStatusSlotCount = 3;

    // The addresses at which the kernel-mode driver tells of finished batches, as it has answered
    // for each slot.
    struct SStatusSlots {
        std::array<uint64_t, kStatusSlotCount> addresses{};
        std::array<uint32_t, 3> sharedWords{};
    };

    // Null for a null handle, and when memory ran out.
    static CMediaDevice* FromHandle(HANDLE device);
    // Makes the media device with an adapter block of the caller's choosing. It must come before
    // the first FromHandle, and the block must outlive the device.
    static CMediaDevice* Attach(D3d::LH_D3DDEVICE& device, const SAdapterInfo& adapter);
    ~CMediaDevice() override;

    D3d::LH_D3DDEVICE& GetDevice() const { return device_; }
    const SAdapterInfo& GetAdapterInfo() const { return adapter_; }
    uint32_t GetGeneration() const { return adapter_.GetGeneration(); }
    bool IsSet(EAdapterFlag flag) const { return adapter_.IsSet(flag); }

    // ---- GPU contexts, by slot. D3d::kMainSlot is always there.

    // Each slot counts its users: its context is made for the first and destroyed after the last.
    HRESULT CreateGpuContext(uint32_t slot, uint32_t engine);
    HRESULT DestroyGpuContext(uint32_t slot);
    // Null for a slot that has no context.
    D3d::SGpuContext* GetGpuContext(uint32_t slot) const;
    // The allocations of the batch that is being written for the slot.
    CAllocationList& GetAllocationList(uint32_t slot) { return lists_[slot]; }

    // To be called before the slot's context is given work that reads or writes a surface: lets the
    // GPU wait for whoever else uses the surface. False when the runtime refuses; the work must
    // then not be submitted.
    [[nodiscard]] bool WaitForResources(
        uint32_t slot, const struct MediaOsResource& surface, D3d::EGpuUse use);

    // Finds the open sub-device whose client sees this table; null when there is none. The address
    // comes from outside, so it is compared and never followed.
    CClientSurfaces* FindClientSurfaces(const VpSurfaceTable* table) const;

    // ---- What the media devices share

    V6HDL::MediaWorkloadTag workloadTag;
    SStatusSlots statusSlots;
    // The processing mode, 0 to 2, that was set through the policy device. The next video processor
    // takes it.
    uint32_t pendingProcessingMode = 0;
    // Which kernels the renderers use, 1 or 2.
    uint32_t rendererKernelMode = 1;
    // How many encoders are open, on an adapter with NoDecodeLockWithEncoder.
    uint32_t encoderCount = 0;

    // Numbers of status slots, or -1 when none is left. NextSlotNumber hands out each number once;
    // AcquireSlotNumber lends one until it is released.
    int32_t NextSlotNumber();
    int32_t AcquireSlotNumber();
    void ReleaseSlotNumber(int32_t number);

private:
    friend CResourceObserver;

    CMediaDevice(D3d::LH_D3DDEVICE& device, const SAdapterInfo& adapter)
        : device_(device), adapter_(adapter) {}
    void ForgetResource(const D3d::D3DRESOURCE& resource) override;
    uint32_t GetWorkloadTag() const override { return std::bit_cast<uint32_t>(workloadTag); }

    D3d::LH_D3DDEVICE& device_;
    const SAdapterInfo& adapter_;
    std::array<CAllocationList, D3d::kClientSlotCount> lists_;
    std::array<uint32_t, D3d::kClientSlotCount> contextUsers_{};
    CResourceObserver* observers_ = nullptr;
    uint32_t slotNumbersGiven_ = 0;
    std::array<bool, kStatusSlotCount> isSlotNumberLent_{};
};

} // namespace Media
