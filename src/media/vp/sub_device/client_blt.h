// A blt request as both kinds of processor in the sub-device read it.
#pragma once

#include <cstdint>
#include <span>

#include "media/os/client_surfaces.h"
#include "media/vp/sub_device/caps.h"

namespace Media {

struct SClientBlt {
    // What a sample of the video is at the target time.
    bool IsCurrent(const VpSample& sample) const {
        const int64_t time = request.targetTime;
        return sample.kind == EStreamKind::Video && sample.start <= sample.end &&
               (time == sample.start || (time > sample.start && time < sample.end));
    }
    bool IsPast(const VpSample& sample) const {
        return sample.kind == EStreamKind::Video && sample.start <= sample.end &&
               !IsCurrent(sample) && request.targetTime >= sample.end;
    }

    VpExtensionRequest request;
    std::span<VpSample> samples; // the client's own
    const CClientSurfaces& surfaces;
    const VpCaps& caps;
};

} // namespace Media
