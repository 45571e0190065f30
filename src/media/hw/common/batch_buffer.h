// A second-level batch, or another small buffer that the CPU fills for the GPU.
//
// While it is locked it is a writer. It remembers its last submission, so that its owner can ask
// whether the GPU is done with it. Behind what is written lie the zeros that some adapters want.
#pragma once

#include <cstdint>

#include "commands/command_writer.h"
#include "media/hw/common/state_heap.h"

namespace Media {

// What an adapter reads behind the end of a second-level batch, in bytes.
uint32_t GetBatchPadding(const CMediaDevice& device);

class CBatchBuffer : public V6HDL::CCommandWriter {
public:
    // Makes a buffer of `size` bytes, and drops the old one.
    HRESULT Allocate(CMediaDevice& device, uint32_t size);
    // Allocates a buffer unless the present one has `size` bytes already.
    HRESULT Reserve(CMediaDevice& device, uint32_t size);
    void Release();

    // Writing begins at the start. E_FAIL when it is locked already.
    HRESULT Lock();
    // E_FAIL when it wasn't locked, or something didn't fit.
    HRESULT Unlock();

    const MediaOsResource& GetResource() const { return surface_; }
    uint32_t GetSize() const { return surface_.IsLive() ? surface_.width - padding_ : 0; }

    void MarkSubmitted(uint32_t tag);
    bool IsBusy(const CStateHeap& heap) const { return wasSubmitted_ && !heap.IsComplete(tag_); }

private:
    COwnedSurface surface_;
    CResourceLock lock_;
    uint32_t padding_ = 0;
    uint32_t tag_ = 0;
    bool wasSubmitted_ = false;
};

} // namespace Media
