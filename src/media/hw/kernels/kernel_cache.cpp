/*
 * Keeps linked kernels in a fixed set of slots, each with its own block of code memory, and finds
 * them by a scan that compares hashes first and whole keys after. One clock, advanced by Find and
 * Add, orders the slots by use. Forget clears only the key and the time of use, so a kernel that
 * is still resident keeps its code until Add may reuse the slot.
 */
#include "media/hw/kernels/kernel_cache.h"

#include <algorithm>

namespace Media {

uint32_t MediaHw_Fnv1aHash(std::span<const std::byte> bytes) {
    uint32_t hash = 0x811C9DC5;
    for (const std::byte byte : bytes)
        hash = (hash ^ uint32_t(int8_t(byte))) * 16777619;
    return hash;
}

MediaKernelEntry* CKernelCache::Find(std::span<const MediaKernelLayer> key) {
    const uint32_t hash = MediaHw_Fnv1aHash(std::as_bytes(key));
    for (SSlot& slot : slots_) {
        if (slot.hash == hash &&
            std::ranges::equal(std::span(slot.key).first(slot.keyCount), key)) {
            slot.lastUse = ++clock_;
            return &slot;
        }
    }
    return nullptr;
}

MediaKernelEntry* CKernelCache::Add(std::span<const MediaKernelLayer> key,
    const SPreparedLayers& prepared, std::span<const uint8_t> code) {
    // The pair sorts slots that aren't resident before the resident ones, then by age, so a
    // resident result means that no slot is free.
    SSlot& slot = *std::ranges::min_element(slots_, {},
        [](const SSlot& candidate) { return std::pair(candidate.isResident, candidate.lastUse); });
    if (slot.isResident || code.empty() || code.size() > kBlockBytes ||
        key.size() > slot.key.size())
        return nullptr;
    uint8_t* block = &code_[(&slot - slots_.data()) * kBlockBytes];
    slot.code = {block, std::ranges::copy(code, block).out};
    slot.tag = nextTag_;
    nextTag_ = nextTag_ == INT32_MAX ? kFirstTag : nextTag_ + 1;
    slot.prepared = prepared;
    slot.hash = MediaHw_Fnv1aHash(std::as_bytes(key));
    std::ranges::copy(key, slot.key.begin());
    slot.keyCount = key.size();
    slot.lastUse = ++clock_;
    return &slot;
}

void CKernelCache::Forget(MediaKernelEntry& entry) {
    SSlot& slot = static_cast<SSlot&>(entry);
    slot.keyCount = slot.hash = 0;
    slot.lastUse = 0;
}

} // namespace Media
