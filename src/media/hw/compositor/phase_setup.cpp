#include "media/hw/compositor/phase_setup.h"

#include "media/hw/common/block_coverage.h"
#include "media/hw/common/rectangles.h"
#include "media/hw/common/saturate.h"
#include "media/hw/kernels/layer_preparation.h"
#include "platform/results.h"

namespace Media {

namespace {

using enum EMediaFormat;

// Video alone that goes straight to the screen needs no more threads than these. 0 stands for all.
uint32_t CountThreadsForLoneVideo(uint32_t generation) {
    constexpr uint32_t kThreads[] = {48, 30, 0, 320};
    return kThreads[generation - Dovr3D::kGeneration5_75];
}

float GetScaleX(const MediaCompositorPhase& phase) {
    return float(GetWidth(phase.area)) / GetWidth(phase.target->destinationRect);
}
float GetScaleY(const MediaCompositorPhase& phase) {
    return float(GetHeight(phase.area)) / GetHeight(phase.target->destinationRect);
}

EKernelBlend GetKernelBlend(const VpLayer& layer) {
    switch (layer.blend.mode) {
    case EBlendMode::PixelAlpha:
        return GetPixelAlphaBlend(layer.format);
    case EBlendMode::AlternateAlpha:
        return EKernelBlend::AlternateAlpha;
    case EBlendMode::ConstantAlpha:
        return EKernelBlend::ConstantAlpha;
    default:
        return EKernelBlend::Opaque;
    }
}

} // namespace

RECT GetDrawnRect(const MediaCompositorPhase& phase, const VpLayer& layer) {
    const RECT rect = Intersect(layer.destinationRect, phase.area);
    if (!phase.isConstricted || IsEmpty(rect))
        return rect;
    const RECT& small = phase.target->destinationRect;
    const auto x = [&](int64_t edge) {
        return LONG((edge - phase.area.left) * small.right / GetWidth(phase.area));
    };
    const auto y = [&](int64_t edge) {
        return LONG((edge - phase.area.top) * small.bottom / GetHeight(phase.area));
    };
    return {x(rect.left), y(rect.top), x(rect.right), y(rect.bottom)};
}

float CPhaseSetup::GetReductionX(const VpLayer& layer) const {
    return GetWidth(layer.sourceRect) * GetScaleX(phase_) / GetWidth(layer.destinationRect);
}

float CPhaseSetup::GetReductionY(const VpLayer& layer) const {
    return GetHeight(layer.sourceRect) * GetScaleY(phase_) / GetHeight(layer.destinationRect);
}

HRESULT CPhaseSetup::BindSurfaces() {
    if (!hw_.AssignMediaState() || (table_ = hw_.AllocBindingTable()) < 0)
        return E_FAIL;
    objects_.target = phase_.target->destinationRect;
    const auto needsFilter = [this](const VpLayer* layer) {
        return layer->scalingMode != EScalingMode::Adaptive && !IsExact(*layer);
    };
    if (std::ranges::any_of(phase_.GetLayers(), needsFilter))
        plainSampler_ = ELayerSampler::Bilinear;
    for (const VpLayer* layer : phase_.GetLayers()) {
        if (const HRESULT result = AddLayer(*layer); result < 0)
            return result;
    }
    kernelLayers_[objects_.layerCount] = DescribeTarget();
    return hw_.BindSurface(*phase_.target,
        {.isWritten = true, .isInWords = true, .extent = ESurfaceExtent::Destination}, table_,
        kCompositionTargetEntry);
}

HRESULT CPhaseSetup::AddLayer(const VpLayer& layer) {
    const uint32_t index = objects_.layerCount;
    SSurfacePlanes planes;
    if (const HRESULT result = BindLayer(layer, planes); result < 0)
        return result;
    if (layer.stretch) {
        objects_.stretch = {
            MediaHw_SetupNonLinearScaling(layer.sourceRect, layer.destinationRect, *layer.stretch),
            std::max(layer.destinationRect.left, -0x10000),
            float(GetWidth(layer.sourceRect)) / planes[0].description.width};
    }
    SetSamplers(layer, planes);
    PlaceLayer(layer, planes);

    if (layer.lumaKey) {
        constants_.lumaKeyLow = layer.lumaKey->low;
        constants_.lumaKeyHigh = layer.lumaKey->high;
    }
    if (layer.blend.mode == EBlendMode::ConstantAlpha)
        constants_.SetAlpha(index, layer.blend.alpha);
    kernelLayers_[index] = DescribeLayer(layer);
    if (layer.kind == ELayerKind::Primary)
        mainSpace_ = kernelLayers_[index].colourSpace;
    objects_.layers[objects_.layerCount++] = GetDrawnRect(phase_, layer);
    return S_OK;
}

HRESULT CPhaseSetup::BindLayer(const VpLayer& layer, SSurfacePlanes& planes) {
    SMediaSurface surface = layer;
    if (IsPaletted(layer.format)) {
        // The palette is loaded once the kernel's colour space is known; until then it is only
        // reserved.
        surface.palette = palettes_[objects_.layerCount] = hw_.GetSamplerTables().LoadPalette(
            {layer.colours.entries}, EColourConversion::Copy, CSamplerTables::kReservePalette);
    }
    const EKernelSampling sampling = GetSampling(layer);
    const bool isAdaptive = sampling == EKernelSampling::Adaptive;
    SSurfaceRequest request = {.isMediaForm = isAdaptive,
        .isField = layer.otherField || IsFieldOfFrame(layer.frameKind),
        .isBottomField =
            !layer.otherField && IsFieldOfFrame(layer.frameKind) && IsOddField(layer.frameKind),
        .keepsThreePlanes = isAdaptive,
        .keepsChromaPlane =
            sampling == EKernelSampling::Reducing || sampling == EKernelSampling::FieldsReducing,
        .siting = MediaHw_GetSamplingMode(layer.isScaledByFields, uint32_t(layer.frameKind))};
    HRESULT result =
        hw_.BindSurface(surface, request, table_, objects_.layerCount * kEntriesOfLayer, &planes);
    if (result < 0 || !layer.otherField)
        return result;
    SSurfacePlanes otherPlanes;
    request.isBottomField = true;
    result = hw_.BindSurface(*layer.otherField, request, table_, kOtherFieldEntry, &otherPlanes);
    return result < 0 || otherPlanes.count == planes.count ? result : E_FAIL;
}

// Whether each pixel of the layer is drawn as one pixel.
bool CPhaseSetup::IsExact(const VpLayer& layer) const {
    return GetReductionX(layer) == 1 && GetReductionY(layer) == 1 &&
           (layer.frameKind == EFrameKind::Progressive || layer.otherField);
}

// Chroma in planes of its own is widened by the bilinear sampler. Luma isn't softened with it, nor
// are RGB layers, which share the luma's sampler.
ELayerSampler CPhaseSetup::GetPlainSampler(const VpLayer& layer, EPlaneKind plane) const {
    const bool isWidened = plane >= EPlaneKind::FirstChroma && !layer.otherField &&
                           WidensChroma(layer.format, phase_.target->format);
    return isWidened ? ELayerSampler::Bilinear : plainSampler_;
}

void CPhaseSetup::SetSamplers(const VpLayer& layer, const SSurfacePlanes& planes) {
    const bool isUnscaled = GetReductionX(layer) == 1 && GetReductionY(layer) == 1;
    const bool widensChroma = WidensChroma(layer.format, phase_.target->format);
    for (const SSurfacePlane& plane : planes) {
        const bool isAdaptive = plane.description.isMediaForm;
        SamplerParameters& sampler = samplers_[GetPlaneSampler(plane.kind, isAdaptive)];
        if (isAdaptive) {
            const bool isSharpened = plane.kind < EPlaneKind::FirstChroma && layer.sharpness;
            sampler = SScalerSampler{
                .isFiltered = !isUnscaled || widensChroma || HasThreePlanes(layer.format),
                .sharpness = isSharpened ? SaturateTo<uint16_t>(*layer.sharpness) : 0u};
        } else {
            const ESamplerFilter filter =
                GetPlainSampler(layer, plane.kind) == ELayerSampler::Nearest
                    ? ESamplerFilter::Nearest
                    : ESamplerFilter::Linear;
            sampler = SPlainSampler{filter, filter};
        }
    }
    if (layer.scalingMode == EScalingMode::Adaptive) {
        avsState_ = scalerTables_.GetAvsState(layer.format, 1 / GetReductionX(layer),
            1 / GetReductionY(layer), externalTables_, widensChroma);
    }
}

void CPhaseSetup::PlaceLayer(const VpLayer& layer, const SSurfacePlanes& planes) {
    const SSurfaceDescription& plane = planes[0].description;
    const ELayerSampler sampler = plane.isMediaForm
                                      ? ELayerSampler::Adaptive
                                      : GetPlainSampler(layer, planes[planes.count - 1].kind);
    const uint32_t index = objects_.layerCount;
    const RECT& source = layer.sourceRect;
    const RECT& destination = layer.destinationRect;
    const bool isTrimmed = index == 0 && objects_.stretch;
    const float trimX = isTrimmed ? objects_.stretch->curve.horizontalTrim : 0;
    const float trimY = isTrimmed ? objects_.stretch->curve.verticalTrim : 0;
    constants_.PlaceLayer(
        index, {.sourceLeft = source.left + trimX / 2,
                   .sourceTop = source.top + trimY / 2,
                   .sourceWidth = GetWidth(source) - trimX,
                   .sourceHeight = GetHeight(source) - trimY,
                   .left = float(destination.left) - (phase_.isConstricted ? phase_.area.left : 0),
                   .top = float(destination.top) - (phase_.isConstricted ? phase_.area.top : 0),
                   .width = float(GetWidth(destination)),
                   .height = float(GetHeight(destination)),
                   .planeWidth = plane.width,
                   .planeHeight = plane.height,
                   .sampler = sampler,
                   .isSharpened = layer.sharpness.has_value(),
                   .isField = layer.frameKind != EFrameKind::Progressive,
                   .isHalfOfFrame = IsFieldOfFrame(layer.frameKind),
                   .isBottomField = IsOddField(layer.frameKind)});
    constants_.horizontalSteps[index] *= GetScaleX(phase_);
    constants_.verticalSteps[index] *= GetScaleY(phase_);
}

EKernelSampling CPhaseSetup::GetSampling(const VpLayer& layer) const {
    using enum EKernelSampling;
    if (layer.scalingMode == EScalingMode::Adaptive)
        return Adaptive;
    const EKernelSampling sampling = GetPlainSampling(
        GetReductionX(layer), GetReductionY(layer), IsFieldOfFrame(layer.frameKind));
    if (layer.otherField)
        return sampling == Reducing ? FieldsReducing : FieldsBilinear;
    return sampling;
}

MediaKernelLayer CPhaseSetup::DescribeLayer(const VpLayer& layer) const {
    return {.kind = EKernelLayerKind{int32_t(std::min(layer.kind, ELayerKind::Reference)) - 1},
        .format = layer.format,
        .colourSpace = IsPaletted(layer.format) ? EColourSpace::None
                       : IsRgb(layer.format)    ? EColourSpace::Rgb
                                                : layer.colourSpace,
        .sampling = GetSampling(layer),
        .fillsColour = objects_.layerCount == 0 && (layer.lumaKey || phase_.background),
        .hasLumaKey = layer.lumaKey.has_value(),
        .blend = GetKernelBlend(layer),
        .procAmp = layer.procAmp ? 0 : -1};
}

MediaKernelLayer CPhaseSetup::DescribeTarget() const {
    return DescribeKernelTarget(phase_.target->format, phase_.target->colourSpace,
        std::span(kernelLayers_).first(objects_.layerCount));
}

// A palette is converted into the space in which the kernel blends, the background into the
// target's.
bool CPhaseSetup::SetColours(const SPreparedLayers& prepared) {
    if (const MediaCscEntry* conversion = prepared.FindConversion(0))
        constants_.coefficients = conversion->coefficients;
    if (const std::optional<SBackground>& background = phase_.background) {
        const EColourSpace target = prepared.GetLayers().back().colourSpace;
        constants_.SetBackground(background->colour,
            background->isYuv ? GetBackgroundSpace(mainSpace_, target) : EColourSpace::Rgb, target);
    }
    for (uint32_t index = 0; index < objects_.layerCount; ++index) {
        const VpLayer& layer = *phase_.layers[index];
        if (IsPaletted(layer.format) &&
            hw_.GetSamplerTables().LoadPalette({layer.colours.entries, layer.colours.hasAlpha},
                GetCompositingConversion(layer.colours.colourSpace, prepared.internalSpace),
                palettes_[index]) < 0)
            return false;
    }
    return true;
}

void CPhaseSetup::FinishSteps() {
    objects_.firstStep = constants_.RelateSteps();
    constants_.isStretched = objects_.stretch.has_value();
    constants_.variant = objects_.stretch ? constants_.kStretchedVariant : constants_.kPlainVariant;
    if (!objects_.stretch)
        return;
    // The first layer was placed at the picture's own left edge. From there uneven steps lead to
    // the target's left edge, where the blocks begin.
    SBlockObjects::SStretch& stretch = *objects_.stretch;
    const int32_t left = objects_.target.left;
    stretch.origin = constants_.horizontalOrigins[0] + stretch.left * objects_.firstStep;
    if (stretch.left > left)
        stretch.origin -= (stretch.left - left) * stretch.GetStep(stretch.left);
    for (int32_t x = stretch.left; x < left; x += kBlockSize)
        stretch.origin += std::min(kBlockSize, left - x) * stretch.GetStep(x);
}

HRESULT CPhaseSetup::LoadKernelState(MediaKernelEntry& kernel) {
    if (!SetColours(kernel.prepared))
        return E_FAIL;
    constants_.SetTarget(phase_.target->format, phase_.targetAlpha.value_or(1));
    FinishSteps();

    const uint32_t generation = hw_.GetGeneration();
    const std::span constants =
        BytesOfRecord(constants_)
            .first(sizeof constants_ - (objects_.stretch ? sizeof(LayerFloats) : 0));
    const int32_t entry =
        hw_.GetStateHeap().LoadKernel(GetCompositingParameters(generation), kernel);
    const int32_t descriptor = hw_.AddInterfaceDescriptor(
        entry, table_, hw_.GetStateHeap().AddCurbeData(constants), constants.size());
    if (descriptor < 0 || hw_.SetupSamplerStates(descriptor, samplers_) < 0 ||
        (avsState_ && hw_.SetSamplerIndirectState(descriptor, 0, *avsState_) < 0))
        return E_FAIL;
    objects_.descriptor = descriptor;

    const bool isLoneVideo = objects_.layerCount == 1 &&
                             phase_.layers[0]->kind == ELayerKind::Primary &&
                             (phase_.target->isOverlay || phase_.target->isFlipChain);
    hw_.SetVfeParameters(0, isLoneVideo ? CountThreadsForLoneVideo(generation) : 0,
        constants.size(), objects_.GetInlineSize());
    return S_OK;
}

} // namespace Media
