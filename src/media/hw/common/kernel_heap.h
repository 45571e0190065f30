// Which kernels lie where in the kernel area of a state heap.
//
// A kernel gets the first gap between the others. When there is none, those that have been idle
// longest leave until there is. Whether the GPU still needs a kernel is the heap's to say.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "media/hw/common/media_kernel.h"
#include "media/os/media_heap.h"

namespace Media {

struct MediaKernelSlot {
    enum class EState { Free, Resident, Pinned };

    EState state = EState::Free;
    int32_t id = -1;
    int32_t tag = -1;
    int32_t descriptor = -1;            // the descriptor that the kernel had last
    bool isInPass = false;              // the pass that is being prepared uses it
    std::optional<uint32_t> lastUseTag; // of the last submission that used the kernel
    uint32_t useStamp = 0;
    uint32_t offset = 0; // in the state heap
    uint32_t size = 0;   // whole blocks, but for one that ends with the area
    SKernelParameters parameters{};
    SMediaKernel* kernel = nullptr;
};

class CKernelHeap {
public:
    CKernelHeap(const CKernelHeap&) = delete;

    // The entry that holds the kernel, or -1 when it has no code or there is no room.
    int32_t LoadKernel(const SKernelParameters& parameters, SMediaKernel& kernel);
    // True when the entry is free afterwards; false while the GPU may need it.
    bool EvictKernel(uint32_t entry); // No caller reaches this.
    // Drops a kernel that was loaded for a pass that failed, and that no other pass has used.
    void DropKernel(uint32_t entry);
    void ResetKernels();
    // Notes that the pass that is being prepared uses the kernel.
    void TouchKernel(uint32_t entry);
    // A locked kernel is never evicted to make room.
    void LockKernel(uint32_t entry);   // No caller reaches this.
    void UnlockKernel(uint32_t entry); // No caller reaches this.

    // Null for an entry that holds no kernel.
    MediaKernelSlot* FindKernel(uint32_t entry) const;
    // Grows whenever a kernel makes room for another.
    uint32_t GetEvictionCount() const { return evictions_; }

protected:
    CKernelHeap() = default;
    ~CKernelHeap() = default;

    bool CreateEntries(uint32_t count, uint32_t base, uint32_t size, uint32_t blockSize);
    // Without a tag the pass was never submitted, and its kernels are as idle as before.
    void EndPass(std::optional<uint32_t> tag);

private:
    virtual std::span<uint8_t> GetBytes() const = 0;
    virtual bool IsKernelInUse(uint32_t entry) const = 0;

    MediaKernelSlot* MakeRoom(uint32_t size);
    bool FindGap(uint32_t size, MediaKernelSlot& room) const;

    CHeapArray<MediaKernelSlot> entries_;
    uint32_t base_ = 0;
    uint32_t size_ = 0;
    uint32_t blockSize_ = 1;
    uint32_t useCount_ = 0;
    uint32_t evictions_ = 0;
};

} // namespace Media
