#include "media/vp/composition/layer_setup.h"

#include <algorithm>
#include <cstring>

#include "media/hw/common/rectangles.h"
#include "media/hw/common/saturate.h"
#include "media/vp/vp_colours.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum VpSurface::EFlag;

// Entries of the binding table: by the layers drawn before, or for the older kernels by role.
constexpr uint32_t kEntriesOfLayer = 3;
constexpr uint32_t kTargetEntry = 24;
constexpr uint32_t kOlderEntries[kRoleCount] = {25, 1, 26, 29, 33, 0, 0, 31};
constexpr uint32_t kOlderTargetEntry = 7;

constexpr uint32_t kLumaSampler = 1;
constexpr uint32_t kChromaSampler = 2;
constexpr uint32_t kScalerSampler = 4;

constexpr uint32_t kMediaStateRetries = 3;

ScalerSamplerState MakeScalerSampler(uint32_t generation, const VpSurface& layer) {
    ScalerSamplerState state(generation);
    const bool isUnscaled = GetWidth(layer.sourceRect) == GetWidth(layer.destinationRect) &&
                            GetHeight(layer.sourceRect) == GetHeight(layer.destinationRect);
    if (generation < Dovr3D::kGeneration7)
        state.Set(state.kBypassesScaler, isUnscaled);
    if (!layer.Has(kSharpness))
        return state;
    if (generation == Dovr3D::kGeneration6 && layer.device->IsSet(EAdapterFlag::MappedSharpness))
        state.SetDetailStrengthWithEdge(layer.sharpness);
    else
        state.SetSharpness(generation, layer.sharpness);
    return state;
}

// Luma alone and studio RGB don't occur here.
EColourConversion GetConversion(EColourSpace from, EColourSpace to) {
    return MediaHw_GetColorConversionMode(from, to).value_or(EColourConversion::Copy);
}

} // namespace

CLayerSetup::CLayerSetup(const VpRenderTable& table, MediaPipelineRecord& pipeline,
    const VpBltParams& blt, SBufferPlacement placement)
    : table_(table), pipeline_(pipeline), blt_(blt), placement_(placement),
      bindingTable_(pipeline.bindingTables.AllocateBindingTable()), filters_(table) {
    samplers_.fill(GetDefaultSamplerState(table.generation));
    grid_.area = blt.target.destinationRect;
    grid_.blockHeight = GetKernelParameters(table).blockHeight;
    // Where no layer is drawn, the fill takes the first one's place.
    grid_.layers[0] = grid_.area;
}

bool CLayerSetup::SetupLayer(VpSurface& layer) {
    if (layer.Has(kColourFill))
        return filters_.Add(layer);
    if (layer.Has(kLumaKey) || layer.alpha >= 1)
        layer.flags &= ~kPlanarAlpha;
    const RECT clip = Intersect(layer.destinationRect, grid_.area);
    if (IsEmpty(clip) || IsEmpty(layer.sourceRect) ||
        (layer.Has(kPlanarAlpha) && !(layer.alpha > 0)))
        return true;
    if (!filters_.Add(layer) || !Bind(layer))
        return false;

    SetSamplers(layer);
    Place(layer);
    if (layer.Has(kLumaKey)) {
        constants_.lumaKeyLow = layer.lumaKeyLow;
        constants_.lumaKeyHigh = layer.lumaKeyHigh;
    }
    // The faintest must not come out as opaque.
    if (drawnCount_ > 0 && layer.Has(kPlanarAlpha))
        constants_.alphas[drawnCount_ - 1] =
            std::max<uint8_t>(SaturateTo<uint8_t>(layer.alpha * 256), 1);
    grid_.layers[drawnCount_] = clip;
    drawn_[drawnCount_++] = &layer;
    return true;
}

bool CLayerSetup::Bind(VpSurface& layer) {
    // It is loaded once the kernel's colour space is known.
    if (layer.Has(kHasPalette) &&
        (layer.paletteSlot = pipeline_.LoadPalette({{layer.palette, layer.paletteCount}},
             EColourConversion::Copy, CSamplerTables::kReservePalette)) < 0)
        return false;
    const uint32_t entry =
        table_.HasOlderKernels() ? kOlderEntries[layer.layerNumber] : drawnCount_ * kEntriesOfLayer;
    if (layer.Has(kAdaptiveScaling))
        return VpBindSurface(pipeline_.bindingTables, layer, bindingTable_, entry) >= 0;
    return VpBindSurfacePlanes(pipeline_.bindingTables, layer, bindingTable_, entry,
               GetMemoryControl(placement_.cachesSources)) >= 0;
}

bool CLayerSetup::SetupRenderTarget() {
    const EMediaFormat format = blt_.target.format;
    constants_.targetOrder = MediaHw_GetPlaneOrder(format).value_or(SPackedOrder{});
    constants_.targetAlpha = format == EMediaFormat::A8R8G8B8 ? 255 : 0;
    VpSurface target = blt_.target;
    // The kernel writes blocks of words, which the end of the state cuts off.
    target.flags = kRenderTarget | kWidthInWords;
    target.sourceRect = grid_.area;
    return VpBindSurfacePlanes(pipeline_.bindingTables, target, bindingTable_,
               table_.HasOlderKernels() ? kOlderTargetEntry : kTargetEntry,
               GetMemoryControl(placement_.cachesTarget)) >= 0;
}

