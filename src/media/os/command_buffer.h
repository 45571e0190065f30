// Writes one media batch into the command buffer of a GPU context, and submits it.
//
//   CCommandBuffer commands(device, kVideoSlot);
//   commands.WriteHeader();
//   const uint32_t index = commands.AddResource(target, true);
//   commands.Write(AddressRecord::For<Command>(index), command);
//   return commands.Submit();
//
// Whatever doesn't fit, be it a command, an allocation or a patch entry, fails the writer, and
// Submit then sends nothing. What is neither submitted nor kept is dropped with the writer.
//
// The main context is shared with Direct3D, which takes it back whenever it draws, blits or
// destroys a resource that it has used: nothing is kept there beyond the call that wrote it.
#pragma once

#include <cstdint>
#include <span>

#include "commands/command_writer.h"
#include "media/os/media_device.h"
#include "media/os/os_resource.h"

namespace Media {

struct SBatchFlags {
    bool allowsMediaReset = false;
    bool isLargePicture = false;
    bool thirdFlag = false;
};

class CCommandBuffer : public V6HDL::CCommandWriter {
public:
    // The writer begins behind what an earlier one has kept in the buffer. The renderers that work
    // without a hardware context write on the main slot, as the client VideoProcessing.
    CCommandBuffer(CMediaDevice& device, uint32_t slot,
        D3d::ECommandBufferClient client = D3d::ECommandBufferClient::Media);
    CCommandBuffer(const CCommandBuffer&) = delete;
    ~CCommandBuffer();

    CMediaDevice& GetDevice() const { return device_; }
    bool IsEmpty() const { return GetOffset() == 0; }

    // Begins a batch in an empty buffer. `tailSize` bytes at the buffer's end stay free of
    // commands.
    bool WriteHeader(uint32_t tailSize = 0, SBatchFlags flags = {});
    bool ReserveTail(uint32_t size);
    std::span<uint8_t> GetTail() const;
    // The tail's offset in the buffer, in bytes, as patch entries count.
    uint32_t GetTailOffset() const { return Fits() ? GetTail().data() - buffer_.data() : 0; }

    // AddAllocation and AddResource answer the index in the batch's allocation list, or 0 after a
    // failure.
    uint32_t AddAllocation(D3DKMT_HANDLE allocation, bool isWritten);
    uint32_t AddResource(const MediaOsResource& resource, bool isWritten) {
        return AddAllocation(resource.GetAllocationHandle(), isWritten);
    }
    // The kernel-mode driver puts the allocation's address plus the offset into the word at
    // `patchOffset`, which counts as GetOffset does.
    bool AddPatchLocation(
        uint32_t index, uint32_t allocationOffset, uint32_t patchOffset, uint32_t driverId = 0);

    // Leaves what was written in the buffer for the next writer. False after a failure, which drops
    // all that this writer wrote.
    bool Keep();
    // Answers E_FAIL when the writer has failed or the runtime refuses. Either way the writer
    // begins anew on an empty buffer with an empty list. `request` asks for larger buffers from
    // then on.
    HRESULT Submit(const D3d::SBufferSizes& request = {});
    // Drops what this writer has written and what earlier ones have kept.
    void Discard();

private:
    void Open();
    void TakeFreeSpace(uint32_t offset);
    void DropUnkept();

    CMediaDevice& device_;
    const uint32_t slot_;
    const D3d::ECommandBufferClient client_;
    D3d::SGpuContext* context_;
    uint32_t keptPatches_ = 0;
};

} // namespace Media
