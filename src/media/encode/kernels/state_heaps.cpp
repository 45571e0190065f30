#include "media/encode/kernels/state_heaps.h"

#include <algorithm>

#include "media/os/media_device.h"
#include "services/platform_descriptor.h"

namespace Media {

namespace {

using SSampler = std::array<uint32_t, 4>;

constexpr uint32_t kSamplerCount = 4;
constexpr SSampler kVorn6Sampler = {0x20024001, 0x00000092, 0, 0x0007E000};
constexpr SSampler kVorn7Sampler = {0x20024000, 0x00000002, 0, 0x0007E092};

// The constants of the motion search come last, and generation 7.5 loads four registers of them.
uint32_t GetHeapSize(uint32_t generation) {
    const uint32_t registers = generation >= Dovr3D::kGeneration7_5 ? 4 : 1;
    return EncodeHeap::kMotionConstants + registers * kKernelRegisterSize;
}

} // namespace

void CHeapAccess::PutBytes(uint32_t offset, std::span<const std::byte> bytes) const {
    std::ranges::copy(bytes, std::as_writable_bytes(lock_.GetBytes()).begin() + offset);
}

EncodeDescriptor CHeapAccess::GetDescriptor(uint32_t kernel) const {
    EncodeDescriptor descriptor;
    std::memcpy(descriptor.words,
        &lock_.GetBytes()[EncodeHeap::kDescriptors + kernel * sizeof descriptor],
        sizeof descriptor);
    return descriptor;
}

void CHeapAccess::PutSamplers(bool isVorn6) const {
    for (uint32_t sampler = 0; sampler < kSamplerCount; ++sampler) {
        Put(EncodeHeap::kSamplers + sampler * sizeof(SSampler),
            isVorn6 ? kVorn6Sampler : kVorn7Sampler);
    }
}

bool CEncodeHeaps::Create(CMediaDevice& device) {
    const uint32_t size = GetHeapSize(device.GetGeneration());
    const auto create = [&](COwnedSurface& heap) {
        return heap.CreateBuffer(device, size) >= 0 && MediaOs_FillResource(heap, size, 0) >= 0;
    };
    return std::ranges::all_of(heaps_, create) && create(copy_);
}

} // namespace Media
