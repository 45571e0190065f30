#include "media/hw/common/kernel_heap.h"

#include <algorithm>
#include <utility>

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
        slot = MakeRoom(kernel.code.size());
        if (!slot)
            return -1;
        slot->state = Resident;
        slot->id = kernel.id;
        slot->tag = kernel.tag;
        slot->parameters = parameters;
        const std::span<uint8_t> block = GetBytes().subspan(slot->offset, slot->size);
        std::fill(std::ranges::copy(kernel.code, block.begin()).out, block.end(), 0);
    }
    slot->kernel = &kernel;
    kernel.isResident = true;
    const uint32_t entry = slot - entries_.begin();
    TouchKernel(entry);
    return entry;
}

// Finds a free entry with room of its own. Kernels leave for it, the one that has been idle longest
// first.
MediaKernelSlot* CKernelHeap::MakeRoom(uint32_t size) {
    for (;;) {
        MediaKernelSlot* const free = std::ranges::find(entries_, Free, &MediaKernelSlot::state);
        if (free != entries_.end() && FindGap(size, *free))
            return free;
        int32_t oldest = -1;
        const auto age = [&](uint32_t index) { return useCount_ - entries_[index].useStamp; };
        for (uint32_t index = 0; index < entries_.size(); ++index) {
            if (entries_[index].state == Resident && !IsKernelInUse(index) &&
                (oldest < 0 || age(index) > age(oldest)))
                oldest = index;
        }
        if (oldest < 0)
            return nullptr;
        ++evictions_;
        DropKernel(oldest);
    }
}

// Finds the first gap between the kernels that are there.
bool CKernelHeap::FindGap(uint32_t size, MediaKernelSlot& room) const {
    const uint64_t needed = (uint64_t{size} + blockSize_ - 1) / blockSize_ * blockSize_;
    const uint32_t end = base_ + size_;
    for (uint32_t begin = base_; size <= end - begin;) {
        const uint32_t last = static_cast<uint32_t>(std::min<uint64_t>(begin + needed, end));
        const MediaKernelSlot* const obstacle =
            std::ranges::find_if(entries_, [&](const MediaKernelSlot& entry) {
                return entry.state != Free && entry.offset < last &&
                       begin < entry.offset + entry.size;
            });
        if (obstacle == entries_.end()) {
            room.offset = begin;
            room.size = last - begin;
            return true;
        }
        begin = obstacle->offset + obstacle->size;
    }
    return false;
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
        *slot = {};
    }
}

void CKernelHeap::ResetKernels() {
    for (MediaKernelSlot& slot : entries_) {
        if (slot.kernel)
            slot.kernel->isResident = false;
        slot = {};
    }
    useCount_ = 0;
}

void CKernelHeap::TouchKernel(uint32_t entry) {
    if (MediaKernelSlot* slot = FindKernel(entry)) {
        if (slot->state == Resident)
            slot->useStamp = useCount_++;
        slot->isInPass = true;
    }
}

void CKernelHeap::EndPass(std::optional<uint32_t> tag) {
    for (MediaKernelSlot& slot : entries_) {
        if (std::exchange(slot.isInPass, false) && tag)
            slot.lastUseTag = tag;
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
