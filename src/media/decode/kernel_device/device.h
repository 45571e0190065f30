// Runs the kernels that a client brings, on the media pipeline and on buffers and surfaces that the
// client makes here. It has a hardware interface of its own, and all that the client has made goes
// with it.
#pragma once

#include <memory>

#include "media/decode/kernel_device/task_queue.h"

namespace Media {

class MediaKernelDevice : public CMediaObject {
public:
    static constexpr uint32_t kVersion = 8;

    static HRESULT Create(CMediaDevice& device, const SKernelDeviceParams& params,
        std::unique_ptr<MediaKernelDevice>& created);

    SKernelDeviceCaps GetCaps() const;
    CKernelResources& GetResources() { return resources_; }
    CTaskQueue& GetTasks() { return tasks_; }

private:
    explicit MediaKernelDevice(CMediaDevice& device)
        : os_(device), hw_(os_), resources_(device), tasks_(hw_, resources_) {}

    HRESULT Initialize(uint32_t scratchBytes);

    MediaOsInterface os_;
    MediaHwInterface hw_;
    CKernelResources resources_;
    CTaskQueue tasks_;
};

} // namespace Media
