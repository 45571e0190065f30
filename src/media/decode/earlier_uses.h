#pragma once

#include "d3d9/device/device.h"
#include "media/os/media_device.h"
#include "media/os/os_resource.h"

namespace Media {

// Waits until the GPU has done all that it was asked to do with a surface, before a picture is
// decoded to it: a blit of another context may still read the one before. The device must have been
// flushed.
inline void WaitForEarlierUses(CMediaDevice& device, const MediaOsResource& surface) {
    D3d::LH_D3DDEVICE& host = device.GetDevice();
    const D3DKMT_HANDLE allocation = surface.GetAllocationHandle();
    if (host.LockAllocation(allocation, D3d::kLockThroughAperture))
        host.UnlockAllocation(allocation);
}

} // namespace Media
