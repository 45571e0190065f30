/*
 * Small steps around a blt that keep its target in step with the overlay and the encoder, and read
 * the decoder's tag from a surface. Each accepts a surface without a resource and then does
 * nothing, or answers 0.
 */
#include "media/vp/video_sync.h"

#include "d3d9/resources/overlay_surface_sync.h"
#include "d3d9/resources/resource.h"
#include "media/os/media_device.h"
#include "media/os/os_resource.h"
#include "services/adapter_flag.h"

namespace Media {

void VpAcquireTarget(const MediaOsResource& target) {
    if (target.resource)
        D3d::AcquireOverlaySurface(*target.GetSubresource());
}

void VpSignalTarget(const MediaOsResource& target) {
    using enum EAdapterFlag;
    const CMediaDevice* device = target.device;
    // One encoder flag of the three is enough. The resource is tested first, so the device isn't
    // touched for an empty target.
    if (!target.resource ||
        !(device->IsSet(AvcEncode) || device->IsSet(Mpeg2Encode) || device->IsSet(FurtherEncode)))
        return;
    target.device->SignalResources(D3d::kMainSlot, {.count = 1,
                                                       .resources = {target.resource},
                                                       .subresources = {target.subresource},
                                                       .isWritten = true});
}

uint32_t GetDecodeKind(const MediaOsResource& surface) {
    return surface.resource ? surface.resource->GetContentTag() : 0;
}

} // namespace Media
