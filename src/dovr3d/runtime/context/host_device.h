// What the hardware layer asks of the device that it works for: the command buffer of the first GPU
// context, and single allocations. The Direct3D 9 device furnishes it, and so does a test.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/base/adapter_access.h"

struct D3DDDI_PATCHLOCATIONLIST;
struct SarqResInfo;

namespace Dovr3D {

// Who writes into a command buffer. Every submission leaves it to nobody.
enum class ECommandBufferClient : uint32_t {
    Graphics,
    SecondGraphics,
    Media,
    VideoProcessing,
    Overlay,
    None,
};

namespace LockFlags {
inline constexpr uint32_t kReadOnly = 1;
inline constexpr uint32_t kWriteOnly = 2;
inline constexpr uint32_t kDoNotWait = 4;
// Asks for fresh memory, which may come with another handle. Only for the driver's own resources.
inline constexpr uint32_t kDiscard = 8;

inline constexpr uint32_t kWriteAtOnce = kWriteOnly | kDoNotWait;
inline constexpr uint32_t kWriteFresh = kWriteOnly | kDiscard;
} // namespace LockFlags

class IHostDevice {
public:
    virtual CAdapterFlags GetAdapterFlags() const = 0;

    // ---- The command buffer. While it has no client nothing can be reserved or listed.

    virtual ECommandBufferClient GetCommandBufferClient() const = 0;
    // Ends the work of the client before. False when `client` has the buffer already.
    virtual bool SetCommandBufferClient(ECommandBufferClient client) = 0;
    virtual uint32_t GetCommandBufferSize(ECommandBufferClient client) const = 0;
    virtual uint32_t GetAllocationListSize(ECommandBufferClient client) const = 0;
    virtual int32_t GetCommandBufferFreeSpace() const = 0;
    virtual uint32_t GetCommandBufferOffset(const uint8_t* address) const = 0;
    // Keeps `size` bytes at the end of the buffer free of commands.
    virtual void SetCommandBufferReservedSize(uint32_t size) = 0;
    // Null when the bytes don't fit.
    virtual uint8_t* ReserveCommandBufferSpace(uint32_t size) = 0;
    // Gives back the end of the last reservation.
    virtual void ReturnCommandBufferSpace(uint32_t size) = 0;
    virtual bool SetAllocationListEntry(uint32_t index, uint32_t handle, bool isWritten) = 0;
    virtual bool SetPatchLocationList(std::span<const D3DDDI_PATCHLOCATIONLIST> locations) = 0;
    // The sizes are wishes for the next buffer. True when the runtime took the present one,
    // whatever else the device does after a submission.
    [[nodiscard]] virtual bool SubmitCommandBuffer(
        uint32_t commandBufferSize, uint32_t allocationListSize) = 0;
    // Drops the commands in the buffer for good: the device counts the batch as lost.
    virtual void ResetCommandBuffer() = 0;

    // ---- Allocations

    // Answers the handle, or 0 when the runtime refuses. The kernel-mode driver may fill the layout
    // into the record.
    virtual uint32_t CreateAllocation(SarqResInfo* info) = 0;
    virtual void ReleaseAllocation(uint32_t handle) = 0;
    // `flags` are LockFlags without kDiscard. Null when the lock fails, also from
    // LockAllocationDiscard.
    [[nodiscard]] virtual void* LockAllocation(uint32_t handle, uint32_t flags) = 0;
    // May flush the command buffer, and may replace the handle.
    [[nodiscard]] virtual void* LockAllocationDiscard(uint32_t& handle) = 0;
    virtual bool UnlockAllocation(uint32_t handle) = 0;

protected:
    ~IHostDevice() = default;
};

} // namespace Dovr3D
