#include "media/hw/common/kernel_heap.h"

#include <algorithm>

namespace Media {

using enum MediaKernelSlot::EState;

bool CKernelHeap::CreateEntries(uint32_t count, uint32_t base, uint32_t size, uint32_t blockSize) {
    base_ = base;
    size_ = size;
    blockSize_ = std::max(blockSize, 1u);
    if (!entries_.Allocate(count))
        return false;
    ResetKernels();
    return true;
}

int32_t CKernelHeap::LoadKernel(const SKernelParameters& parameters, SMediaKernel& kernel) {
    if (kernel.code.empty() || kernel.code.size() > size_ || GetBytes().empty())
        return -1;
    MediaKernelSlot* slot = std::ranges::find_if(entries_, [&](const MediaKernelSlot& entry) {
        return entry.state != Free && entry.id == kernel.id && entry.tag == kernel.tag;
    });
    if (slot == entries_.end()) {
        const int32_t room = FindRoom(kernel.code.size());
        if (room < 0)
            return -1;
        slot = &entries_[room];
        *slot = {.state = Resident,
            .id = kernel.id,
            .tag = kernel.tag,
            .offset = slot->offset,
            .size = slot->size,
            .parameters = parameters};
        const std::span<uint8_t> block = GetBytes().subspan(slot->offset, slot->size);
        std::fill(std::ranges::copy(kernel.code, block.begin()).out, block.end(), 0);
    }
    slot->kernel = &kernel;
    kernel.isResident = true;
    const uint32_t entry = slot - entries_.begin();
    TouchKernel(entry);
    return entry;
}

// New room, or the smallest free block that is large enough, or that of the kernel that has been
// idle longest.
int32_t CKernelHeap::FindRoom(uint32_t size) {
    int32_t smallest = -1;
    int32_t oldest = -1;
    const auto age = [&](uint32_t index) { return useCount_ - entries_[index].useStamp; };
    for (uint32_t index = 0; index < entries_.size(); ++index) {
        MediaKernelSlot& entry = entries_[index];
        if (entry.state == Free && size <= size_ - used_) {
            const uint64_t blocks = (uint64_t{size} + blockSize_ - 1) / blockSize_;
            entry.offset = base_ + used_;
            entry.size = std::min<uint64_t>(blocks * blockSize_, size_ - used_);
            used_ += entry.size;
            return index;
        }
        if (entry.size < size)
            continue;
        if (entry.state == Free && (smallest < 0 || entry.size < entries_[smallest].size))
            smallest = index;
        if (entry.state == Resident && (oldest < 0 || age(index) > age(oldest)) &&
            !IsKernelInUse(index))
            oldest = index;
    }
    if (smallest >= 0 || oldest < 0)
        return smallest;
    ++evictions_;
    EvictKernel(oldest);
    return oldest;
}

bool CKernelHeap::EvictKernel(uint32_t entry) {
    MediaKernelSlot* slot = FindKernel(entry);
    if (!slot)
        return entry < entries_.size();
    if (IsKernelInUse(entry))
        return false;
    DropKernel(entry);
    return true;
}

void CKernelHeap::DropKernel(uint32_t entry) {
    if (MediaKernelSlot* slot = FindKernel(entry)) {
        slot->kernel->isResident = false;
        *slot = {.offset = slot->offset, .size = slot->size};
    }
}

void CKernelHeap::ResetKernels() {
    for (MediaKernelSlot& slot : entries_) {
        if (slot.kernel)
            slot.kernel->isResident = false;
        slot = {};
    }
    used_ = useCount_ = 0;
}

void CKernelHeap::TouchKernel(uint32_t entry) {
    if (MediaKernelSlot* slot = FindKernel(entry)) {
        if (slot->state == Resident)
            slot->useStamp = useCount_++;
        slot->lastUseTag = GetCurrentTag();
    }
}

void CKernelHeap::LockKernel(uint32_t entry) {
    if (MediaKernelSlot* slot = FindKernel(entry))
        slot->state = Pinned;
}

void CKernelHeap::UnlockKernel(uint32_t entry) {
    if (MediaKernelSlot* slot = FindKernel(entry); slot && slot->state == Pinned) {
        slot->state = Resident;
        TouchKernel(entry);
    }
}

MediaKernelSlot* CKernelHeap::FindKernel(uint32_t entry) const {
    return entry < entries_.size() && entries_[entry].state != Free ? &entries_[entry] : nullptr;
}

} // namespace Media
