// What every video processor keeps, whichever renderer works for it. This state outlives the
// renderer.
#pragma once

#include <cstdint>
#include <optional>

#include "media/hw/common/colour_matrix.h"
#include "media/os/media_device.h"
#include "media/os/media_settings.h"
#include "media/os/os_resource.h"
#include "media/vp/mode_report.h"

namespace Media {

struct VpProcessorState final : CResourceObserver {
    VpProcessorState(CMediaDevice& owner, VpModeReport::EClient client)
        : CResourceObserver(owner), device(owner), report(client) {}

    // Takes over what the policy sub-device has asked of the next processor.
    void TakePendingMode();

    CMediaDevice& device;
    MediaSettingsWatch settings;
    VpModeReport report;
    uint32_t pendingMode = 0;

    // ---- For a video-process device, and for the sub-device that works like one

    // The target is not live before one is set, and after it was destroyed.
    MediaOsSurface target;
    // Whether the video is large by the description with which the device was made, where the
    // adapter cares.
    bool isLargeVideo = false;
    // The matrix from BT.709 to the display's own RGB, in place of the standard one.
    std::optional<ColourMatrix> gamutMatrix;

private:
    void ForgetResource(const D3d::D3DRESOURCE& resource) override {
        if (target.resource == &resource)
            target = {};
    }
};

} // namespace Media
