#include "media/hw/renderer/media_state_heap.h"

#include <algorithm>

#include "media/hw/common/enhancement_state.h"
#include "media/hw/common/hw_caps.h"
#include "media/os/media_device.h"

namespace Media {

namespace {

constexpr uint32_t kRegisterBytes = 32;

uint32_t AtLeast(uint32_t value, uint32_t least, uint32_t alignment) {
    return (std::max(value, least) + alignment - 1) / alignment * alignment;
}

} // namespace

MediaStateHeapParams MediaStateHeapParams::GetDefaults(uint32_t generation) {
    switch (generation) {
    case Dovr3D::kGeneration5:
        return {.urbEntrySize = 4, .urbEntryCount = 8, .threadCount = 50, .constantBytes = 1024};
    case Dovr3D::kGeneration5_75:
        return {.urbEntrySize = 1, .urbEntryCount = 3, .threadCount = 72};
    case Dovr3D::kGeneration6:
        return {.urbEntrySize = 512, .urbEntryCount = 2, .threadCount = 60};
    default:
        return {.urbEntrySize = 512, .urbEntryCount = 2, .threadCount = 128};
    }
}

HRESULT MediaStateHeap::Create(CMediaDevice& device, const MediaStateHeapParams& params) {
    const uint32_t generation = std::min(device.GetGeneration(), Dovr3D::kGeneration7);
    // Small models run fewer threads than others of their generation.
    const uint32_t lastThread = MediaHw_GetMaxThreads(device.GetAdapterInfo());
    const uint32_t mostThreads = params.GetDefaults(generation).threadCount;
    threadCount_ = std::clamp(
        params.threadCount, 1u, lastThread ? std::min(mostThreads, lastThread + 1) : mostThreads);
    const SStateHeapSettings settings = {
        .tagAreaBytes = AtLeast(params.tagAreaBytes, 128, 128),
        .mediaStateCount = std::clamp(params.mediaStateCount, 1u, 64u),
        .descriptorCount = std::clamp(params.descriptorCount, 1u, 64u),
        .constantBytes = AtLeast(params.constantBytes, 0, 64),
        .scalerCount = 1,
        .auxiliaryBytes = generation < Dovr3D::kGeneration6
                              ? 0
                              : uint32_t(EnhancementState().GetBytes(generation).size()),
        .kernelCount = std::clamp(params.kernelCount, 2u, 64u),
        .kernelBytes = AtLeast(params.kernelBytes, 4096, 64),
        .kernelBlockBytes = AtLeast(params.kernelBlockBytes, 64, 64),
        .threadCount = threadCount_,
        .urbEntrySize = std::clamp(params.urbEntrySize, 1u, 32u),
        .urbEntryCount = std::clamp(params.urbEntryCount, 1u, 32u),
    };
    return CStateHeap::Create(device, settings, params.isPersistent);
}

bool MediaStateHeap::AssignMediaState() {
    if (!CStateHeap::AssignMediaState())
        return false;
    if (GetGeneration() < Dovr3D::kGeneration6)
        SetLastThread(threadCount_ - 1);
    return true;
}

int32_t MediaStateHeap::AssignKernelDescriptor(
    uint32_t kernelEntry, int32_t constantOffset, uint32_t bindingTableOffset) {
    const int32_t descriptor = FindDescriptor(kernelEntry);
    if (descriptor < 0)
        return -1;
    const SKernelParameters& parameters = FindKernel(kernelEntry)->parameters;
    const uint32_t length = parameters.constantLength * kRegisterBytes;
    if (constantOffset < 0)
        constantOffset = length ? AllocateStateHeapSpace(length) : 0;
    if (uint32_t(constantOffset) >= GetSettings().constantBytes)
        return -1;

    const bool isVorn5 = GetGeneration() < Dovr3D::kGeneration6;
    if (isVorn5 && parameters.threadLimit)
        SetLastThread(std::min(GetLastThread(), parameters.threadLimit - 1));
    BindKernel(descriptor, kernelEntry,
        {bindingTableOffset, uint32_t(constantOffset), isVorn5 ? length : GetConstantBytesUsed()});
    return descriptor;
}

} // namespace Media
