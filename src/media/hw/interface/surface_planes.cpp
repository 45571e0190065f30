#include "media/hw/interface/surface_planes.h"

#include <algorithm>

#include "commands/hardware_formats.h"
#include "dovr3d/base/rounding.h"
#include "media/hw/common/sampler_tables.h"
#include "media/os/media_device.h"
#include "media/os/planar_offsets.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EMediaFormat;

SSurfaceSize GetSizeAlignment(EMediaFormat format) {
    if (format == NV11)
        return {4, 1};
    if (format == YVU9)
        return {4, 4};
    const bool isPaired = format == YUY2 || (format >= YVYU && format <= VYUY) ||
                          (format >= NV12 && format <= IMC4) || (format >= I420 && format <= YV12);
    return isPaired ? SSurfaceSize{2, 2} : SSurfaceSize{1, 1};
}

uint32_t GetExtent(
    ESurfaceExtent extent, uint32_t size, int32_t sourceEnd, int32_t destinationEnd) {
    constexpr uint32_t kBlock = 16;
    const auto within = [size](int32_t end) { return std::min<uint32_t>(std::max(end, 0), size); };
    switch (extent) {
    case ESurfaceExtent::Source:
        return within(sourceEnd);
    case ESurfaceExtent::Destination:
        return within(destinationEnd);
    case ESurfaceExtent::Padded:
        return size % kBlock == 0 && size - within(sourceEnd) < kBlock ? within(sourceEnd) : size;
    default:
        return size;
    }
}

const SPlaneOffset& GetPlaneOffset(const MediaOsSurface& surface, EPlaneKind kind) {
    if (kind < EPlaneKind::FirstChroma)
        return surface.yPlane;
    return kind == EPlaneKind::FirstChroma ? surface.uPlane : surface.vPlane;
}

// Finds the chroma's place for a state that has luma and chroma at once. False where such a state
// can't tell it.
bool FindChroma(
    const CMediaDevice& device, const SMediaSurface& surface, SSurfaceDescription& state) {
    if (!HasTwoPlanes(surface.format) && !HasThreePlanes(surface.format))
        return true;
    const std::optional offsets =
        MediaOs_GetPlanarSurfaceOffsets(surface, device.IsSet(EAdapterFlag::ChromaRowsInOwnPitch));
    if (!offsets)
        return false;
    state.hasInterleavedChroma = HasTwoPlanes(surface.format);
    state.u = {offsets->uByte, offsets->uRow};
    if (!state.hasInterleavedChroma)
        state.v = {offsets->vByte, offsets->vRow};
    return true;
}

void SetPlaneSize(const SMediaSurface& surface, const SSurfaceRequest& request,
    const SPlaneLayout& layout, SSurfaceDescription& state) {
    const SSurfaceSize size = MediaHw_GetSurfaceAlignment(surface, request.extent);
    uint32_t width = size.width / layout.widthDivisor;
    uint32_t height = size.height / layout.heightDivisor / (request.isField ? 2 : 1);
    if (request.isInWords)
        width = Dovr3D::AlignUp(width, layout.pixelsInWord) / layout.pixelsInWord;
    state.width = std::max(width - width % layout.widthAlignment, 1u);
    state.height = std::max(height - height % layout.heightAlignment, 1u);
    if (state.isMediaForm && request.roundsWidthTo16)
        state.width = Dovr3D::AlignUp(state.width, 16);

    state.pitch =
        layout.IsChroma() ? MediaOs_GetChromaPitch(surface.format, surface.pitch) : surface.pitch;
}

} // namespace

SMediaSurface::SMediaSurface(const MediaOsSurface& surface)
    : MediaOsSurface(surface), sourceRect{0, 0, int32_t(surface.width), int32_t(surface.height)},
      destinationRect(sourceRect) {}

SSurfaceSize MediaHw_GetSurfaceAlignment(const SMediaSurface& surface, ESurfaceExtent extent) {
    const SSurfaceSize alignment = GetSizeAlignment(surface.format);
    const RECT& source = surface.sourceRect;
    const RECT& destination = surface.destinationRect;
    return {Dovr3D::AlignUp(
                GetExtent(extent, surface.width, source.right, destination.right), alignment.width),
        Dovr3D::AlignUp(GetExtent(extent, surface.height, source.bottom, destination.bottom),
            alignment.height)};
}

EChromaSiting MediaHw_GetSamplingMode(bool isScaledByFields, uint32_t frameKind) {
    if (!isScaledByFields || frameKind < 3 || frameKind > 6)
        return EChromaSiting::Frame;
    return frameKind % 2 ? EChromaSiting::TopField : EChromaSiting::BottomField;
}

uint32_t GetMemoryControlBits(uint32_t generation, uint32_t code) {
    const uint32_t bits = generation >= Dovr3D::kGeneration7 ? code - 4 : code;
    const uint32_t count = generation == Dovr3D::kGeneration7_5 ? 8 : 4;
    return generation >= Dovr3D::kGeneration6 && bits < count ? bits : 0;
}

SSurfacePlanes MediaHw_SetupSurfacePlanes(
    const CMediaDevice& device, const SMediaSurface& surface, const SSurfaceRequest& request) {
    if (IsPaletted(surface.format) && uint32_t(surface.palette) >= CSamplerTables::kPaletteCount)
        return {};
    const uint32_t generation = device.GetGeneration();
    const SPlaneChoice choice = {.isAlphaForced = request.isWritten && !request.ignoresAlpha,
        .usesSecondPalette = surface.palette > 0,
        .samplesNv12AsOne = !request.keepsChromaPlane && !request.isWritten,
        .keepsThreePlanes = request.keepsThreePlanes};
    std::span<const SPlaneLayout> layouts;
    if (request.isMediaForm)
        layouts = GetMediaPlanes(surface.format, generation, choice);
    const bool isMediaForm = !layouts.empty();
    if (!isMediaForm)
        layouts = GetPlainPlanes(surface.format, generation, choice);

    SSurfacePlanes planes;
    for (const SPlaneLayout& layout : layouts) {
        const SPlaneOffset& place = GetPlaneOffset(surface, layout.kind);
        SSurfaceDescription state = {.isMediaForm = isMediaForm,
            .hardwareFormat = layout.hardwareFormat,
            .tiling = surface.tiling,
            .memoryControl = GetMemoryControlBits(generation, request.memoryControl),
            .depth = std::max(surface.depth, 1u),
            .isField = request.isField,
            .isBottomField = request.isBottomField};
        SetPlaneSize(surface, request, layout, state);
        if (isMediaForm) {
            const bool is420 = surface.format >= NV12 && surface.format <= YVU9 &&
                               (surface.format <= IMC4 || surface.format >= I420);
            state.siting = is420 ? request.siting : EChromaSiting::None;
            state.hasHalfChromaPitch =
                MediaOs_GetChromaPitch(surface.format, surface.pitch) == surface.pitch / 2;
            if (layout.IsChroma())
                state.u = {place.x, place.y};
            else if (place.IsInsideTile() ||
                     (layouts.size() == 1 && !FindChroma(device, surface, state)))
                return {};
        } else {
            const std::optional origin =
                GetOriginInTile(place, request.isInWords ? 4 : 4 / layout.pixelsInWord);
            if (!origin)
                return {};
            state.origin = *origin;
            if (layout.hardwareFormat == V6HDL::HardwareFormat::kPlanar420)
                state.chromaRow = surface.height;
        }
        planes.planes[planes.count++] = {state, layout.kind, place.offset};
    }
    return planes;
}

} // namespace Media
