#include "media/vp/sub_device/blt_translation.h"

#include "media/hw/common/rectangles.h"
#include "media/vp/decode_kind.h"
#include "platform/results.h"

namespace Media {

namespace {

using enum VpSurface::EFlag;

// Answers a surface that is not live where the stream can't have the client's.
VpSurface FindSurface(
    const SClientBlt& blt, EStreamKind kind, uint64_t handle, const RECT& source) {
    VpSurface surface = blt.surfaces.Find(handle);
    surface.sourceRect = Intersect(source, surface.sourceRect);
    surface.decodeKind = GetDecodeKind(surface);
    const VpStreamCaps& caps = blt.caps.GetStream(kind);
    const bool fits = GetWidth(surface.sourceRect) <= caps.largestWidth &&
                      GetHeight(surface.sourceRect) <= caps.largestHeight;
    return fits && blt.caps.Accepts(kind, MediaOs_ConvertFormatToFourcc(surface.format))
               ? surface
               : VpSurface();
}

void SetAlpha(VpSurface& surface, VpSample& sample, const VpStreamCaps& caps) {
    const SStreamFeatures features = caps.GetFeatures();
    const bool hasAlpha = surface.format == EMediaFormat::A8R8G8B8 ||
                          surface.format == EMediaFormat::AYUV || IsPaletted(surface.format);
    if (hasAlpha && features.pixelAlpha) {
        const bool isAlternate =
            sample.flags & sample.kAlternateAlpha && caps.alpha & caps.kAlternateAlpha;
        surface.flags |= isAlternate ? kAlternateAlpha : kPixelAlpha;
        sample.planarAlpha = 1;
    }
    if (features.planarAlpha && sample.planarAlpha < 1) {
        surface.flags |= kPlanarAlpha;
        surface.alpha = std::max(sample.planarAlpha, 0.0f);
    }
    if (features.lumaKey && sample.flags & sample.kLumaKey && !IsRgb(surface.format) &&
        surface.format != EMediaFormat::AYUV) {
        surface.flags = (surface.flags & ~kPlanarAlpha) | kLumaKey;
        surface.lumaKeyLow = sample.lumaKeyLow;
        surface.lumaKeyHigh = sample.lumaKeyHigh;
    }
}

VpSurface TranslateSample(const SClientBlt& blt, VpSample& sample, uint32_t role) {
    const VpStreamCaps& caps = blt.caps.GetStream(sample.kind);
    VpSurface surface = FindSurface(blt, sample.kind, sample.surface, sample.sourceRect);
    surface.layerNumber = role;
    surface.name = MakeFrameName(surface, sample.start, sample.end);
    surface.destinationRect = sample.destinationRect;
    surface.colourWord = MakeColourWord(GetTransferMatrix(sample.format),
        sample.flags & sample.kExtendedGamut && caps.colour & caps.kExtendedGamut);
    if (IsPaletted(surface.format)) {
        surface.flags |= kHasPalette;
        surface.palette = sample.palette;
        surface.paletteCount = CountPaletteEntries(surface.format);
    }
    SetAlpha(surface, sample, caps);
    if (caps.deinterlace & caps.kFields)
        surface.flags |= GetFieldFlags(ChooseField(
            GetSampleFormat(sample.format), sample.start, sample.end, blt.request.targetTime));
    return surface;
}

// kRoleCount stands for a sample that is no layer.
uint32_t ChooseRole(const SClientBlt& blt, const VpSample& sample, uint32_t& subStreamCount) {
    switch (sample.kind) {
    case EStreamKind::Background:
        return kBackgroundRole;
    case EStreamKind::Video:
        return &sample == blt.video ? kVideoRole : kRoleCount;
    case EStreamKind::SecondVideo:
        return sample.start <= sample.end ? kSecondVideoRole : kRoleCount;
    case EStreamKind::SubStream:
        return subStreamCount < blt.caps.sources.mostSubStreams
                   ? kFirstSubStreamRole + subStreamCount++
                   : kRoleCount;
    case EStreamKind::Graphics:
        return kGraphicsRole;
    default:
        return kRoleCount;
    }
}

} // namespace

HRESULT VpTranslateRequest(const SClientBlt& blt, VpBltParams& params) {
    const VpExtensionRequest& request = blt.request;
    params.background = request.background;
    params.target = FindSurface(blt, EStreamKind::Target, request.target, request.targetRect);
    params.target.destinationRect = request.targetRect;
    if (!params.target.IsLive())
        return E_FAIL;
    if (request.secondTarget) {
        VpSurface behind =
            FindSurface(blt, EStreamKind::Background, request.secondTarget, request.targetRect);
        if (!behind.IsLive())
            return E_FAIL;
        behind.sourceRect = GetWhole(behind);
        behind.destinationRect = request.targetRect;
        params.layers[kBackgroundRole] = behind;
    }

    uint32_t subStreamCount = 0;
    for (VpSample& sample : blt.samples) {
        const bool isPast = &sample == blt.previous;
        const uint32_t role = isPast ? kVideoRole : ChooseRole(blt, sample, subStreamCount);
        if (role == kRoleCount)
            continue;
        std::optional<VpSurface>& layer = isPast ? params.previous : params.layers[role];
        if (layer)
            continue;
        if (!layer.emplace(TranslateSample(blt, sample, role)).IsLive())
            return E_FAIL;
    }
    return S_OK;
}

void SettleBackground(VpBltParams& params) {
    const std::optional<VpSurface>& video = params.layers[kVideoRole];
    const RECT& area = params.target.destinationRect;
    std::optional<VpSurface>& background = params.layers[kBackgroundRole];
    params.namesBackground = background.has_value();
    if (video && !IsEmpty(video->sourceRect) && video->destinationRect == area)
        background.reset();
    else if (!background)
        background = MakeColourFill(params.target);
}

} // namespace Media
