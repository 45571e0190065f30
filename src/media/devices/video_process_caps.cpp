// The answers of GetCaps about video-process devices: which there are for a video, and what each
// can do to it.

#include <array>

#include "d3d9/device/adapter/adapter_info.h"
#include "media/devices/caps_answer.h"
#include "media/devices/media_entries.h"
#include "media/hw/common/large_frame.h"
#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "media/os/media_settings.h"
#include "media/vp/context_renderer.h"
#include "media/vp/filter_ranges.h"
#include "services/adapter_flag.h"
#include "services/float_environment.h"

namespace Media {

namespace {

using Output = std::span<uint8_t>;

constexpr std::array kTargetFormats = {D3DDDIFMT_A8R8G8B8, D3DDDIFMT_X8R8G8B8, FourCc("YUY2")};
constexpr uint32_t kRgbTargetCount = 2;
constexpr std::array kSubStreamFormats = {FourCc("AI44"), FourCc("IA44"), FourCc("AYUV")};
// Formats that only a hardware context draws, and formats that only a device without one does.
constexpr D3DDDIFORMAT kContextFormats[] = {FourCc("AYUV"), FourCc("YVU9")};
constexpr D3DDDIFORMAT kPassFormats[] = {FourCc("NV11"), FourCc("P208")};

// Bits of the caps: how a device deinterlaces, and what it does.
constexpr uint32_t kBobVerticalStretch = 0x2;
constexpr uint32_t kEdgeFiltering = 0x10;
constexpr uint32_t kFieldAdaptive = 0x20;
constexpr uint32_t kInverseTelecine = 0x100;
constexpr uint32_t kCommonOperations = 0x2FF;
constexpr uint32_t kNoiseFilter = 0x400;
constexpr uint32_t kDetailFilter = 0x800;

struct SDeviceList {
    void Add(const GUID& guid, bool isOffered = true) {
        if (isOffered)
            guids[count++] = guid;
    }

