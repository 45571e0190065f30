/*
 * Translates a client's samples into the layers of a render request. VpBuildRenderParams gives
 * each kind it takes a fixed slot: 0 for the background, 1 for the video, 2 for the second video,
 * 3 and 4 for sub-streams and 7 for graphics. MakeLayer fills a layer from a sample and the caps
 * of its stream. The video's layer points to reference_, so the object must outlive the rendering.
 */
#include "media/vp/sub_device/request_layers.h"

#include "media/vp/vp_colours.h"
#include "platform/results.h"

namespace Media {

namespace {

constexpr uint32_t kPrimarySlot = 1;

VpLayer MakeLayer(const SClientBlt& blt, ELayerKind kind, const VpSample& given) {
    SLayerSample sample(blt.surfaces.Find(given.surface));
    sample.sourceRect = given.sourceRect;
    sample.destinationRect = given.destinationRect;
    sample.start = given.start;
    sample.end = given.end;
    sample.format = given.format;
    sample.palette = given.palette;
    sample.planarAlpha = given.planarAlpha;
    sample.hasAlternateAlpha = given.flags & given.kAlternateAlpha;
    sample.hasExtendedGamut = given.flags & given.kExtendedGamut;
    const VpStreamCaps& caps = blt.caps.GetStream(given.kind);
    SStreamFeatures features = caps.GetFeatures();
    // Luma keying takes the place of the stream's other features, and it must be settled before
    // VpFillLayer, which takes the features. An RGB surface keeps the features and gets no key.
    if (features.lumaKey && given.flags & given.kLumaKey && !IsRgb(sample.surface.format)) {
        sample.lumaKey = {uint16_t(given.lumaKeyLow), uint16_t(given.lumaKeyHigh)};
        features = {.lumaKey = true};
    }
    VpLayer layer = VpFillLayer(kind, sample, blt.request.targetTime, features);
    if (!(caps.deinterlace & caps.kFields))
        ShowBothFields(layer);
    // The palettes of the sub-device's clients are in YUV.
    if (layer.format == EMediaFormat::P8) {
        // A transfer matrix other than Bt601 counts as Bt709, an unset one too.
        layer.colourSpace = layer.colours.colourSpace =
            GetTransferMatrix(given.format) == ETransferMatrix::Bt601 ? EColourSpace::Bt601
                                                                      : EColourSpace::Bt709;
    }
    return layer;
}

} // namespace

VpLayer* CRequestLayers::GetVideo() {
    return params_.layers[kPrimarySlot] ? &*params_.layers[kPrimarySlot] : nullptr;
}

// Nothing is seen behind a video that covers the target.
void CRequestLayers::AddBackground(const SClientBlt& blt) {
    const RECT& area = blt.request.targetRect;
    const VpLayer* video = GetVideo();
    // The rectangles must be equal; a video that reaches beyond the target doesn't count as
    // covering it. The reset also drops a background that came as a sample.
    if (video && !IsEmpty(video->sourceRect) && video->destinationRect == area)
        return params_.layers[0].reset();
    SLayerSample sample(blt.surfaces.Find(blt.request.secondTarget));
    sample.destinationRect = area;
    const D3DDDIFORMAT format = MediaOs_ConvertFormatToFourcc(sample.surface.format);
    // The second target replaces a background sample. If its format isn't accepted, slot 0 keeps
    // what the samples put there.
    if (blt.caps.Accepts(EStreamKind::Background, format))
        params_.layers[0] = VpFillLayer(ELayerKind::Background, sample);
}

HRESULT CRequestLayers::VpBuildRenderParams(const SClientBlt& blt) {
    constexpr uint32_t kSecondVideoSlot = 2, kFirstSubStreamSlot = 3, kGraphicsSlot = 7;
    constexpr uint32_t kMostSubStreams = 2;
    params_.target =
        VpFillTargetLayer(blt.surfaces.Find(blt.request.target), blt.request.targetRect);
    // The client's colour has 16 bits a component, of which the upper 8 stay: 0x8000 becomes 0x80.
    params_.background = {GetHighBytes(blt.request.background)};

    bool areAllKnown = params_.target.IsLive();
    uint32_t subStreamCount = 0;
    for (const VpSample& sample : blt.samples) {
        const auto add = [&](uint32_t slot, ELayerKind kind) {
            // A surface that isn't live doesn't stop the loop; it shows in the result at the end.
            areAllKnown &= params_.layers[slot].emplace(MakeLayer(blt, kind, sample)).IsLive();
        };
        // Compares addresses, so blt.video must point into blt.samples, or slot 1 stays empty.
        // Other samples of kind Video get no layer.
        if (&sample == blt.video)
            add(kPrimarySlot, ELayerKind::Primary);
        else if (sample.kind == EStreamKind::Background)
            add(0, ELayerKind::Background);
        else if (sample.kind == EStreamKind::SecondVideo && sample.start <= sample.end)
            add(kSecondVideoSlot, ELayerKind::SubStream);
        else if (sample.kind == EStreamKind::SubStream && subStreamCount < kMostSubStreams)
            add(kFirstSubStreamSlot + subStreamCount++, ELayerKind::SubStream);
        else if (sample.kind == EStreamKind::Graphics)
            add(kGraphicsSlot, ELayerKind::SubStream);
    }
    AddBackground(blt);
    if (VpLayer* video = GetVideo(); video && blt.previous) {
        reference_ = MakeLayer(blt, ELayerKind::Reference, *blt.previous);
        video->names.before = reference_.names.frame;
        video->reference = &reference_;
        areAllKnown &= reference_.IsLive();
    }
    return areAllKnown ? S_OK : E_FAIL;
}

} // namespace Media
