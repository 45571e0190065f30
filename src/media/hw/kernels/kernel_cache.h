// The kernels that were linked last, by the layers that they were asked for with.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/hw/common/media_kernel.h"
#include "media/hw/kernels/kernel_layer.h"
#include "media/os/media_heap.h"

namespace Media {

// The FNV-1a hash of the bytes, but each byte is widened with its sign before it is mixed in.
uint32_t MediaHw_Fnv1aHash(std::span<const std::byte> bytes);

struct MediaKernelEntry : SMediaKernel {
    SPreparedLayers prepared;
};

// An entry stays where it is, and is not given to another kernel while a heap holds it.
class CKernelCache {
public:
    static constexpr uint32_t kEntryCount = 32;
    static constexpr uint32_t kBlockBytes = 65536;

    bool Create() { return code_.Allocate(kEntryCount * kBlockBytes); }

    MediaKernelEntry* Find(std::span<const MediaKernelLayer> key);
    // The new kernel takes the place of the one that has been idle longest. Null when heaps hold
    // them all.
    MediaKernelEntry* Add(std::span<const MediaKernelLayer> key, const SPreparedLayers& prepared,
        std::span<const uint8_t> code);
    // Find answers this kernel no more.
    void Forget(MediaKernelEntry& entry);

private:
    static constexpr int32_t kFirstTag = 0x10000;

    struct SSlot : MediaKernelEntry {
        uint32_t hash = 0;
        std::array<MediaKernelLayer, SPreparedLayers::kMostLayers> key;
        uint32_t keyCount = 0;
        uint64_t lastUse = 0;
    };

    CHeapBlock code_;
    std::array<SSlot, kEntryCount> slots_;
    uint64_t clock_ = 0;
    int32_t nextTag_ = kFirstTag;
};

} // namespace Media
