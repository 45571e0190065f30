#include "media/vp/process/process_device.h"

#include <algorithm>
#include <bit>

#include "media/hw/common/non_linear_stretch.h"
#include "media/vp/filter_ranges.h"
#include "media/vp/process/video_layer.h"
#include "media/vp/sub_device/requests.h"
#include "media/vp/vp_colours.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

// Tags the work of a blt before its first kernel runs.
constexpr uint32_t kNoKernelId = 0xFFF;

uint32_t GetFillColour(const DXVADDI_AYUVSAMPLE16& background, EMediaFormat target, bool isBt709) {
    const uint8_t y = background.Y >> 8;
    const uint8_t cb = background.Cb >> 8;
    const uint8_t cr = background.Cr >> 8;
    if (IsRgb(target)) {
        const uint32_t alpha = target == EMediaFormat::A8R8G8B8 ? background.Alpha >> 8 : 0;
        return alpha << 24 | VpYuvToRgb(y, cb, cr, isBt709);
    }
    return std::bit_cast<uint32_t>(
        target == EMediaFormat::NV12 ? std::array{y, y, cb, cr} : std::array{y, cb, y, cr});
}

// The sub-stream with its palette in the colours of the picture below.
VpSubpicture GetSubpicture(const SBltSample& stream, EMediaFormat below, bool isBt709) {
    VpSubpicture picture = {stream.GetSource(), stream.sample->DstRect};
    const EColourConversion toYuv = stream.IsBt709() == isBt709 ? EColourConversion::YuvToYuv
                                    : isBt709                   ? EColourConversion::Bt601ToBt709
                                                                : EColourConversion::Bt709ToBt601;
    std::ranges::transform(
        stream.sample->Pal, picture.palette.begin(), [&](DXVADDI_AYUVSAMPLE8 colour) {
            const uint32_t entry = std::bit_cast<uint32_t>(colour);
            if (entry == 0)
                return entry;
            return IsRgb(below) ? VpYuvToRgb(colour.Y, colour.Cb, colour.Cr, stream.IsBt709())
                                : ConvertPaletteEntry(entry, toYuv);
        });
    return picture;
}

class CProcessDevice final : public VpProcessDevice {
public:
    explicit CProcessDevice(VpProcessorState& state) : state_(state), context_(state) {}

    bool Initialize() { return context_.engine.Initialize(); }

    HRESULT Blt(const D3DDDIARG_VIDEOPROCESSBLT& blt, const VpStreamFilters* filters,
        bool needsStatistics) override;
    SFieldRecord GetFieldRecord(uint32_t index) const override {
        return video_.GetFieldRecord(index);
    }
    std::optional<SStoredStatistics> ReadStatistics(uint32_t index) const override {
        return context_.ReadStatistics(index, D3d::kLockDoNotWait);
    }

private:
    EDeinterlaceMode TakeModes(const VpStreamFilters& filters);
    EDeinterlaceMode TakeModes(const MediaOsSurface& firstSample);
    HRESULT VpFillBorders(
        const SBltLayout& layout, const RECT& rectangle, const DXVADDI_AYUVSAMPLE16& background);
    HRESULT RenderVideo(VpProcessBlt& layer, const SBltLayout& layout, bool isRecorded);
    HRESULT VpRenderSubstream(const SBltSample& stream, bool isBt709);

    VpProcessorState& state_;
    VpPassContext context_;
    CPassChain passes_{context_};
    CVideoLayer video_{context_, passes_};
};

EDeinterlaceMode CProcessDevice::TakeModes(const VpStreamFilters& filters) {
    VpBltModes& modes = context_.modes;
    modes.scalesByFields = filters.ScalesByFields();
    modes.isFast = filters.IsFast();
    state_.report.referenceMode |= context_.IsSet(EAdapterFlag::ReferenceDeinterlace);
    modes.used.usesAdvancedScaling =
        context_.IsSet(EAdapterFlag::AdaptiveScaler) && !modes.scalesByFields && !modes.isFast;
    switch (filters.GetDeinterlace()) {
    case VpStreamFilters::EDeinterlace::Advanced:
        return EDeinterlaceMode::Advanced;
    case VpStreamFilters::EDeinterlace::Bob:
        return modes.needsStatistics ? EDeinterlaceMode::Advanced : EDeinterlaceMode::Bob;
    case VpStreamFilters::EDeinterlace::None:
        return modes.isFast ? EDeinterlaceMode::Bob : EDeinterlaceMode::None;
    default:
        return EDeinterlaceMode::None;
    }
}

