// The answers of GetCaps about the video processors of DXVA-HD.

#include <iterator>

#include "d3d9/device/adapter/adapter_info.h"
#include "media/devices/caps_answer.h"
#include "media/devices/media_entries.h"
#include "media/os/guids.h"
#include "media/vp/hd/hd_state.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

constexpr uint32_t kXvyccCap = 0x2;
constexpr uint32_t kLumaKeyCap = 0x4;
constexpr uint32_t kDeinterlaceCaps = 0x7; // blend, bob and adaptive
constexpr uint32_t kFrameRateConversionCap = 0x20;

// Of the output formats and of the processors, the last entry is offered only by some adapters.
constexpr D3DDDIFORMAT kOutputFormats[] = {D3DDDIFMT_X8R8G8B8, D3DDDIFMT_A8R8G8B8, FourCc("YUY2")};
constexpr D3DDDI_DXVAHD_VPCAPS kProcessors[] = {{kVideoProcessorGuid, 1, 1, kDeinterlaceCaps, 0, 0},
    {kFrameRateProcessorGuid, 0, 3, kFrameRateConversionCap, 0, std::size(kHdCustomRates)}};

constexpr D3DDDIFORMAT kInputFormats[] = {D3DDDIFMT_X8R8G8B8, D3DDDIFMT_A8R8G8B8, FourCc("YUY2"),
    FourCc("AYUV"), FourCc("NV12"), FourCc("AI44"), FourCc("IA44"), D3DDDIFMT_P8};

} // namespace

std::optional<HRESULT> GetHighDefinitionCaps(
    const SAdapterInfo& adapter, const D3DDDIARG_GETCAPS& request) {
    const std::span<uint8_t> output = GetOutput(request);
    const bool hasXvycc = adapter.IsSet(EAdapterFlag::XvyccOutput);
    const uint32_t formatCount = std::size(kOutputFormats) - !hasXvycc;
    const uint32_t processorCount =
        std::size(kProcessors) - !adapter.IsSet(EAdapterFlag::FrameRateConversion);
    switch (request.Type) {
    case D3DDDICAPS_DXVAHD_GETVPDEVCAPS: {
        // The runtime has filled in the kind of device.
        UINT deviceType = 0;
        ReadRecord(output, deviceType);
        return Answer(output, D3DDDI_DXVAHD_VPDEVCAPS{deviceType, hasXvycc ? kXvyccCap : 0,
                                  kLumaKeyCap, (1 << std::size(kHdFilterRanges)) - 1, 0,
                                  D3DDDIPOOL_VIDEOMEMORY, formatCount, std::size(kInputFormats),
                                  processorCount, kHdInputStreamCount, kHdStreamStateCount});
    }
    case D3DDDICAPS_DXVAHD_GETVPOUTPUTFORMATS:
        return AnswerList(output, kOutputFormats, formatCount, formatCount);
    case D3DDDICAPS_DXVAHD_GETVPINPUTFORMATS:
        return Answer(output, kInputFormats);
    case D3DDDICAPS_DXVAHD_GETVPCAPS:
        return AnswerList(output, kProcessors, processorCount, processorCount);
    case D3DDDICAPS_DXVAHD_GETVPCUSTOMRATES:
        return Answer(output, kHdCustomRates);
    case D3DDDICAPS_DXVAHD_GETVPFILTERRANGE: {
        const auto* filter = static_cast<const UINT*>(request.pInfo);
        return filter && *filter < std::size(kHdFilterRanges)
                   ? Answer(output, kHdFilterRanges[*filter])
                   : E_INVALIDARG;
    }
    default:
        return std::nullopt;
    }
}

} // namespace Media
