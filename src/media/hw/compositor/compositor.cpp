#include "media/hw/compositor/compositor.h"

#include "media/hw/common/rectangles.h"
#include "media/hw/compositor/phase_setup.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EMediaFormat;

bool IsVisible(const VpLayer& layer, const MediaCompositorPhase& phase) {
    const bool isClear = layer.blend.mode == EBlendMode::ConstantAlpha && !(layer.blend.alpha > 0);
    return !isClear && !IsEmpty(GetDrawnRect(phase, layer));
}

// Whether the layers are best blended in RGB. The exact space doesn't matter here: a phase tells in
// which one it has written.
bool BlendsInRgb(std::span<const VpLayer* const> layers, const VpLayer& target) {
    std::array<MediaKernelLayer, VpRenderParams::kLayerCount> described;
    for (uint32_t index = 0; const VpLayer* layer : layers) {
        if (IsExtendedSpace(layer->colourSpace) && !IsRgb(target.format))
            return false;
        described[index++] = {.kind = layer->kind == ELayerKind::Primary
                                          ? EKernelLayerKind::MainVideo
                                          : EKernelLayerKind::SubStream,
            .colourSpace = IsPaletted(layer->format) ? EColourSpace::None : layer->colourSpace,
            .procAmp = layer->procAmp ? 0 : -1};
    }
    const EColourSpace family = ChooseCheapestFamily(described);
    return IsRgbSpace(
        family == EColourSpace::None && !layers.empty() ? layers[0]->colourSpace : family);
}

void NoteResults(const VpLayer& primary, SRenderResults& results) {
    results.scalingMode = primary.scalingMode;
    results.wasSharpened = primary.sharpness.has_value();
    results.wasStretched = primary.stretch.has_value();
    results.wasScaledByFields = primary.isScaledByFields;
}

} // namespace

MediaCompositor::MediaCompositor(MediaHwInterface& hw, MediaKernelLibrary& library)
    : hw_(hw), library_(library) {
    library_.SetProcAmpTable({&procAmp_, 1});
}

void MediaCompositor::AdaptLayer(VpLayer& layer, bool isConstricted) const {
    constexpr float kSmallestAdaptiveScale = 0.0625f;
    // Formats that only still pictures have may be sampled from any pixel on.
    if (layer.format < Planar422H || layer.format > Planar411)
        AlignToChroma(layer.sourceRect, layer.format);
    const float least =
        std::min(float(GetWidth(layer.destinationRect)) / GetWidth(layer.sourceRect),
            float(GetHeight(layer.destinationRect)) / GetHeight(layer.sourceRect));
    const bool wouldLoseKey =
        layer.lumaKey && hw_.GetDevice().IsSet(EAdapterFlag::NoScalerWithLumaKey);
    // The scaler takes whole frames: the media form can't leave out every second row.
    const bool isAdaptive = layer.scalingMode == EScalingMode::Adaptive && !isConstricted &&
                            least > kSmallestAdaptiveScale && !layer.isScaledByFields &&
                            layer.frameKind == EFrameKind::Progressive && !wouldLoseKey &&
                            !layer.yPlane.IsInsideTile() &&
                            !GetMediaPlanes(layer.format, hw_.GetGeneration()).empty();
    if (!isAdaptive)
        layer.scalingMode = EScalingMode::Bilinear;
    if (!isAdaptive || !(layer.sharpness > 0.0f))
        layer.sharpness.reset();
    if (layer.kind != ELayerKind::Primary || isConstricted ||
        !IsWorthStretching(layer.sourceRect, layer.destinationRect))
        layer.stretch.reset();
    if (layer.blend.mode == EBlendMode::ConstantAlpha && layer.blend.alpha >= 1)
        layer.blend = {};
}

HRESULT MediaCompositor::Render(
    VpRenderParams& request, const SExternalAvsTables* externalTables, SRenderResults& results) {
    VpLayer& target = request.target;
    target.destinationRect = Intersect(target.destinationRect, GetWhole(target));
    externalTables_ = externalTables;
    batches_.BeginFrame();
    hw_.EnableCacheConfig(false);

    VpLayer drawnInto = target;
    MediaCompositorPhase first{.area = target.destinationRect,
        .target = &drawnInto,
        .background = request.background,
        .targetAlpha = request.targetAlpha};
    if (const std::optional<SSurfaceSize>& size = request.constriction) {
        constexpr uint32_t kLargest = 16384;
        drawnInto.destinationRect = {
            0, 0, LONG(std::min(size->width, kLargest)), LONG(std::min(size->height, kLargest))};
        first.isConstricted = true;
    }

    std::array<const VpLayer*, VpRenderParams::kLayerCount> layers;
    uint32_t count = 0;
    for (std::optional<VpLayer>& layer : request.layers) {
        if (!layer || !IsVisible(*layer, first))
            continue;
        AdaptLayer(*layer, first.isConstricted);
        // A kernel stretches its first layer alone.
        if (count > 0)
            layer->stretch.reset();
        if (layer->kind == ELayerKind::Primary)
            NoteResults(*layer, results);
        layers[count++] = &*layer;
    }
    const bool draws = (count > 0 || request.background) && !IsEmpty(first.area) &&
                       !IsEmpty(drawnInto.destinationRect);
    const HRESULT result = draws ? RenderLayers(request, {layers.data(), count}, first) : S_OK;
    return result >= 0 && request.statusId ? status_.Write(hw_, *request.statusId) : result;
}

