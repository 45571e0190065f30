// A blt request as both kinds of processor in the sub-device read it.
#pragma once

#include <cstdint>
#include <span>

#include "media/os/client_surfaces.h"
#include "media/vp/sub_device/caps.h"

namespace Media {

struct SClientBlt {
    // Finds `video` and `previous` by the samples' times, which may come in any order.
    void ChooseVideo() {
        const int64_t time = request.targetTime;
        for (VpSample& sample : samples) {
            if (sample.kind != EStreamKind::Video || sample.end < sample.start ||
                time < sample.start)
                continue;
            VpSample*& latest = time == sample.start || time < sample.end ? video : previous;
            if (!latest || sample.start > latest->start)
                latest = &sample;
        }
    }

    VpExtensionRequest request;
    std::span<VpSample> samples; // the client's own
    const CClientSurfaces& surfaces;
    const VpCaps& caps;
    // The sample that is shown at the target time, and the frame before it; null where there is
    // none.
    VpSample* video = nullptr;
    VpSample* previous = nullptr;
};

} // namespace Media
