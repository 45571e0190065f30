// Which video can be processed and filtered, and between which values its controls move.
#pragma once

#include <cstdint>

#include "media/hw/common/colour_matrix.h"
#include "media/os/media_format.h"
#include "platform/d3dddi_video.h"

struct SAdapterInfo;

namespace Media {

struct MediaSettings;

inline constexpr uint32_t kLargestVideoSize = 8192;
inline constexpr int32_t kHighestNoiseLevel = 1;
inline constexpr int32_t kHighestDetailLevel = 64;

enum EProcAmpControl : uint32_t {
    kBrightnessControl = 1,
    kContrastControl = 2,
    kHueControl = 4,
    kSaturationControl = 8,
    kAllProcAmpControls = 15,
};

struct SValueRange {
    float minimum = 0;
    float maximum = 0;
    float standard = 0;
    float step = 0;
};

// Whether the format is one of the planar and packed layouts that have filters. AYUV isn't.
bool VpIsYuvFourcc(D3DDDIFORMAT format);
inline bool VpIsYuvFourcc(EMediaFormat format) {
    return VpIsYuvFourcc(MediaOs_ConvertFormatToFourcc(format));
}

// Video that passes this check has all ProcAmp controls.
HRESULT VpCheckVideoDesc(const DXVADDI_VIDEODESC& video);
HRESULT VpGetProcAmpRange(uint32_t control, const DXVADDI_VIDEODESC& video, SValueRange& range);
bool VpIsDenoiseAvailable(const SAdapterInfo& adapter, const DXVADDI_VIDEODESC& video);
bool VpIsDetailAvailable(const SAdapterInfo& adapter, const DXVADDI_VIDEODESC& video);

// Whether the values are so close to the neutral ones that they change nothing.
bool VpIsProcAmpNeutral(const MediaProcAmpParams& values);
// False for neutral values, and for four zeros, which some clients leave when nobody has set any.
bool VpIsProcAmpActive(const MediaProcAmpParams& values);
MediaProcAmpParams ToProcAmp(const DXVADDI_PROCAMPVALUES& values);
MediaProcAmpParams ToProcAmp(const MediaSettings& settings);

} // namespace Media
