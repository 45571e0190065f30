// What every video processor keeps, whichever renderer works for it. It outlives the renderer.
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

    // What the policy sub-device has asked of the next processor.
    void TakePendingMode();

    CMediaDevice& device;
    MediaSettingsWatch settings;
    VpModeReport report;
    uint32_t pendingMode = 0;

    // ---- Of a video-process device, and of the sub-device that works like one

    // Not live before one is set, and after it was destroyed.
    MediaOsSurface target;
    // By the description with which it was made, where the adapter cares.
    bool isLargeVideo = false;
    // From BT.709 to the display's own RGB, in place of the standard matrix.
    std::optional<ColourMatrix> gamutMatrix;

private:
    void ForgetResource(const D3d::D3DRESOURCE& resource) override {
        if (target.resource == &resource)
            target = {};
    }
};

} // namespace Media