EDeinterlaceMode CProcessDevice::TakeModes(const MediaOsSurface& firstSample) {
    state_.settings.Poll();
    state_.report.VpUpdateModeReport(state_.device, firstSample.width, firstSample.height);
    context_.modes.used.usesAdvancedScaling = state_.report.allowsAdvancedScaling;
    return state_.report.deinterlaceLevel;
}

HRESULT CProcessDevice::Blt(
    const D3DDDIARG_VIDEOPROCESSBLT& blt, const VpStreamFilters* filters, bool needsStatistics) {
    const VpPassSurface target = state_.target;
    if (!target.IsLive() || std::max(target.width, target.height) > kLargestVideoSize)
        return E_INVALIDARG;
    const RECT rectangle = Intersect(blt.TargetRect, target.rect);
    if (IsEmpty(rectangle))
        return S_OK;
    SBltLayout layout;
    HRESULT result = layout.Read(state_.device, blt);
    if (result < 0)
        return result;

    context_.modes = {.needsStatistics = needsStatistics};
    EDeinterlaceMode level =
        filters ? TakeModes(*filters) : TakeModes(layout.GetFirstSample().surface);
    layout.ChooseVideo(level, needsStatistics, blt.TargetFrame);
    context_.modes.used.deinterlaceMode = level;
    layout.Place(rectangle);
    VpProcessBlt layer;
    layer.target = {target, layout.video.sample->DstRect};
    if (layout.isVideoShown)
        result = video_.VpPrepareVideoLayer(layer, layout, blt, filters);
    if (result < 0)
        return result;

    state_.device.workloadTag.BeginPicture();
    state_.device.workloadTag.Set(V6HDL::EWorkload::VideoProcessing, kNoKernelId);
    context_.engine.isLargeVideo = state_.isLargeVideo;
    if (!state_.device.WaitForResources(D3d::kMainSlot, target, D3d::EGpuUse::Write))
        return E_OUTOFMEMORY;
    result = VpFillBorders(layout, rectangle, blt.BackgroundColor);
    if (result >= 0 && layout.isVideoShown)
        result = RenderVideo(layer, layout, filters);
    for (const SBltSample& stream : layout.overlays)
        result = result < 0 ? result : VpRenderSubstream(stream, layout.isBt709);
    return result;
}

HRESULT CProcessDevice::VpFillBorders(
    const SBltLayout& layout, const RECT& rectangle, const DXVADDI_AYUVSAMPLE16& background) {
    const uint32_t colour = GetFillColour(background, state_.target.format, layout.isBt709);
    const std::array borders = GetBorders(rectangle, layout.videoDestination);
    HRESULT result = S_OK;
    for (uint32_t border = 0; border < borders.size() && result >= 0; ++border) {
        if (!IsEmpty(borders[border]))
            result = passes_.VpRenderColorFill({state_.target, borders[border]}, colour, border);
    }
    return result;
}

HRESULT CProcessDevice::RenderVideo(
    VpProcessBlt& layer, const SBltLayout& layout, bool isRecorded) {
    for (const SBltSample* frame : {&layout.video, &layout.previous, &layout.next}) {
        if (!state_.device.WaitForResources(D3d::kMainSlot, frame->surface, D3d::EGpuUse::Read))
            return E_OUTOFMEMORY;
    }
    // A pass that stretches the video would stretch the subpicture, too.
    const bool isBlendedLater = layout.subpicture && context_.modes.stretches &&
                                IsWorthStretching(layer.source.rect, layer.target.rect);
    if (layout.subpicture && !isBlendedLater)
        layer.subpicture = GetSubpicture(layout.subpicture, layer.source.format, layout.isBt709);
    HRESULT result = video_.Render(layer, layout, isRecorded);
    if (result >= 0)
        state_.report.VpReportModes(context_.modes.used);
    if (result >= 0 && isBlendedLater)
        result = VpRenderSubstream(layout.subpicture, layout.isBt709);
    return result;
}

// Blends the sub-stream with what the target holds, so the target is the pass's source, too.
HRESULT CProcessDevice::VpRenderSubstream(const SBltSample& stream, bool isBt709) {
    VpProcessBlt layer;
    layer.source = layer.target = {state_.target, stream.sample->DstRect};
    layer.subpicture = GetSubpicture(stream, layer.target.format, isBt709);
    return passes_.VpRenderBlt(layer);
}

} // namespace

HRESULT VpProcessDevice::Create(VpProcessorState& state, std::unique_ptr<VpProcessDevice>& device) {
    std::unique_ptr<CProcessDevice> created(new CProcessDevice(state));
    if (!created || !created->Initialize())
        return E_OUTOFMEMORY;
    device = std::move(created);
    return S_OK;
}

} // namespace Media
