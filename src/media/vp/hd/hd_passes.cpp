#include "media/vp/hd/hd_passes.h"

#include <algorithm>

#include "media/hw/common/rectangles.h"
#include "media/vp/decode_kind.h"
#include "media/vp/filter_ranges.h"
#include "media/vp/layer_builder.h"

namespace Media {

namespace {

using enum EMediaFormat;
using enum VpSurface::EFlag;

bool Covers(const RECT& outer, const RECT& inner) {
    return Intersect(outer, inner) == inner;
}

bool Hides(const VpSurface& layer, const RECT& area) {
    return !layer.Has(kPixelAlpha | kPlanarAlpha | kLumaKey) && !IsEmpty(layer.sourceRect) &&
           Covers(layer.destinationRect, area);
}

} // namespace

const SHdStream* CHdPasses::BuildNext(VpBltParams& pass) {
    // The target holds the YUV that the pass before has written, whatever the client has asked for.
    const VpSurface target = hasBegun_ ? pass.target : VpSetupTargetLayer();
    pass = {};
    pass.isHighDefinition = pass.namesBackground = true;
    pass.target = target;
    pass.rgbBackground = blt_.GetBackground();

    const SHdStream* video = nullptr;
    uint32_t count = 1;
    passStart_ = next_;
    for (; next_ < blt_.GetStreams().size(); ++next_) {
        const SHdStream& stream = blt_.GetStreams()[next_];
        const std::optional<ELayerRole> role = ChooseRole(stream, pass);
        if (!role)
            break;
        VpSurface& layer = pass.layers[*role == kBackgroundRole ? 0 : count++].emplace(
            VpSetupStreamLayer(stream, *role));
        if (*role == kVideoRole) {
            SetVideoFilters(stream, layer, pass);
            video = &stream;
        }
    }
    const bool isCovered = pass.layers[1] && Hides(*pass.layers[1], pass.target.destinationRect);
    if (!pass.layers[0] && !isCovered)
        pass.layers[0] = hasBegun_ ? KeepPicture(pass.target) : MakeColourFill(pass.target);
    hasBegun_ = true;
    return video;
}

// A composition's constants have room for one luma key, and for no alpha of the lowest layer.
bool CHdPasses::FitsConstants(const SHdStream& stream, const RECT& area) const {
    const auto isDrawn = [&](const SHdStream& drawn) {
        return drawn.GetAlpha() > 0 && !IsEmpty(drawn.sourceRect) &&
               !IsEmpty(Intersect(drawn.destinationRect, area));
    };
    if (!isDrawn(stream))
        return true;
    const std::optional<SLumaKey> key = stream.GetLumaKey();
    bool isLowest = !hasBegun_;
    for (const SHdStream& below : blt_.GetStreams().subspan(passStart_, next_ - passStart_)) {
        if (!isDrawn(below))
            continue;
        isLowest = false;
        if (const auto keyBelow = below.GetLumaKey(); key && keyBelow && *key != *keyBelow)
            return false;
    }
    return !isLowest || stream.GetAlpha() >= 1;
}

// Answers nothing when the pass is full.
std::optional<ELayerRole> CHdPasses::ChooseRole(const SHdStream& stream, VpBltParams& pass) const {
    const EMediaFormat format = stream.surface.format;
    if (!FitsConstants(stream, pass.target.destinationRect))
        return std::nullopt;
    if (&stream == blt_.FindPrimary())
        return kVideoRole;
    if (stream.IsVideo() && !pass.Find(kSecondVideoRole))
        return kSecondVideoRole;
    if (stream.IsVideo() && format != YUY2)
        return std::nullopt;
    if (stream.number == 0 && format == X8R8G8B8 && stream.GetAlpha() >= 1 &&
        Covers(stream.destinationRect, blt_.GetTargetRect()))
        return kBackgroundRole;
    for (const uint32_t role : {kFirstSubStreamRole + 0, kFirstSubStreamRole + 1, +kGraphicsRole}) {
        if (!pass.Find(ELayerRole(role)) && (stream.IsGraphics() || role != kGraphicsRole))
            return ELayerRole(role);
    }
    return std::nullopt;
}

VpSurface CHdPasses::VpSetupTargetLayer() const {
    VpSurface target = blt_.GetTarget();
    target.sourceRect = target.destinationRect = Intersect(blt_.GetTargetRect(), target.sourceRect);
    target.colourWord = MakeColourWord(blt_.GetTargetMatrix(), false);
    return target;
}

VpSurface CHdPasses::VpSetupStreamLayer(const SHdStream& stream, ELayerRole role) const {
    VpSurface layer = stream.surface;
    layer.layerNumber = role;
    layer.name = stream.GetName();
    layer.decodeKind = GetDecodeKind(layer);
    layer.sourceRect = stream.sourceRect;
    layer.destinationRect = stream.destinationRect;
    layer.colourWord =
        MakeColourWord(GetTransferMatrix(stream.state->colourSpace), stream.HasExtendedGamut());
    layer.flags = GetFieldFlags(ChooseField(
        stream.GetSampleFormat(), stream.GetTime(), stream.GetTime(1), stream.GetTargetTime()));

    const EMediaFormat format = layer.format;
    if (IsPaletted(format)) {
        layer.flags |= kHasPalette;
        layer.palette = stream.state->palette.data();
        layer.paletteCount = CountPaletteEntries(format);
    }
    // No kernel blends with both kinds of alpha.
    layer.alpha = stream.GetAlpha();
    if (layer.alpha < 1)
        layer.flags |= kPlanarAlpha;
    else if (IsPaletted(format) || format == AYUV || format == A8R8G8B8)
        layer.flags |= kPixelAlpha;
    if (const std::optional<SLumaKey> key = stream.GetLumaKey()) {
        layer.flags |= kLumaKey;
        layer.lumaKeyLow = key->low;
        layer.lumaKeyHigh = key->high;
    }
    return layer;
}

void CHdPasses::SetVideoFilters(
    const SHdStream& stream, VpSurface& layer, VpBltParams& pass) const {
    const auto add = [&](uint32_t flag, bool isWanted) { layer.flags |= isWanted ? flag : 0; };
    if (const MediaOsSurface past = stream.GetNeighbour(-1); past.IsLive())
        pass.previous.emplace(past).name = stream.GetName(-1);
    add(kProcAmp, stream.GetProcAmp(settings_).has_value());
    add(kFilmMode, settings_.EnableFMD);
    add(kSingleField, layer.Has(kInterlaced) && stream.state->GetRate() == EHdOutputRate::Half);
    add(kDenoise, stream.state->GetLevel(EHdFilter::Noise) > 0 ||
                      (settings_.NoiseReductionEnabledAlways &&
                          (settings_.NoiseReductionAutoDetectEnabledAlways ||
                              settings_.NoiseReductionFactor > 0)));
    layer.sharpness = std::clamp(stream.state->GetLevel(EHdFilter::Edges), 0, kHighestDetailLevel);
    add(kSharpness, layer.sharpness > 0);
}

} // namespace Media