HRESULT MediaCompositor::RenderLayers(
    const VpRenderParams& request, Layers layers, MediaCompositorPhase phase) {
    const MediaCompositorPhase later{
        .area = phase.area, .isConstricted = phase.isConstricted, .targetAlpha = phase.targetAlpha};
    VpLayer intermediate = *phase.target;
    // The intermediate surface as a source for later phases; it covers the whole area.
    VpLayer soFar;
    EColourSpace written;
    for (Layers rest = layers;;) {
        while (!rest.empty() && phase.Add(*rest[0]))
            rest = rest.subspan(1);
        if (rest.empty() && !phase.isConstricted) {
            phase.target = &request.target;
            return RenderPhase(phase, request.client, written);
        }
        HRESULT result = soFar.IsLive() ? S_OK : PrepareIntermediate(request, layers, intermediate);
        phase.target = &intermediate;
        if (result < 0 || (result = RenderPhase(phase, request.client, written)) < 0)
            return result;

        soFar = VpLayer(intermediate_);
        soFar.kind = ELayerKind::Primary;
        soFar.colourSpace = written;
        soFar.sourceRect = intermediate.destinationRect;
        soFar.destinationRect = later.area;
        phase = later;
        phase.isConstricted &= !rest.empty();
        phase.Add(soFar);
    }
}

HRESULT MediaCompositor::PrepareIntermediate(
    const VpRenderParams& request, Layers layers, VpLayer& intermediate) {
    constexpr uint32_t kGranule = 128;
    const RECT& rect = intermediate.destinationRect;
    const uint32_t width = request.constriction ? rect.right : request.target.width;
    const uint32_t height = request.constriction ? rect.bottom : request.target.height;
    if (intermediate_.width < width || intermediate_.height < height) {
        const auto grow = [](uint32_t old, uint32_t size) {
            return (std::max(old, size) + kGranule - 1) / kGranule * kGranule;
        };
        const HRESULT result =
            intermediate_.Create(hw_.GetDevice(), A8R8G8B8, grow(intermediate_.width, width),
                grow(intermediate_.height, height), kVideoTargetFlags);
        if (result < 0)
            return result;
    }
    // A8R8G8B8 and AYUV both have four bytes in a pixel, so the same memory serves for either.
    intermediate_.format = BlendsInRgb(layers, request.target) ? A8R8G8B8 : AYUV;
    intermediate.SetMemory(intermediate_);
    return S_OK;
}

HRESULT MediaCompositor::RenderPhase(
    const MediaCompositorPhase& phase, ERenderClient client, EColourSpace& written) {
    constexpr uint32_t kTagOfPrimary = 15;
    const bool hasPrimary = std::ranges::any_of(
        phase.GetLayers(), [](const VpLayer* layer) { return layer->kind == ELayerKind::Primary; });
    hw_.GetDevice().workloadTag.submissionCount = 0;
    hw_.GetOsInterface().SetStatusWord(
        uint32_t(client), phase.layerCount + (hasPrimary ? kTagOfPrimary : 0));

    if (std::optional<MediaProcAmpParams> wanted = phase.procAmp) {
        wanted->version = procAmp_.version;
        if (*wanted != procAmp_)
            wanted->version = procAmp_.version % INT32_MAX + 1;
        procAmp_ = *wanted;
    }

    CPhaseSetup setup(hw_, phase, scalerTables_, externalTables_);
    if (const HRESULT result = setup.BindSurfaces(); result < 0)
        return result;
    MediaKernelEntry* kernel = library_.GetKernel(setup.GetKernelLayers());
    if (!kernel || setup.LoadKernelState(*kernel) < 0)
        return E_FAIL;
    written = kernel->prepared.GetLayers().back().colourSpace;

    const SBlockObjects& objects = setup.GetObjects();
    CBatchBuffer* batch = batches_.Get(hw_.GetDevice(), hw_.GetStateHeap(), objects,
        objects.GetSize(hw_), [&](CBatchBuffer& empty) { objects.Write(empty, hw_); });
    return batch ? hw_.SubmitMediaCommands(batch) : E_FAIL;
}

} // namespace Media
