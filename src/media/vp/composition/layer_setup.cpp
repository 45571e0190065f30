#include "media/vp/composition/layer_setup.h"

#include <algorithm>
#include <cstring>

#include "media/hw/common/rectangles.h"
#include "media/vp/vp_colours.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum VpSurface::EFlag;

// Where the older kernels find each kind of layer, and their target.
constexpr uint32_t kOlderEntries[kRoleCount] = {25, 1, 26, 29, 33, 0, 0, 31};
constexpr uint32_t kOlderTargetEntry = 7;

constexpr uint32_t kScalerSampler = GetPlaneSampler(EPlaneKind::Whole, true);

bool IsUnscaled(const VpSurface& layer) {
    return GetWidth(layer.sourceRect) == GetWidth(layer.destinationRect) &&
           GetHeight(layer.sourceRect) == GetHeight(layer.destinationRect);
}

} // namespace

CLayerSetup::CLayerSetup(const VpRenderTable& table, MediaPipelineRecord& pipeline,
    const VpBltParams& blt, SBufferPlacement placement)
    : table_(table), pipeline_(pipeline), blt_(blt), placement_(placement),
      bindingTable_(pipeline.bindingTables.AllocateBindingTable()), filters_(table) {
    samplers_.fill(GetDefaultSamplerState(table.generation));
    grid_.area = blt.target.destinationRect;
    grid_.blockHeight = GetKernelParameters(table).blockHeight;
    // Where no layer is drawn, the colour fill takes the first layer's place.
    grid_.layers[0] = grid_.area;
}

bool CLayerSetup::SetupLayer(VpSurface& layer) {
    if (layer.Has(kColourFill))
        return filters_.Add(layer);
    if (layer.alpha >= 1)
        layer.flags &= ~kPlanarAlpha;
    if (!IsSeen(layer, grid_.area))
        return true;
    const RECT clip = Intersect(layer.destinationRect, grid_.area);
    AlignToChroma(layer.sourceRect, layer.format);
    if (drawnCount_ == 0 && clip != grid_.area)
        filters_.FillFirst();
    if (!filters_.Add(layer) || !Bind(layer))
        return false;

    SetSamplers(layer);
    Place(layer);
    if (layer.Has(kLumaKey)) {
        constants_.lumaKeyLow = layer.lumaKeyLow;
        constants_.lumaKeyHigh = layer.lumaKeyHigh;
    }
    if (layer.Has(kPlanarAlpha))
        constants_.SetAlpha(drawnCount_, layer.alpha);
    grid_.layers[drawnCount_] = clip;
    drawn_[drawnCount_++] = &layer;
    return true;
}

bool CLayerSetup::Bind(VpSurface& layer) {
    // The palette is only reserved here. It is loaded once the kernel's colour space is known.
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
    constants_.SetTarget(blt_.target.format);
    VpSurface target = blt_.target;
    // The kernel writes blocks of words, which the end of the surface state cuts off.
    target.flags = kRenderTarget | kWidthInWords;
    target.sourceRect = grid_.area;
    return VpBindSurfacePlanes(pipeline_.bindingTables, target, bindingTable_,
               table_.HasOlderKernels() ? kOlderTargetEntry : kCompositionTargetEntry,
               GetMemoryControl(placement_.cachesTarget)) >= 0;
}

uint32_t CLayerSetup::GetMemoryControl(bool isCached) const {
    constexpr uint32_t kLastLevelCache = 2;
    return isCached && table_.generation == Dovr3D::kGeneration6 ? kLastLevelCache : 0;
}

void CLayerSetup::SetSamplers(const VpSurface& layer) {
    if (!layer.Has(kAdaptiveScaling)) {
        for (const SPlaneLayout& plane : GetPlainPlanes(layer.format, table_.generation))
            samplers_[GetPlaneSampler(plane.kind)].Set(SamplerState::kIsOff, false);
        return;
    }
    scaled_ = &layer;
    const ScalerSamplerState state(table_.generation,
        layer.device->IsSet(EAdapterFlag::MappedSharpness),
        {.isFiltered = !IsUnscaled(layer) || WidensChroma(layer.format, blt_.target.format),
            .sharpness = layer.Has(kSharpness) ? layer.sharpness : 0u});
    std::ranges::copy(BytesOfRecord(state).first(state.GetSize(table_.generation)),
        std::as_writable_bytes(std::span(samplers_).subspan(kScalerSampler)).begin());
}

// Where the surface has two fields, the sampler sees one.
void CLayerSetup::Place(const VpSurface& layer) {
    const RECT& source = layer.sourceRect;
    const RECT& destination = layer.destinationRect;
    const bool isAdaptive = layer.Has(kAdaptiveScaling);
    const bool isHalved = layer.Has(kInterleavedFields);
    const SSurfaceSize sampled = VpGetSampledSize(layer);
    constants_.PlaceLayer(
        drawnCount_, {.sourceLeft = float(source.left),
                         .sourceTop = float(source.top),
                         .sourceWidth = float(GetWidth(source)),
                         .sourceHeight = float(GetHeight(source)),
                         .left = float(destination.left),
                         .top = float(destination.top),
                         .width = float(GetWidth(destination)),
                         .height = float(GetHeight(destination)),
                         .planeWidth = sampled.width,
                         .planeHeight = std::max(sampled.height / (isHalved ? 2 : 1), 1u),
                         .sampler = isAdaptive ? ELayerSampler::Adaptive : ELayerSampler::Bilinear,
                         .isSharpened = isAdaptive && layer.Has(kSharpness),
                         .isField = layer.Has(kInterlaced),
                         .isHalfOfFrame = isHalved,
                         .isBottomField = layer.Has(kBottomField)});
}

// A palette is converted into the space in which the kernel takes it, the background into the
// target's space.
bool CLayerSetup::SetColours(const SPreparedLayers& prepared) {
    if (const MediaCscEntry* conversion = prepared.FindConversion(0))
        constants_.coefficients = conversion->coefficients;
    const EColourSpace target = prepared.GetLayers().back().colourSpace;
    if (blt_.rgbBackground)
        constants_.SetBackground(*blt_.rgbBackground, EColourSpace::Rgb, target);
    else
        constants_.SetBackground(GetHighBytes(blt_.background),
            GetBackgroundSpace(filters_.GetVideoSpace(), target), target);

    for (uint32_t index = 0; index < drawnCount_; ++index) {
        const VpSurface& layer = *drawn_[index];
        if (!layer.Has(kHasPalette))
            continue;
        const bool hasAlpha = layer.format == EMediaFormat::P8;
        const EColourSpace space =
            hasAlpha && blt_.isHighDefinition ? EColourSpace::Rgb : GetColourSpace(layer);
        if (pipeline_.LoadPalette({{layer.palette, layer.paletteCount}, hasAlpha},
                GetCompositingConversion(space, prepared.layers[index].colourSpace),
                layer.paletteSlot) < 0)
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
    grid_.firstStep = constants_.RelateSteps();
}

bool CLayerSetup::SetupKernelState(MediaKernelEntry& kernel, const AvsState* scaler) {
    constexpr uint32_t kRegisterBytes = 32;
    MediaStateHeap& heap = pipeline_.heap;
    if (!SetColours(kernel.prepared) || !heap.AssignMediaState())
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
