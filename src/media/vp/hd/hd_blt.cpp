#include "media/vp/hd/hd_blt.h"

#include <algorithm>

#include "media/hw/common/rectangles.h"
#include "media/hw/common/saturate.h"
#include "media/vp/filter_ranges.h"
#include "media/vp/layer_builder.h"
#include "media/vp/vp_colours.h"
#include "platform/results.h"

namespace Media {

namespace {

using enum EMediaFormat;

// Packs the colour's components with these numbers, from the highest byte down.
uint32_t Pack(const DXVAHD_COLOR& colour, std::initializer_list<uint32_t> order) {
    uint32_t packed = 0;
    for (const uint32_t component : order)
        packed = packed << 8 | SaturateTo<uint8_t>(colour.Components[component] * 255 + 0.5f);
    return packed;
}

uint32_t VpPackRgbColor(const DXVAHD_COLOR& colour) {
    return Pack(colour, {3, 0, 1, 2});
}

uint32_t VpConvertYcbcrToRgb(const DXVAHD_COLOR& colour, bool isBt709) {
    const auto widen = [&](uint32_t component) {
        return SaturateTo<uint16_t>(colour.Components[component] * 255 * 256);
    };
    return VpAyuv16ToArgb8({widen(2), widen(1), widen(0), widen(3)},
        isBt709 ? EColourConversion::Bt709ToRgb : EColourConversion::Bt601ToRgb);
}

} // namespace

bool SHdStream::IsVideo() const {
    return surface.format == NV12 || surface.format == IMC3 || surface.format == YUY2;
}

bool SHdStream::IsGraphics() const {
    return !IsVideo() && surface.format != AYUV && !IsPaletted(surface.format);
}

bool SHdStream::HasExtendedGamut() const {
    return state->colourSpace.Value & DXVAHD_COLOR_SPACE::XvYcc && !IsRgb(surface.format) &&
           surface.format != P8;
}

int64_t SHdStream::GetTime(int32_t framesAhead) const {
    return int64_t{data->InputFrameOrField} + framesAhead * (state->IsInterlaced() ? 2 : 1);
}

// The time is a frame number, and clients that don't count leave 0. For interlaced video some
// clients count the frames, not the fields, so a neighbour's number is only a guess.
SFrameName SHdStream::GetName(int32_t framesAhead) const {
    // A frame's later field may have the next number. Where there are only frames, the next number
    // is another frame, so numbers are doubled to lie further apart.
    const int64_t time = GetTime(framesAhead) * (state->IsInterlaced() ? 1 : 2);
    if (framesAhead)
        return {GetNeighbour(framesAhead), time, false};
    return {surface, time, data->InputFrameOrField != 0};
}

ESampleFormat SHdStream::GetSampleFormat() const {
    if (!state->IsInterlaced() || IsRgb(surface.format) || IsPaletted(surface.format))
        return ESampleFormat::Progressive;
    return state->frameFormat == EHdFrameFormat::TopFieldFirst ? ESampleFormat::EvenFieldFirst
                                                               : ESampleFormat::OddFieldFirst;
}

MediaOsSurface SHdStream::GetNeighbour(int32_t framesAhead) const {
    const bool isPast = framesAhead < 0;
    const DXVAHDDDI_SURFACE* list = isPast ? data->pPastSurfaces : data->pFutureSurfaces;
    const uint32_t index = (isPast ? -framesAhead : framesAhead) - 1;
    if (!list || index >= (isPast ? data->PastFrames : data->FutureFrames))
        return {};
    return MediaOsSurface::FromHandle(
        *surface.device, list[index].hResource, list[index].SubResourceIndex);
}

float SHdStream::GetAlpha() const {
    return state->alpha.Enable && state->alpha.Alpha < 1 ? std::max(state->alpha.Alpha, 0.0f) : 1;
}

std::optional<SLumaKey> SHdStream::GetLumaKey() const {
    const DXVAHD_STREAM_STATE_LUMA_KEY_DATA& key = state->lumaKey;
    if (!key.Enable || IsRgb(surface.format) || surface.format == P8)
        return std::nullopt;
    return SLumaKey{SaturateTo<uint8_t>(key.Lower * 255), SaturateTo<uint8_t>(key.Upper * 255)};
}

std::optional<MediaProcAmpParams> SHdStream::GetProcAmp(const MediaSettings& settings) const {
    using enum EHdFilter;
    if (settings.ProcAmpApplyAlways)
        return KeepIfActive(ToProcAmp(settings));
    const MediaProcAmpParams own = {state->GetValue(Brightness), state->GetValue(Contrast),
        state->GetValue(Hue), state->GetValue(Saturation)};
    return VpIsProcAmpNeutral(own) ? std::nullopt : std::optional(own);
}

HRESULT CHdBlt::Read(CMediaDevice& device, const D3DDDIARG_VIDEOPROCESSBLTHD& arguments,
    std::span<const SHdStreamState, kHdStreamStateCount> states) {
    if (arguments.StreamCount == 0 || arguments.StreamCount > streams_.size())
        return E_FAIL;
    target_ = MediaOsSurface::FromHandle(
        device, arguments.OutputSurface.hResource, arguments.OutputSurface.SubResourceIndex);
    targetRect_ = state_.target.Enable ? state_.target.TargetRect : GetWhole(target_);
    if (!arguments.pStreams || !target_.IsLive() || IsEmpty(targetRect_))
        return E_INVALIDARG;

    for (uint32_t number = 0; number < arguments.StreamCount; ++number) {
        const DXVAHDDDI_STREAM_DATA& data = arguments.pStreams[number];
        if (!data.Enable)
            continue;
        const SHdStreamState& state = states[number];
        const MediaOsSurface surface = MediaOsSurface::FromHandle(
            device, data.InputSurface.hResource, data.InputSurface.SubResourceIndex);
        if (!surface.IsLive())
            return E_INVALIDARG;
        const RECT whole = GetWhole(surface);
        streams_[streamCount_++] = {number, &data, &state, surface,
            state.source.Enable ? Intersect(state.source.SourceRect, whole) : whole,
            state.destination.Enable ? state.destination.DestinationRect : targetRect_};
    }
    return S_OK;
}

const SHdStream* CHdBlt::FindPrimary() const {
    const std::span streams = GetStreams();
    auto found = std::ranges::find_if(streams, &SHdStream::IsVideo);
    if (found == streams.end())
        found = std::ranges::find_if(streams, &SHdStream::IsGraphics);
    return found == streams.end() ? nullptr : &*found;
}

uint32_t CHdBlt::GetBackground() const {
    constexpr uint32_t kOpaque = 0xFFu << 24;
    const DXVAHD_COLOR& colour = state_.background.BackgroundColor;
    return kOpaque | (state_.background.YCbCr ? VpConvertYcbcrToRgb(colour,
                                                    GetTargetMatrix() == ETransferMatrix::Bt709)
                                              : VpPackRgbColor(colour));
}

} // namespace Media
