// What binds one client of the media hardware layer, a video processor's hardware context or a
// kernel device, to its device: the GPU context that it writes for, and its share of what such
// clients take from the device. All else that it needs of the system is a plain function of this
// folder.
#pragma once

#include <cstdint>

#include "media/os/command_buffer.h"

namespace Media {

class MediaOsInterface {
public:
    explicit MediaOsInterface(CMediaDevice& device) : device_(device) {}
    MediaOsInterface(const MediaOsInterface&) = delete;
    ~MediaOsInterface();

    // On generation 7.5 makes the GPU context of the enhancement engine; on 6 and 7 asks the
    // kernel-mode driver for a status slot.
    HRESULT Initialize();

    CMediaDevice& GetDevice() const { return device_; }
    // 3 from Windows 7 on, 2 on older systems.
    uint32_t GetOsVersionClass() const { return osVersionClass_; }

    // The GPU context that the client writes for: Direct3D's, unless it selects another.
    // No caller reaches this.
    void SelectGpuContext(uint32_t slot) { selectedSlot_ = slot; }
    uint32_t GetSelectedSlot() const { return selectedSlot_; }

    CCommandBuffer GetCommandBuffer() const { return {device_, selectedSlot_}; }

    // Writes the value and the kind's workload family into the workload tag. A kind without a
    // family leaves the tag's as it is.
    void SetStatusWord(uint32_t kind, uint32_t value);
    // The client's index into CMediaDevice::statusSlots, taken on first use; -1 when all are taken.
    int32_t GetMediaSlot();

private:
    HRESULT LearnOfStatusSlot();

    CMediaDevice& device_;
    uint32_t osVersionClass_ = 0;
    uint32_t selectedSlot_ = D3d::kMainSlot;
    int32_t mediaSlot_ = -1;
    bool hasVeboxContext_ = false;
};

} // namespace Media
