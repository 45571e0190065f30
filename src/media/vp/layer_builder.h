// Makes the layers that a hardware context renders, from samples of any of the three interfaces.
#pragma once

#include <cstdint>
#include <span>

#include "media/hw/common/rectangles.h"
#include "media/hw/layer.h"
#include "media/vp/picture_choice.h"
#include "media/vp/sample_format.h"

namespace Media {

class CMediaDevice;
struct MediaSettings;

// Which features a kind of stream may use, if its sample asks for them.
struct SStreamFeatures {
    bool pixelAlpha = false;
    bool planarAlpha = false;
    bool lumaKey = false;
};

struct SLayerSample {
    // At first a sample shows all of its surface, as a progressive frame.
    explicit SLayerSample(const MediaOsSurface& memory)
        : surface(memory), sourceRect(GetWhole(memory)), destinationRect(sourceRect) {}

    MediaOsSurface surface;
    RECT sourceRect;
    RECT destinationRect;
    int64_t start = 0;
    int64_t end = 0;
    uint32_t firstFieldShare = kUsualShare;
    DXVADDI_EXTENDEDFORMAT format = MakeSampleFormat(ESampleFormat::Progressive);
    // The palette has as many entries as the format needs. It must outlive the layer.
    const uint32_t* palette = nullptr;
    float planarAlpha = 1;
    bool hasAlternateAlpha = false;
    bool hasExtendedGamut = false;
    std::optional<SLumaKey> lumaKey;
};

constexpr uint32_t CountPaletteEntries(EMediaFormat format) {
    return !IsPaletted(format) ? 0 : format == EMediaFormat::P8 ? 256 : 16;
}

// An interlaced layer is only stretched, until its owner says otherwise.
VpLayer VpFillLayer(ELayerKind kind, const SLayerSample& sample, int64_t targetTime = 0,
    SStreamFeatures features = {});
VpLayer VpFillTargetLayer(const MediaOsSurface& surface, const RECT& rect,
    ETransferMatrix matrix = ETransferMatrix::Unknown);
// Sets how the layer is deinterlaced. Does nothing to a layer that has no second field.
void SetDeinterlaceOptions(VpLayer& layer, const SDeinterlaceOptions& options);
// Has both fields shown together: for a layer that is not to be deinterlaced, whatever its sample
// says.
void ShowBothFields(VpLayer& layer);

// The filters that the control panel has switched on for all video.
void VpSetLayerFilters(const CMediaDevice& device, VpLayer& layer, const MediaSettings& settings);
// Answers the values, or nothing when they would change nothing in the picture.
std::optional<MediaProcAmpParams> KeepIfActive(const MediaProcAmpParams& values);
bool IsLargeDecodedFrame(const VpLayer& layer);

} // namespace Media
