// Which part each sample of a blt plays, and where it is drawn. All that an application can get
// wrong about them is found here, before anything is drawn.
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
    // With the sample's source rectangle, as far as it lies inside. Packed YUV is read in whole
    // groups of four pixels, and ends with the last.
    VpPassSurface GetSource() const;
    SFrameName GetName() const;
    // Which kind of YUV it holds; of a palette, too.
    bool IsBt709() const;

    DXVADDI_VIDEOSAMPLE* sample = nullptr;
    MediaOsSurface surface;
};

struct SBltLayout {
    // Takes the samples apart. The level falls to what they allow.
    HRESULT Read(CMediaDevice& device, const D3DDDIARG_VIDEOPROCESSBLT& blt);
    void ChooseVideo(EDeinterlaceMode& level, bool needsReference, int64_t targetTime);
    // Clips what is drawn to the rectangle, which lies inside the target. What has nothing to show
    // is left out.
    void Place(const RECT& rectangle);

    const SBltSample& GetFirstSample() const { return videoSamples[0]; }

    SBltSample video;
    // The frames before and after it; both or neither.
    SBltSample previous;
    SBltSample next;
    SFrameNames names;
    SFieldChoice field;
    bool isBt709 = false;

    // As the application has given it.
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

// The source loses the same part of itself as the destination, which overlaps the target.
void VpClipToTarget(DXVADDI_VIDEOSAMPLE& sample, const RECT& target);
// What the video leaves of the target: above, below, to the left and to the right. Any may be
// empty.
std::array<RECT, 4> GetBorders(const RECT& target, const RECT& video);

} // namespace Media
