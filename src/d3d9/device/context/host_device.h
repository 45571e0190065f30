// The device as the hardware layer sees it: its main GPU context, and its allocations.
#pragma once

#include "containers/object.h"
#include "d3d9/device/adapter/adapter_info.h"
#include "d3d9/device/device.h"
#include "dovr3d/runtime/context/host_device.h"

namespace D3d {

class CHostDevice final : public Dovr3D::IHostDevice, public Ktl::CObject<CAllocator> {
public:
    explicit CHostDevice(LH_D3DDEVICE& device)
        : device_(device), gpu_(*device.GetGpuContext(kMainGpuContext)) {}

    Dovr3D::CAdapterFlags GetAdapterFlags() const override {
        return device_.GetAdapterInfo().GetFlags();
    }

    ECommandBufferClient GetCommandBufferClient() const override { return gpu_.client; }
    bool SetCommandBufferClient(ECommandBufferClient client) override {
        return gpu_.client != client && device_.SetCommandBufferClient(kMainGpuContext, client);
    }
    uint32_t GetCommandBufferSize(ECommandBufferClient client) const override {
        return gpu_.GetSizes(client).commandBuffer;
    }
    uint32_t GetAllocationListSize(ECommandBufferClient client) const override {
        return gpu_.GetSizes(client).allocationList;
    }
    int32_t GetCommandBufferFreeSpace() const override { return gpu_.GetFreeSpace(); }
    uint32_t GetCommandBufferOffset(const uint8_t* address) const override {
        return gpu_.GetOffset(address);
    }
    void SetCommandBufferReservedSize(uint32_t size) override { gpu_.SetReservedSize(size); }
    uint8_t* ReserveCommandBufferSpace(uint32_t size) override { return gpu_.ReserveSpace(size); }
    void ReturnCommandBufferSpace(uint32_t size) override { gpu_.ReturnSpace(size); }
    bool SetAllocationListEntry(uint32_t index, uint32_t handle, bool isWritten) override {
        return gpu_.SetAllocationListEntry(index, handle, isWritten);
    }
    bool SetPatchLocationList(std::span<const D3DDDI_PATCHLOCATIONLIST> locations) override {
        return gpu_.SetPatchLocationList(locations.data(), locations.size());
    }
    bool SubmitCommandBuffer(uint32_t commandBufferSize, uint32_t allocationListSize) override {
        return device_.SubmitCommandBuffer(
            kMainGpuContext, false, {commandBufferSize, allocationListSize});
    }
    void ResetCommandBuffer() override {
        gpu_.Reset();
        ++gpu_.lostBatchCount;
    }

    uint32_t CreateAllocation(SarqResInfo* info) override {
        return device_.CreateAllocation(*info);
    }
    void ReleaseAllocation(uint32_t handle) override { device_.DestroyAllocation(handle); }
    void* LockAllocation(uint32_t handle, uint32_t flags) override {
        return device_.LockAllocation(handle, flags);
    }
    void* LockAllocationDiscard(uint32_t& handle) override {
        return device_.LockAllocationDiscard(handle);
    }
    bool UnlockAllocation(uint32_t handle) override { return device_.UnlockAllocation(handle); }

private:
    LH_D3DDEVICE& device_;
    SGpuContext& gpu_;
};

} // namespace D3d
