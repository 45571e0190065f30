// Which part each sample of a blt plays, and where it is drawn. All mistakes that an application
// can make with its samples are found here, before anything is drawn.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/vp/mode_report.h"
#include "media/vp/process/process_blt.h"
#include "media/vp/process/process_device.h"

namespace Media {

struct SBltSample {
    explicit operator bool() const { return sample; }
    // The surface with the sample's source rectangle, as far as that lies inside. Packed YUV is
    // read in groups of four pixels, so its last columns are left out when they fill no group.
    VpPassSurface GetSource() const;
    SFrameName GetName() const;
    // Whether the sample's YUV is that of BT.709 and not of BT.601; its palette has the same.
    bool IsBt709() const;

    DXVADDI_VIDEOSAMPLE* sample = nullptr;
    MediaOsSurface surface;
};

struct SBltLayout {
    // Sorts the blt's samples into video and sub-streams.
    HRESULT Read(CMediaDevice& device, const D3DDDIARG_VIDEOPROCESSBLT& blt);
    // Chooses the frame and the field that belong to the target time, and lowers the deinterlace
    // level to what the samples allow.
    void ChooseVideo(EDeinterlaceMode& level, bool needsReference, int64_t targetTime);
    // Clips all samples to the rectangle, which lies inside the target. A sample of which nothing
    // is left is not drawn.
    void Place(const RECT& rectangle);

    const SBltSample& GetFirstSample() const { return videoSamples[0]; }

    SBltSample video;
    // The frames before and after the video's; both or neither.
    SBltSample previous;
    SBltSample next;
    SFrameNames names;
    SFieldChoice field;
    bool isBt709 = false;

    // Where the application wants the video drawn, not clipped. Empty for video that has nothing to
    // show.
    RECT videoDestination{};
    bool isVideoShown = false;
    // The one sub-stream that the video's own pass blends, and those that are drawn after it.
    SBltSample subpicture;
    std::span<SBltSample> overlays;

private:
    void PlaceSubStreams(const RECT& rectangle);

    std::array<SBltSample, 3> videoSamples;
    uint32_t videoCount = 0;
    std::array<SBltSample, VpProcessDevice::kMostSubStreams> subStreams;
    uint32_t subStreamCount = 0;
};

// Clips a sample's destination, which overlaps the target. Its source loses the same part.
void VpClipToTarget(DXVADDI_VIDEOSAMPLE& sample, const RECT& target);
// The parts of the target that the video leaves free: above, below, to the left and to the right of
// it. Each may be empty.
std::array<RECT, 4> GetBorders(const RECT& target, const RECT& video);

} // namespace Media