    std::array<GUID, 4> guids{};
    uint32_t count = 0;
};

bool MediaCaps_IsVpSourceFormat(const SAdapterInfo& adapter, D3DDDIFORMAT format) {
    const bool hasContext = CContextRenderer::IsWanted(adapter);
    if (std::ranges::count(kContextFormats, format))
        return hasContext;
    if (std::ranges::count(kPassFormats, format))
        return !hasContext;
    return VpIsYuvFourcc(format) || format == D3DDDIFMT_UNKNOWN || format == D3DDDIFMT_A8R8G8B8 ||
           format == D3DDDIFMT_X8R8G8B8;
}

// Without a hardware context RGB can only be drawn into RGB.
uint32_t CountTargetFormats(const SAdapterInfo& adapter, D3DDDIFORMAT source) {
    const bool isRgb = source == D3DDDIFMT_A8R8G8B8 || source == D3DDDIFMT_X8R8G8B8;
    return isRgb && !CContextRenderer::IsWanted(adapter) ? kRgbTargetCount : kTargetFormats.size();
}

uint32_t CountSubStreamFormats(const SAdapterInfo& adapter) {
    return kSubStreamFormats.size() - !CContextRenderer::IsWanted(adapter);
}

// Lists the devices, the best first.
SDeviceList VpGetDeviceGuids(const SAdapterInfo& adapter, const DXVADDI_VIDEODESC& video) {
    using enum EAdapterFlag;
    SDeviceList list;
    if (!MediaCaps_IsVpSourceFormat(adapter, video.Format))
        return list;
    const bool isAffordable = !IsLargeFrame(video.SampleWidth, video.SampleHeight) ||
                              adapter.IsSet(FastDeinterlace) || adapter.IsSet(ReferenceDeinterlace);
    list.Add(kEdgeFilteringDeviceGuid, isAffordable && (adapter.IsSet(EdgeFilteringDeinterlace) ||
                                                           adapter.IsSet(ReferenceDeinterlace)));
    list.Add(kFieldAdaptiveDeviceGuid, isAffordable && adapter.IsSet(FieldAdaptiveDeinterlace));
    list.Add(DXVA2_VideoProcBobDevice);
    list.Add(DXVA2_VideoProcProgressiveDevice);
    return list;
}

bool IsSound(const DXVADDI_VIDEODESC& video) {
    const auto isRate = [](DXVADDI_FREQUENCY rate) { return rate.Denominator || !rate.Numerator; };
    const uint8_t sampleFormat = video.SampleFormat.Value;
    return int32_t(video.SampleWidth) > 0 && int32_t(video.SampleHeight) > 0 && sampleFormat != 0 &&
           sampleFormat != UINT8_MAX && isRate(video.InputSampleFreq) &&
           isRate(video.OutputFrameFreq);
}

bool IsKnown(const GUID* guid) {
    constexpr GUID kKnown[] = {DXVA2_VideoProcBobDevice, DXVA2_VideoProcProgressiveDevice,
        kEdgeFilteringDeviceGuid, kFieldAdaptiveDeviceGuid, kRegistrationDeviceGuid};
    return guid && std::ranges::count(kKnown, *guid);
}

bool MediaCaps_IsFilmModeDetectionEnabled(const SAdapterInfo& adapter) {
    uint32_t isEnabled = 1;
    MediaOs_RegReadDword(HKEY_CURRENT_USER, kMediaSettingsPath, "EnableFMD", isEnabled);
    return adapter.IsSet(EAdapterFlag::FilmModeDetection) && isEnabled == 1;
}

DXVADDI_VIDEOPROCESSORCAPS MediaCaps_GetVpCaps(
    const SAdapterInfo& adapter, const GUID& guid, const DXVADDI_VIDEODESC& video) {
    DXVADDI_VIDEOPROCESSORCAPS caps{};
    caps.InputPool = D3DDDIPOOL_LOCALVIDMEM;
    caps.OutputFormat = FourCc("YUY2");
    caps.ProcAmpControlCaps = VpCheckVideoDesc(video) >= 0 ? kAllProcAmpControls : 0u;
    caps.NumBackwardRefSamples =
        guid == kEdgeFilteringDeviceGuid || guid == kFieldAdaptiveDeviceGuid;
    if (guid == kEdgeFilteringDeviceGuid) {
        caps.DeinterlaceTechnology =
            kEdgeFiltering | (MediaCaps_IsFilmModeDetectionEnabled(adapter) ? kInverseTelecine : 0);
    } else if (guid != DXVA2_VideoProcProgressiveDevice) {
        caps.DeinterlaceTechnology =
            guid == kFieldAdaptiveDeviceGuid ? kFieldAdaptive : kBobVerticalStretch;
    }
    // A technology of 1 names no technique in particular.
    if (guid == kEdgeFilteringDeviceGuid || guid == DXVA2_VideoProcProgressiveDevice) {
        caps.NoiseFilterTechnology = VpIsDenoiseAvailable(adapter, video);
        caps.DetailFilterTechnology = VpIsDetailAvailable(adapter, video);
    }
    caps.VideoProcessorOperations = kCommonOperations |
                                    (caps.NoiseFilterTechnology ? kNoiseFilter : 0) |
                                    (caps.DetailFilterTechnology ? kDetailFilter : 0);
    return caps;
}

// A negative number comes out one step too high; applications have seen it so.
DXVADDI_FIXED32 MediaCaps_FloatToFixed32(float value) {
    return {LONG(double(value * 65536.0f) + 0.5)};
}

HRESULT AnswerRange(Output output, const SValueRange& range) {
    return Answer(output,
        DXVADDI_VALUERANGE{MediaCaps_FloatToFixed32(range.minimum),
            MediaCaps_FloatToFixed32(range.maximum), MediaCaps_FloatToFixed32(range.standard),
            MediaCaps_FloatToFixed32(range.step)});
}

HRESULT MediaCaps_GetProcAmpRange(const DXVADDI_QUERYPROCAMPINPUT& input, Output output) {
    SValueRange range;
    const HRESULT result = VpGetProcAmpRange(input.ProcAmpCap, input.VideoDesc, range);
    return result < 0 ? result : AnswerRange(output, range);
}

// Each filter has six settings, of which the first, the level of luma, is used.
HRESULT MediaCaps_GetFilterPropertyRange(const SAdapterInfo& adapter,
    const DXVADDI_QUERYFILTERPROPERTYRANGEINPUT& input, Output output) {
    constexpr uint32_t kSettingsOfFilter = 6;
    const DXVADDI_VIDEODESC& video = input.VideoDesc;
    const uint32_t setting = input.FilterSetting - 1;
    if (VpCheckVideoDesc(video) == E_INVALIDARG || setting >= 2 * kSettingsOfFilter)
        return E_INVALIDARG;
    const bool isNoise = setting < kSettingsOfFilter;
    if (!(isNoise ? VpIsDenoiseAvailable : VpIsDetailAvailable)(adapter, video))
        return E_NOTIMPL;
    const float highest = isNoise ? kHighestNoiseLevel : kHighestDetailLevel;
    return AnswerRange(
        output, setting % kSettingsOfFilter ? SValueRange{} : SValueRange{0, highest, 0, 1});
}

HRESULT AnswerAboutDevice(const SAdapterInfo& adapter, const D3DDDIARG_GETCAPS& request) {
    const Output output = GetOutput(request);
    const auto answerList = [&](const auto& formats, uint32_t count) {
        return AnswerList(output, formats.data(), count, count);
    };
    // The inputs of all these requests begin alike.
    const auto* input = static_cast<const DXVADDI_VIDEOPROCESSORINPUT*>(request.pInfo);
    if (!input || !IsKnown(input->pVideoProcGuid))
        return E_INVALIDARG;
    switch (request.Type) {
    case D3DDDICAPS_GETVIDEOPROCESSORRTFORMATCOUNT:
        return Answer<uint32_t>(output, CountTargetFormats(adapter, input->VideoDesc.Format));
    case D3DDDICAPS_GETVIDEOPROCESSORRTFORMATS:
        return answerList(kTargetFormats, CountTargetFormats(adapter, input->VideoDesc.Format));
    case D3DDDICAPS_GETVIDEOPROCESSORRTSUBSTREAMFORMATCOUNT:
        return Answer<uint32_t>(output, CountSubStreamFormats(adapter));
    case D3DDDICAPS_GETVIDEOPROCESSORRTSUBSTREAMFORMATS:
        return answerList(kSubStreamFormats, CountSubStreamFormats(adapter));
    case D3DDDICAPS_GETVIDEOPROCESSORCAPS:
        return Answer(
            output, MediaCaps_GetVpCaps(adapter, *input->pVideoProcGuid, input->VideoDesc));
    default:
        break;
    }
    if (output.size() < sizeof(DXVADDI_VALUERANGE))
        return E_INVALIDARG;
    if (request.Type == D3DDDICAPS_GETPROCAMPRANGE) {
        return MediaCaps_GetProcAmpRange(
            *static_cast<const DXVADDI_QUERYPROCAMPINPUT*>(request.pInfo), output);
    }
    return MediaCaps_GetFilterPropertyRange(
        adapter, *static_cast<const DXVADDI_QUERYFILTERPROPERTYRANGEINPUT*>(request.pInfo), output);
}

} // namespace

std::optional<HRESULT> GetVideoProcessCaps(
    const SAdapterInfo& adapter, const D3DDDIARG_GETCAPS& request) {
    const CDefaultFloatEnvironment floats;
    const Output output = GetOutput(request);
    const auto* video = static_cast<const DXVADDI_VIDEODESC*>(request.pInfo);
    switch (request.Type) {
    case D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDCOUNT:
        return video && IsSound(*video) ? Answer(output, VpGetDeviceGuids(adapter, *video).count)
                                        : E_INVALIDARG;
    case D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDS: {
        if (!video || output.size() < sizeof(GUID))
            return E_INVALIDARG;
        const SDeviceList list = VpGetDeviceGuids(adapter, *video);
        return AnswerList(output, list.guids.data(), list.count, list.count);
    }
    case D3DDDICAPS_GETEXTENSIONGUIDCOUNT:
        return Answer<uint32_t>(output, 0);
    default:
        if (request.Type < D3DDDICAPS_GETVIDEOPROCESSORRTFORMATCOUNT ||
            request.Type > D3DDDICAPS_FILTERPROPERTYRANGE)
            return std::nullopt;
        return AnswerAboutDevice(adapter, request);
    }
}

} // namespace Media
