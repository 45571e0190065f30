// The state of an encoder's kernels: descriptors, constants, search tables and samplers, each at a
// fixed place.
//
// There are three such heaps, and pictures take them in turn, so that the CPU writes one while the
// GPU reads the others. A fourth heap is written by the rate control's kernels alone.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <span>

#include "commands/vorn7_compute.h"
#include "media/os/os_resource.h"

namespace Media {

namespace EncodeHeap {
inline constexpr uint32_t kDescriptors = 0;
inline constexpr uint32_t kRateStartConstants = 1088;
inline constexpr uint32_t kRateUpdateConstants = 1184;
inline constexpr uint32_t kScalingConstants = 1952;
inline constexpr uint32_t kSearchTables = 2144;
inline constexpr uint32_t kSamplers = 11360;
inline constexpr uint32_t kMacroblockConstants = 11520;
inline constexpr uint32_t kMotionConstants = 11712;

inline constexpr uint32_t kSearchTableSize = 1024;
constexpr uint32_t SearchTable(uint32_t table) {
    return kSearchTables + table * kSearchTableSize;
}
} // namespace EncodeHeap

inline constexpr uint32_t kKernelRegisterSize = 32;

struct SHeapRange {
    uint32_t offset;
    uint32_t size;
};

struct EncodeDescriptor : V6HDL::Vorn7::ComputeDescriptor {
    constexpr EncodeDescriptor() { Set(kBarrierByte, 0); }
};

// A heap while the CPU has it mapped. The access is empty when the lock has failed.
class CHeapAccess {
public:
    explicit CHeapAccess(const MediaOsResource& heap) : lock_(heap, 0) {}
    explicit operator bool() const { return bool(lock_); }

    template <class Value>
    void Put(uint32_t offset, const Value& value) const {
        PutBytes(offset, std::as_bytes(std::span(&value, 1)));
    }
    void PutBytes(uint32_t offset, std::span<const std::byte> bytes) const;

    EncodeDescriptor GetDescriptor(uint32_t kernel) const;
    void PutDescriptor(uint32_t kernel, const EncodeDescriptor& descriptor) const {
        Put(EncodeHeap::kDescriptors + kernel * sizeof descriptor, descriptor);
    }
    // Writes the samplers of the scaling kernels. From generation 7 on, another word says how they
    // clamp.
    void PutSamplers(bool isVorn6) const;

private:
    CResourceLock lock_;
};

class CEncodeHeaps {
public:
    static constexpr uint32_t kCount = 3;

    // Makes heaps that are all zeros. False when memory ran out.
    bool Create(CMediaDevice& device);

    uint32_t GetIndex() const { return index_; }
    const MediaOsResource& GetCurrent() const { return heaps_[index_]; }
    const MediaOsResource& GetRateControlCopy() const { return copy_; }
    void Advance() { index_ = (index_ + 1) % kCount; }

    // Put and WriteEach wait until the GPU is done with the heap, and are false when it can't be
    // locked. Put writes as much of the constants as the range has.
    template <class Constants>
    bool Put(SHeapRange range, const Constants& constants) const {
        const CHeapAccess heap(GetCurrent());
        if (heap)
            heap.PutBytes(range.offset, std::as_bytes(std::span(&constants, 1)).first(range.size));
        return bool(heap);
    }
    // Writes all heaps or none.
    template <class Write>
    bool WriteEach(Write write) const {
        const CHeapAccess heaps[kCount] = {
            CHeapAccess(heaps_[0]), CHeapAccess(heaps_[1]), CHeapAccess(heaps_[2])};
        if (!heaps[0] || !heaps[1] || !heaps[2])
            return false;
        for (const CHeapAccess& heap : heaps)
            write(heap);
        return true;
    }

private:
    std::array<COwnedSurface, kCount> heaps_;
    COwnedSurface copy_;
    uint32_t index_ = 0;
};

} // namespace Media