uint32_t CLayerSetup::GetMemoryControl(bool isCached) const {
    constexpr uint32_t kLastLevelCache = 2;
    return isCached && table_.generation == Dovr3D::kGeneration6 ? kLastLevelCache : 0;
}

void CLayerSetup::SetSamplers(const VpSurface& layer) {
    if (layer.Has(kAdaptiveScaling)) {
        scaled_ = &layer;
        const ScalerSamplerState state = MakeScalerSampler(table_.generation, layer);
        std::ranges::copy(BytesOfRecord(state).first(state.GetSize(table_.generation)),
            std::as_writable_bytes(std::span(samplers_).subspan(kScalerSampler)).begin());
        return;
    }
    samplers_[kLumaSampler].Set(kSamplerIsOff, false);
    if (HasTwoPlanes(layer.format) || HasThreePlanes(layer.format))
        samplers_[kChromaSampler].Set(kSamplerIsOff, false);
}

// The ordinary sampler sees a surface that ends with the source rectangle, and of two fields one.
void CLayerSetup::Place(const VpSurface& layer) {
    constexpr float kBias = 1.0f / 64;
    const RECT& source = layer.sourceRect;
    const RECT& destination = layer.destinationRect;
    const bool isAdaptive = layer.Has(kAdaptiveScaling);
    const bool isHalved = layer.Has(kInterleavedFields);
    const float width = isAdaptive ? layer.width : source.right;
    const float height =
        isAdaptive ? layer.height : std::max(source.bottom / (isHalved ? 2 : 1), 1);
    const float rows = isHalved ? 0.5f : 1;
    const float centre = isAdaptive ? 0 : 0.5f;
    const float fieldOffset = !layer.Has(kInterlaced)   ? 0
                              : layer.Has(kBottomField) ? -0.25f
                                                        : 0.25f;

    const float stepX = float(GetWidth(source)) / GetWidth(destination);
    const float stepY = GetHeight(source) * rows / GetHeight(destination);
    constants_.horizontalSteps[drawnCount_] = stepX / width;
    constants_.verticalSteps[drawnCount_] = stepY / height;
    constants_.horizontalOrigins[drawnCount_] =
        (source.left + kBias - (destination.left - centre) * stepX) / width;
    constants_.verticalOrigins[drawnCount_] =
        (source.top * rows + kBias + fieldOffset - (destination.top - centre) * stepY) / height;
}

// A palette is converted into the space in which the kernel takes it, the background into the
// target's.
bool CLayerSetup::SetColours(const SPreparedLayers& prepared) {
    if (const MediaCscEntry* conversion = prepared.FindConversion(0))
        constants_.coefficients = conversion->coefficients;
    const uint32_t background = blt_.targetBackground.value_or(VpAyuv16ToArgb8(blt_.background,
        GetConversion(EColourSpace::Bt709, prepared.GetLayers().back().colourSpace)));
    std::memcpy(constants_.background, &background, sizeof background);

    for (uint32_t index = 0; index < drawnCount_; ++index) {
        const VpSurface& layer = *drawn_[index];
        if (!layer.Has(kHasPalette))
            continue;
        const bool hasAlpha = layer.format == EMediaFormat::P8;
        const EColourSpace space =
            hasAlpha && blt_.isHighDefinition ? EColourSpace::Rgb : GetColourSpace(layer);
        if (pipeline_.LoadPalette({{layer.palette, layer.paletteCount}, hasAlpha},
                GetConversion(space, prepared.layers[index].colourSpace), layer.paletteSlot) < 0)
            return false;
    }
    return true;
}

void CLayerSetup::FinishSteps() {
    if (table_.HasOlderKernels()) {
        grid_.positions = {constants_.horizontalOrigins, constants_.verticalOrigins,
            constants_.horizontalSteps, constants_.verticalSteps};
    }
    constants_.variant =
        table_.HasOlderKernels() ? constants_.kStretchedVariant : constants_.kPlainVariant;
    const float first = constants_.horizontalSteps[0];
    grid_.firstStep = first > 0 ? first : 1;
    for (uint32_t index = 0; index < drawnCount_; ++index) {
        constants_.horizontalSteps[index] /= grid_.firstStep;
        constants_.verticalSteps[index] /= grid_.firstStep;
    }
}

bool CLayerSetup::SetupKernelState(MediaKernelEntry& kernel, const AvsState* scaler) {
    constexpr uint32_t kRegisterBytes = 32;
    MediaStateHeap& heap = pipeline_.heap;
    if (!SetColours(kernel.prepared) || !heap.AssignMediaState(kMediaStateRetries))
        return false;
    FinishSteps();

    const SKernelParameters parameters = GetKernelParameters(table_);
    const int32_t entry = heap.LoadKernel(parameters, kernel);
    const int32_t constants = heap.AddCurbeData(
        BytesOfRecord(constants_).first(parameters.constantLength * kRegisterBytes));
    if (entry < 0 || constants < 0)
        return false;
    const int32_t descriptor = heap.AssignKernelDescriptor(
        entry, constants, pipeline_.bindingTables.GetTableOffset(bindingTable_));
    grid_.descriptor = descriptor;
    return descriptor >= 0 && heap.WriteSamplers(descriptor, 0, BytesOfRecord(samplers_)) &&
           (!scaler || (heap.WriteScaler(0, BytesOfRecord(*scaler)) &&
                           heap.PointSamplerToScaler(descriptor, kScalerSampler, 0)));
}

} // namespace Media
