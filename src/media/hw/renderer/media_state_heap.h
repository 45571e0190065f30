// The state heap of a renderer that works without a hardware context.
#pragma once

#include <cstdint>

#include "media/hw/common/state_heap.h"

namespace Media {

struct MediaStateHeapParams {
    // A persistent heap stays locked, and its passes take one media state after the other.
    // Otherwise each pass locks the heap, waits, and takes the first media state.
    bool isPersistent = false;
    uint32_t mediaStateCount = 16;
    uint32_t descriptorCount = 16;
    uint32_t urbEntrySize = 0;
    uint32_t urbEntryCount = 0;
    uint32_t threadCount = 0;
    uint32_t constantBytes = 1280;
    uint32_t tagAreaBytes = 64;
    uint32_t kernelCount = 16;
    uint32_t kernelBytes = 65536;
    uint32_t kernelBlockBytes = 1024;

    static MediaStateHeapParams GetDefaults(uint32_t generation);
};

class MediaStateHeap : public CStateHeap {
public:
    // Parameters out of range are brought into it.
    HRESULT Create(CMediaDevice& device, const MediaStateHeapParams& params);

    uint32_t GetThreadCount() const { return threadCount_; }
    // To be called before the media state is assigned.
    void SetThreadCount(uint32_t count) { threadCount_ = count; }
    bool AssignMediaState();

    // Answers the descriptor, or -1. With a negative offset it takes room for the kernel's
    // constants.
    int32_t AssignKernelDescriptor(
        uint32_t kernelEntry, int32_t constantOffset, uint32_t bindingTableOffset);

private:
    uint32_t threadCount_ = 0;
};

} // namespace Media
