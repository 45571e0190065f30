#include "media/hw/renderer/renderer_surface.h"

#include <algorithm>

#include "media/os/planar_offsets.h"

namespace Media {

namespace {

int32_t Bind(MediaBindingTableSet& set, const VpSurface& surface, const SSurfaceDescription& state,
    EPlaneKind kind, uint32_t offset, int32_t table, uint32_t entry) {
    const D3DKMT_HANDLE allocation = surface.GetAllocationHandle();
    if (!allocation)
        return -1;
    const int32_t slot =
        set.AllocateSurfaceStateSlot({EncodeSurfaceState(surface.device->GetGeneration(), state),
            allocation, offset, kind, state.isMediaForm, surface.Has(VpSurface::kRenderTarget)});
    return slot >= 0 && (table < 0 || set.SetBindingTableEntry(table, entry, slot)) ? slot : -1;
}

// The renderers treat generation 7.5 as 7.
uint32_t GetGeneration(const VpSurface& surface) {
    return std::min(surface.device->GetGeneration(), Dovr3D::kGeneration7);
}

} // namespace

VpSurface::VpSurface(const MediaOsSurface& surface)
    : MediaOsSurface(surface), sourceRect{0, 0, int32_t(surface.width), int32_t(surface.height)},
      destinationRect(sourceRect) {}

SSurfaceSize VpGetSampledSize(const VpSurface& surface) {
    SMediaSurface part = surface;
    part.sourceRect = surface.sourceRect;
    const SSurfaceSize size = MediaHw_GetSurfaceAlignment(part, ESurfaceExtent::Source);
    return {std::max(size.width, 1u), std::max(size.height, 1u)};
}

int32_t VpBindSurface(
    MediaBindingTableSet& set, const VpSurface& surface, int32_t table, uint32_t entry) {
    if (!surface.IsLive() || surface.yPlane.IsInsideTile())
        return -1;
    const std::span planes = GetMediaPlanes(surface.format, GetGeneration(surface));
    if (planes.size() != 1 || HasThreePlanes(surface.format))
        return -1;
    const SPlaneLayout& plane = planes[0];
    const SSurfaceSize size = VpGetSampledSize(surface);
    SSurfaceDescription state = {.isMediaForm = true,
        .hardwareFormat = plane.hardwareFormat,
        .width = size.width,
        .height = size.height,
        .pitch = surface.pitch,
        .tiling = surface.tiling};
    if (surface.format == EMediaFormat::NV12) {
        state.hasInterleavedChroma = true;
        state.u.y = surface.GetRow(surface.uPlane);
        state.siting = !surface.Has(VpSurface::kInterlaced)   ? EChromaSiting::Frame
                       : surface.Has(VpSurface::kBottomField) ? EChromaSiting::BottomField
                                                              : EChromaSiting::TopField;
    }
    return Bind(set, surface, state, plane.kind, surface.yPlane.offset, table, entry);
}

int32_t VpBindSurfacePlanes(MediaBindingTableSet& set, const VpSurface& surface, int32_t table,
    uint32_t entry, uint32_t memoryControl) {
    if (!surface.IsLive())
        return -1;
    const bool isTarget = surface.Has(VpSurface::kRenderTarget);
    const bool isField = surface.Has(VpSurface::kInterleavedFields);
    const bool isBytes = surface.format == EMediaFormat::P8 && !surface.Has(VpSurface::kHasPalette);
    const SSurfaceSize size = VpGetSampledSize(surface);
    const uint32_t height = size.height / (isField && !isTarget ? 2 : 1);

    int32_t slot = -1;
    for (const SPlaneLayout& plane :
        GetPlainPlanes(isBytes ? EMediaFormat::L8 : surface.format, GetGeneration(surface),
            {.isAlphaForced = isTarget, .usesSecondPalette = surface.paletteSlot > 0})) {
        const SPlaneOffset& place = !plane.IsChroma()                       ? surface.yPlane
                                    : plane.kind == EPlaneKind::FirstChroma ? surface.uPlane
                                                                            : surface.vPlane;
        const uint32_t unit = surface.Has(VpSurface::kWidthInWords) ? plane.pixelsInWord : 1;
        const std::optional origin = GetOriginInTile(place, 4 * unit / plane.pixelsInWord);
        if (!origin)
            return -1;
        const SSurfaceDescription state = {.hardwareFormat = plane.hardwareFormat,
            .width = std::max((size.width / plane.widthDivisor + unit - 1) / unit, 1u),
            .height = std::max(height / plane.heightDivisor, 1u),
            .pitch = plane.IsChroma() ? MediaOs_GetChromaPitch(surface.format, surface.pitch)
                                      : surface.pitch,
            .tiling = surface.tiling,
            .memoryControl = memoryControl,
            .isField = isField,
            .isBottomField = surface.Has(VpSurface::kBottomField),
            .origin = *origin};
        slot = Bind(set, surface, state, plane.kind, place.offset, table, entry++);
        if (slot < 0)
            break;
    }
    return slot;
}

} // namespace Media
