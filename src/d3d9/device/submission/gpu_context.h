// One stream of work for the GPU, with the buffers that the runtime lends it for the next batch.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/runtime/context/host_device.h"
#include "platform/d3dddi_callbacks.h"

namespace D3d {

using Dovr3D::ECommandBufferClient;
inline constexpr auto kCommandClientCount = uint32_t(ECommandBufferClient::None);

// The GPU context that exists for as long as its device.
inline constexpr uint32_t kMainGpuContext = 0;

// Slots say what a GPU context is for. The slots between these two belong to the media side.
inline constexpr uint32_t kMainSlot = 0;
inline constexpr uint32_t kOverlaySlot = 6;
inline constexpr uint32_t kClientSlotCount = 7;
// No slot has more than one GPU context.
inline constexpr uint32_t kMostGpuContexts = kClientSlotCount;

// The sizes that a client wants for its next batches; 0 keeps a size.
struct SBufferSizes {
    uint32_t commandBuffer = 0; // in bytes
    uint32_t allocationList = 0;
    uint32_t patchList = 0;
};

// The record keeps the books of the three buffers; while it has no client, nothing can be reserved,
// listed or asked. Handing the buffers to another client and submitting them are the device's
// business.
struct SGpuContext {
    // Bytes that stay free in front of the reserved tail, for what the kernel-mode driver appends.
    static constexpr int32_t kSpareBytes = 128;

    static void* operator new(size_t size) noexcept;
    static void operator delete(void* context) noexcept;

    bool HasClient() const { return client != ECommandBufferClient::None; }
    // The sizes that the client `of` wants; all zero for no client.
    SBufferSizes GetSizes(ECommandBufferClient of) const {
        return of < ECommandBufferClient::None ? sizes[uint32_t(of)] : SBufferSizes{};
    }
    SBufferSizes GetSizes() const { return GetSizes(client); }

    // Negative when the reserved tail has grown into what was written.
    int32_t GetFreeSpace() const {
        if (!HasClient())
            return 0;
        return int32_t(GetSizes().commandBuffer - reservedTail - GetUsedSize()) - kSpareBytes;
    }
    uint32_t GetUsedSize() const { return HasClient() ? writePointer - commandBuffer : 0; }
    uint8_t* GetBase() const { return HasClient() ? commandBuffer : nullptr; }
    // Where the address lies in the command buffer; 0 for an address outside.
    uint32_t GetOffset(const void* address) const;

    // Null when the bytes don't fit.
    uint8_t* ReserveSpace(uint32_t size) {
        if (!HasClient() || int64_t{size} > GetFreeSpace()) {
            lastReservation = 0;
            return nullptr;
        }
        lastReservation = size;
        writePointer += size;
        return writePointer - size;
    }
    // Gives back the end of the last reservation, never more than that. Answers what remains of the
    // reservation.
    uint32_t ReturnSpace(uint32_t size) {
        if (size <= lastReservation) {
            writePointer -= size;
            lastReservation -= size;
        }
        return lastReservation;
    }

    // Keeps the tail of the buffer for the client's own use, until the next submission.
    bool SetReservedSize(uint32_t size);
    uint8_t* GetReservedArea() const;

    bool SetAllocationListEntry(uint32_t index, D3DKMT_HANDLE allocation, bool isWritten);
    bool SetPatchLocationList(const D3DDDI_PATCHLOCATIONLIST* entries, uint32_t count);
    bool AddPatchLocation(uint32_t allocationIndex, uint32_t allocationOffset, uint32_t patchOffset,
        uint32_t driverId);

    // Drops the batch that is being written, and the client.
    void Reset();

    HANDLE handle = nullptr;
    uint32_t submissionCount = 0; // the number of the batch that is being written
    uint32_t renderCalls = 0;
    // The lost batches of the 3D pipeline: those that the runtime refused, and those that could not
    // be ended.
    uint32_t lostBatchCount = 0;
    ECommandBufferClient client = ECommandBufferClient::None;
    std::array<SBufferSizes, kCommandClientCount> sizes{};

    uint8_t* commandBuffer = nullptr;
    uint8_t* writePointer = nullptr;
    uint32_t reservedTail = 0;
    uint32_t lastReservation = 0;
    D3DDDI_ALLOCATIONLIST* allocationList = nullptr;
    uint32_t allocationsUsed = 0;
    D3DDDI_PATCHLOCATIONLIST* patchList = nullptr;
    uint32_t patchLocationsUsed = 0;
};

} // namespace D3d
