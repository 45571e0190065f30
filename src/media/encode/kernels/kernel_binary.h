// One encoder's kernels in GPU memory. They come as one entry of the kernel table, which begins
// with their number and the offset of each.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/os/os_resource.h"

namespace Media {

class CKernelBinary {
public:
    static constexpr uint32_t kMaxKernelCount = 34;

    // Reads `offsetCount` offsets, whatever number the binary states. E_FAIL for a binary that is
    // too short for them or states more than `countLimit`. After a failure the old kernels stay.
    HRESULT Load(CMediaDevice& device, std::span<const uint8_t> binary, uint32_t countLimit,
        uint32_t offsetCount);

    const MediaOsResource& GetResource() const { return memory_; }
    uint32_t GetCount() const { return count_; }
    uint32_t GetOffset(uint32_t kernel) const { return offsets_[kernel]; }

private:
    COwnedSurface memory_;
    uint32_t count_ = 0;
    std::array<uint32_t, kMaxKernelCount> offsets_{};
};

} // namespace Media
