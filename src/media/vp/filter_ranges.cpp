#include "media/vp/filter_ranges.h"

#include <algorithm>

#include "d3d9/device/adapter/adapter_info.h"
#include "media/hw/common/large_frame.h"
#include "media/os/media_settings.h"
#include "media/vp/sample_format.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

bool IsFilterable(const DXVADDI_VIDEODESC& video, bool mayBeLarge) {
    return video.SampleWidth > 0 && video.SampleHeight > 0 && VpIsYuvFourcc(video.Format) &&
           (mayBeLarge || !IsLargeFrame(video.SampleWidth, video.SampleHeight));
}

} // namespace

bool VpIsYuvFourcc(D3DDDIFORMAT format) {
    constexpr D3DDDIFORMAT kFormats[] = {FourCc("IMC1"), FourCc("IMC2"), FourCc("IMC3"),
        FourCc("IMC4"), FourCc("YV12"), FourCc("NV12"), FourCc("NV11"), FourCc("I420"),
        FourCc("IYUV"), FourCc("YUY2"), FourCc("YVYU"), FourCc("UYVY"), FourCc("VYUY"),
        FourCc("YVU9"), FourCc("P208")};
    return std::ranges::count(kFormats, format);
}

HRESULT VpCheckVideoDesc(const DXVADDI_VIDEODESC& video) {
    if (video.SampleWidth - 1 >= kLargestVideoSize || video.SampleHeight - 1 >= kLargestVideoSize)
        return E_INVALIDARG;
    const uint64_t input = video.InputSampleFreq.Numerator;
    const uint64_t output = video.OutputFrameFreq.Numerator;
    return (output == input || output == 2 * input) && VpIsYuvFourcc(video.Format) ? S_OK
                                                                                   : E_NOTIMPL;
}

HRESULT VpGetProcAmpRange(uint32_t control, const DXVADDI_VIDEODESC& video, SValueRange& range) {
    if (const HRESULT result = VpCheckVideoDesc(video); result < 0)
        return result;
    switch (control) {
    case kBrightnessControl:
        range = {-100, 100, 0, 0.1f};
        return S_OK;
    case kHueControl:
        range = {-180, 180, 0, 0.1f};
        return S_OK;
    case kContrastControl:
    case kSaturationControl:
        range = {0, 10, 1, 0.01f};
        return S_OK;
    default:
        return E_INVALIDARG;
    }
}

bool VpIsDenoiseAvailable(const SAdapterInfo& adapter, const DXVADDI_VIDEODESC& video) {
    const bool anySize = adapter.IsSet(EAdapterFlag::SamplerDenoise);
    return (anySize || adapter.IsSet(EAdapterFlag::SmallFrameDenoise)) &&
           IsFilterable(video, anySize);
}

bool VpIsDetailAvailable(const SAdapterInfo& adapter, const DXVADDI_VIDEODESC& video) {
    if (adapter.IsSet(EAdapterFlag::SmallFrameDetail))
        return IsFilterable(video, false);
    return adapter.IsSet(EAdapterFlag::ScalerSharpness) &&
           IsFilterable(video, adapter.IsSet(EAdapterFlag::LargeFrameSharpness));
}

bool VpIsProcAmpNeutral(const MediaProcAmpParams& values) {
    const auto isNearZero = [](float value) { return value >= -0.1f && value <= 0.1f; };
    const auto isNearOne = [](float value) { return value >= 0.99f && value <= 1.01f; };
    return isNearZero(values.brightness) && isNearZero(values.hue) && isNearOne(values.contrast) &&
           isNearOne(values.saturation);
}

bool VpIsProcAmpActive(const MediaProcAmpParams& values) {
    const bool isUnset =
        values.brightness == 0 && values.contrast == 0 && values.hue == 0 && values.saturation == 0;
    return !isUnset && !VpIsProcAmpNeutral(values);
}

MediaProcAmpParams ToProcAmp(const DXVADDI_PROCAMPVALUES& values) {
    return {ToFloat(values.Brightness), ToFloat(values.Contrast), ToFloat(values.Hue),
        ToFloat(values.Saturation)};
}

MediaProcAmpParams ToProcAmp(const MediaSettings& settings) {
    return {settings.ProcAmpBrightness, settings.ProcAmpContrast, settings.ProcAmpHue,
        settings.ProcAmpSaturation};
}

} // namespace Media
