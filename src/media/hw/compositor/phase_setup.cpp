#include "media/hw/compositor/phase_setup.h"

#include "media/hw/common/rectangles.h"
#include "media/hw/common/saturate.h"
#include "media/hw/kernels/layer_preparation.h"
#include "platform/results.h"

namespace Media {

namespace {

using enum EMediaFormat;

// Entries of the binding table.
constexpr uint32_t kEntriesOfLayer = 3;
constexpr uint32_t kTargetEntry = 24;
constexpr uint32_t kOtherFieldEntry = 27;
// The scaler's samplers are four times as far apart as the others.
constexpr uint32_t kScalerSamplerStride = 4;
constexpr float kPixelCentre = 1.0f / 64;

SKernelParameters GetKernelParameters(uint32_t generation) {
    const uint32_t blocks = generation == Dovr3D::kGeneration5_75 ? 6
                            : generation == Dovr3D::kGeneration6  ? 4
                                                                  : 7;
    return {
        .registerBlocks = blocks, .bindingTableSize = 40, .samplerGroups = 3, .constantLength = 6};
}

// Video that goes straight to the screen needs no more. 0 stands for all.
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

bool IsInterleaved(EFrameKind kind) {
    return kind >= EFrameKind::EvenFirstEvenField && kind <= EFrameKind::OddFirstOddField;
}
bool IsOddField(EFrameKind kind) {
    return kind == EFrameKind::SingleOddField || kind == EFrameKind::EvenFirstOddField ||
           kind == EFrameKind::OddFirstOddField;
}

// In rows of the field.
float GetFieldOffset(EFrameKind kind) {
    if (kind == EFrameKind::Progressive || kind > EFrameKind::OddFirstOddField)
        return 0;
    return IsOddField(kind) ? -0.25f : 0.25f;
}

bool IsThreePlane420(EMediaFormat format) {
    return (format >= IMC1 && format <= IMC4) || (format >= I420 && format <= YVU9);
}

EKernelBlend GetKernelBlend(const VpLayer& layer) {
    switch (layer.blend.mode) {
    case EBlendMode::PixelAlpha:
        return layer.format == AI44 || layer.format == IA44 ? EKernelBlend::FourBitAlpha
                                                            : EKernelBlend::PixelAlpha;
    case EBlendMode::AlternateAlpha:
        return EKernelBlend::AlternateAlpha;
    case EBlendMode::ConstantAlpha:
        return EKernelBlend::ConstantAlpha;
    default:
        return EKernelBlend::Opaque;
    }
}

bool HasAlpha(EMediaFormat format) {
    return format == A8R8G8B8 || format == AYUV || format == EMediaFormat{11} || format == AI44 ||
           format == IA44 || format == A8P8 || format == A8;
}

// Luma alone goes with either standard.
EColourSpace GetFullSpace(EColourSpace space) {
    return IsYuvSpace(space) ? space : IsRgbSpace(space) ? EColourSpace::Rgb : EColourSpace::Bt601;
}

EColourConversion GetConversion(EColourSpace from, EColourSpace to) {
    return MediaHw_GetColorConversionMode(GetFullSpace(from), GetFullSpace(to))
        .value_or(EColourConversion::Copy);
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
    for (const VpLayer* layer : phase_.GetLayers()) {
        if (const HRESULT result = AddLayer(*layer); result < 0)
            return result;
    }
    kernelLayers_[objects_.layerCount] = DescribeTarget();
    return hw_.BindSurface(*phase_.target,
        {.isWritten = true,
            .isLumaInWords = true,
            .isChromaInWords = true,
            .extent = ESurfaceExtent::Destination},
        table_, kTargetEntry);
}

HRESULT CPhaseSetup::AddLayer(const VpLayer& layer) {
    const uint32_t index = objects_.layerCount;
    SSurfacePlanes planes;
    if (const HRESULT result = BindLayer(layer, planes); result < 0)
        return result;
    if (layer.stretch) {
        objects_.stretch = {
            MediaHw_SetupNonLinearScaling(layer.sourceRect, layer.destinationRect, *layer.stretch),
            std::max(layer.destinationRect.left, -0x10000)};
    }
    PlaceLayer(layer, planes[0].description, SetSamplers(layer, planes));

    if (layer.lumaKey) {
        constants_.lumaKeyLow = layer.lumaKey->low;
        constants_.lumaKeyHigh = layer.lumaKey->high;
    }
    if (index == 0) {
        const uint32_t width = planes[0].description.width;
        constants_.firstLayerControl = constants_.kHasWidth | width << constants_.kWidthShift |
                                       (layer.sharpness ? constants_.kSharpens : 0);
        constants_.fineStep = 1.0f / (width * 256);
        constants_.coarseStep = 5.0f / (width * 256);
    } else if (layer.blend.mode == EBlendMode::ConstantAlpha) {
        // The faintest must not come out as opaque.
        constants_.alphas[index - 1] =
            std::max<uint8_t>(SaturateTo<uint8_t>(layer.blend.alpha * 256), 1);
    }
    kernelLayers_[index] = DescribeLayer(layer);
    if (layer.kind == ELayerKind::Primary)
        mainSpace_ = kernelLayers_[index].colourSpace;
    objects_.layers[objects_.layerCount++] = GetDrawnRect(phase_, layer);
    return S_OK;
}

HRESULT CPhaseSetup::BindLayer(const VpLayer& layer, SSurfacePlanes& planes) {
    SMediaSurface surface = layer;
    if (IsPaletted(layer.format)) {
        // It is loaded once the kernel's colour space is known.
        surface.palette = palettes_[objects_.layerCount] = hw_.GetSamplerTables().LoadPalette(
            {layer.colours.entries}, EColourConversion::Copy, CSamplerTables::kReservePalette);
    }
    const bool isAdaptive = layer.scalingMode == EScalingMode::Adaptive;
    SSurfaceRequest request = {.isMediaForm = isAdaptive,
        .isField = layer.otherField || IsInterleaved(layer.frameKind),
        .isBottomField =
            !layer.otherField && IsInterleaved(layer.frameKind) && IsOddField(layer.frameKind),
        .keepsThreePlanes = isAdaptive,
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

CPhaseSetup::SSampleOffsets CPhaseSetup::SetSamplers(
    const VpLayer& layer, const SSurfacePlanes& planes) {
    const bool isUnscaled = GetReductionX(layer) == 1 && GetReductionY(layer) == 1;
    SSampleOffsets offsets;
    for (const SSurfacePlane& plane : planes) {
        const uint32_t number = std::max(uint32_t(plane.kind), 1u);
        if (plane.description.isMediaForm) {
            samplers_[number * kScalerSamplerStride] = SScalerSampler{
                .isFiltered = !isUnscaled || IsThreePlane420(layer.format),
                .sharpness = number == 1 ? SaturateTo<uint16_t>(layer.sharpness.value_or(0)) : 0u};
            continue;
        }
        // All layers share these samplers: one that needs filtering gets it for all.
        const auto* shared = std::get_if<SPlainSampler>(&samplers_[number]);
        const bool isExact = isUnscaled &&
                             (layer.frameKind == EFrameKind::Progressive || layer.otherField) &&
                             (!shared || shared->minFilter == ESamplerFilter::Nearest);
        const ESamplerFilter filter = isExact ? ESamplerFilter::Nearest : ESamplerFilter::Linear;
        samplers_[number] = SPlainSampler{filter, filter};
        offsets = {isExact ? 0 : 0.5f, kPixelCentre};
    }
    if (layer.scalingMode == EScalingMode::Adaptive) {
        avsState_ = scalerTables_.GetAvsState(
            layer.format, 1 / GetReductionX(layer), 1 / GetReductionY(layer), externalTables_);
    }
    return offsets;
}

void CPhaseSetup::PlaceLayer(
    const VpLayer& layer, const SSurfaceDescription& plane, SSampleOffsets offsets) {
    const uint32_t index = objects_.layerCount;
    const RECT& source = layer.sourceRect;
    const RECT& destination = layer.destinationRect;
    const bool isTrimmed = index == 0 && objects_.stretch;
    const float trimX = isTrimmed ? objects_.stretch->curve.horizontalTrim : 0;
    const float trimY = isTrimmed ? objects_.stretch->curve.verticalTrim : 0;
    const float rows = IsInterleaved(layer.frameKind) ? 0.5f : 1;
    const float stepX = (GetWidth(source) - trimX) / GetWidth(destination);
    const float stepY = (GetHeight(source) - trimY) * rows / GetHeight(destination);
    const float left = float(destination.left) - (phase_.isConstricted ? phase_.area.left : 0);
    const float top = float(destination.top) - (phase_.isConstricted ? phase_.area.top : 0);

    constants_.horizontalOrigins[index] =
        ((offsets.destination - left) * stepX + trimX / 2 + source.left + offsets.source) /
        plane.width;
    constants_.verticalOrigins[index] =
        ((offsets.destination - top) * stepY + (trimY / 2 + source.top) * rows + offsets.source +
            GetFieldOffset(layer.frameKind)) /
        plane.height;
    constants_.horizontalSteps[index] = stepX * GetScaleX(phase_) / plane.width;
    constants_.verticalSteps[index] = stepY * GetScaleY(phase_) / plane.height;
}

MediaKernelLayer CPhaseSetup::DescribeLayer(const VpLayer& layer) const {
    using enum EKernelSampling;
    const bool reduces =
        GetReductionX(layer) >= 3 || GetReductionY(layer) >= (layer.isScaledByFields ? 6 : 3);
    const EKernelSampling plain = layer.otherField ? (reduces ? FieldsReducing : FieldsBilinear)
                                                   : (reduces ? Reducing : Bilinear);
    return {.kind = EKernelLayerKind{int32_t(std::min(layer.kind, ELayerKind::Reference)) - 1},
        .format = layer.format,
        .colourSpace = IsPaletted(layer.format) ? EColourSpace::None
                       : IsRgb(layer.format)    ? EColourSpace::Rgb
                                                : layer.colourSpace,
        .sampling = layer.scalingMode == EScalingMode::Adaptive ? Adaptive : plain,
        .fillsColour = objects_.layerCount == 0 && (layer.lumaKey || phase_.background),
        .hasLumaKey = layer.lumaKey.has_value(),
        .blend = GetKernelBlend(layer),
        .procAmp = layer.procAmp ? 0 : -1};
}

// A target in YUV follows the main video; the search sees to that.
MediaKernelLayer CPhaseSetup::DescribeTarget() const {
    const VpLayer& target = *phase_.target;
    const bool getsAlpha = objects_.layerCount > 0 && HasAlpha(kernelLayers_[0].format);
    return {.kind = EKernelLayerKind::Target,
        .format = target.format == A8R8G8B8 && !getsAlpha ? X8R8G8B8 : target.format,
        .colourSpace = target.colourSpace,
        .fillsColour = objects_.layerCount == 0};
}

// A palette is converted into the space in which the kernel blends, the background into the
// target's.
bool CPhaseSetup::SetColours(const SPreparedLayers& prepared) {
    if (const MediaCscEntry* conversion = prepared.FindConversion(0))
        constants_.coefficients = conversion->coefficients;
    if (const std::optional<SBackground>& background = phase_.background) {
        const EColourSpace target = prepared.GetLayers().back().colourSpace;
        const EColourSpace yuv = IsYuvSpace(mainSpace_) ? mainSpace_
                                 : IsYuvSpace(target)   ? target
                                                        : EColourSpace::Bt601;
        const uint32_t colour = MediaHw_ConvertColor(
            background->colour, GetConversion(background->isYuv ? yuv : EColourSpace::Rgb, target));
        for (uint32_t place = 0; const uint32_t byte : {2, 1, 0, 3})
            constants_.background[place++] = colour >> 8 * byte;
    }
    for (uint32_t index = 0; index < objects_.layerCount; ++index) {
        const VpLayer& layer = *phase_.layers[index];
        if (IsPaletted(layer.format) &&
            hw_.GetSamplerTables().LoadPalette({layer.colours.entries, layer.colours.hasAlpha},
                GetConversion(layer.colours.colourSpace, prepared.internalSpace),
                palettes_[index]) < 0)
            return false;
    }
    return true;
}

// Unless the first layer brings alpha, the kernel writes this one.
void CPhaseSetup::SetTargetConstants() {
    const EMediaFormat format = phase_.target->format;
    if (const std::optional<SPackedOrder> order = MediaHw_GetPlaneOrder(format)) {
        constants_.targetOrder = *order;
    } else if (kernelLayers_[objects_.layerCount].format == X8R8G8B8) {
        const float alpha = format == A8R8G8B8 ? phase_.targetAlpha.value_or(1) : 1;
        constants_.targetAlpha = SaturateTo<uint8_t>(alpha * 255);
    }
}

void CPhaseSetup::FinishSteps() {
    const float first = constants_.horizontalSteps[0];
    objects_.firstStep = first > 0 ? first : 1;
    for (uint32_t index = 0; index < kLayersInPhase; ++index) {
        constants_.horizontalSteps[index] /= objects_.firstStep;
        constants_.verticalSteps[index] /= objects_.firstStep;
    }
    constants_.isStretched = objects_.stretch.has_value();
    constants_.variant = objects_.stretch ? constants_.kStretchedVariant : constants_.kPlainVariant;
    if (!objects_.stretch)
        return;
    objects_.stretch->steps = constants_.horizontalSteps;
    objects_.stretch->origins = constants_.horizontalOrigins;
    for (float& origin : objects_.stretch->origins)
        origin += float(objects_.target.left) / GetWidth(objects_.target);
}

HRESULT CPhaseSetup::LoadKernelState(MediaKernelEntry& kernel) {
    if (!SetColours(kernel.prepared))
        return E_FAIL;
    SetTargetConstants();
    FinishSteps();

    const uint32_t generation = hw_.GetGeneration();
    const std::span constants =
        BytesOfRecord(constants_)
            .first(sizeof constants_ - (objects_.stretch ? sizeof(LayerFloats) : 0));
    const int32_t entry = hw_.GetStateHeap().LoadKernel(GetKernelParameters(generation), kernel);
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
