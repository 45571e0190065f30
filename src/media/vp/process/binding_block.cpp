/*
 * Fills the entries of a binding block, each with an encoded surface state, the allocation, its
 * offset and the kind of plane. The public methods differ in the size they take from the surface,
 * in whether it is written, and in the plain or media form of the state. They all end in Bind,
 * chroma planes by way of BindChroma, which can fill two entries. Problems with a plane's position
 * are not returned: they clear isSound_, and the entry is filled all the same.
 */
#include "media/vp/process/binding_block.h"

#include <algorithm>

#include "media/os/planar_offsets.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;

// Bits of a surface state that only the kernel-mode driver reads. From generation 6 on it finds the
// same in the record before each state.
constexpr Field<EPlaneKind> kPlainPlane{3, 2, 1};
constexpr Flag kPlainWidthInElements{4, 7};
constexpr Flag kPlainMark{4, 3};
constexpr Field<EPlaneKind> kMediaPlane{1, 4, 3};
constexpr Flag kMediaWidthInElements{5, 20};
constexpr Flag kMediaMarks[] = {{2, 24}, {5, 16}};

// Rounds up: 1921 pixels at 4 to a unit give 1924 / 4 = 481. The unit must not be 0.
uint32_t DivideUp(uint32_t size, uint32_t unit) {
    return (size + unit - 1) / unit;
}

// Measures from the surface's origin to the right and bottom of the rectangle, whose left and top
// play no part. A field has half the rows, but at least one: 1080 rows give 540, and 1 gives 1
// rather than 0.
SExtent GetClippedSize(const VpPassSurface& surface, const SPlaneView& view) {
    const uint32_t height = std::min<uint32_t>(surface.rect.bottom, surface.height);
    return {std::min<uint32_t>(surface.rect.right, surface.width),
        std::max(view.isField ? height / 2 : height, 1u)};
}

// Rounds up to whole chroma samples, after a field's rows are halved. With units of 2 by 2, a
// field of a 719 by 486 frame becomes 720 by 244, from 719 by 243.
SExtent GetAlignedSize(const VpPassSurface& surface, const SPlaneView& view) {
    const SExtent size = GetClippedSize(surface, view);
    const SExtent unit = VpGetChromaSubsampling(surface.format);
    return {DivideUp(size.width, unit.width) * unit.width,
        DivideUp(size.height, unit.height) * unit.height};
}

// The two forms keep the same facts at different bits, so the form has to be known before any are
// set.
void AddMarksOfVorn5(SBoundPlane& plane, bool isWidthInElements) {
    if (plane.isMediaForm) {
        plane.state.Set(kMediaPlane, plane.kind);
        plane.state.Set(kMediaWidthInElements, isWidthInElements);
        for (const Flag mark : kMediaMarks)
            plane.state.Set(mark, true);
    } else {
        plane.state.Set(kPlainPlane, plane.kind);
        plane.state.Set(kPlainWidthInElements, isWidthInElements);
        plane.state.Set(kPlainMark, true);
    }
}

} // namespace

struct VpBindingBlock::SPlane {
    SExtent size{};
    bool isWritten = false;
    // Fields that are not set come from the surface and the view.
    SSurfaceDescription description{};
    // Empty for luma or a surface in one plane. Bind chooses the plane's place, pitch and pixel
    // count by it.
    std::optional<EPlaneKind> chroma{};
};

void VpBindingBlock::BindSource(
    uint32_t entry, const VpPassSurface& surface, const SPlaneView& view) {
    Bind(entry, surface, view, {GetAlignedSize(surface, view)});
}

void VpBindingBlock::BindTarget(
    uint32_t entry, const VpPassSurface& surface, const SPlaneView& view) {
    // A target is not rounded up as sources are, because that would take in pixels beyond the
    // rectangle.
    Bind(entry, surface, view, {GetClippedSize(surface, view), true});
}

void VpBindingBlock::BindBuffer(
    uint32_t entry, const MediaOsSurface& surface, const SPlaneView& view) {
    // Takes the surface's full size; there is no rectangle to clip to, and a field's height is not
    // halved.
    Bind(entry, surface, view, {{surface.width, surface.height}});
}

void VpBindingBlock::BindSourceChroma(
    uint32_t entry, const VpPassSurface& surface, const SPlaneView& view) {
    BindChroma(entry, surface, view, {});
}

void VpBindingBlock::BindTargetChroma(
    uint32_t entry, const VpPassSurface& surface, const SPlaneView& view) {
    BindChroma(entry, surface, view, {.isWritten = true});
}

void VpBindingBlock::BindAvsSource(
    uint32_t entry, const VpPassSurface& surface, const SPlaneView& view) {
    Bind(entry, surface, view, {GetAlignedSize(surface, view), false, {.isMediaForm = true}});
}

void VpBindingBlock::BindAvsChroma(
    uint32_t entry, const VpPassSurface& surface, const SPlaneView& view) {
    BindChroma(entry, surface, view,
        {.description = {
             .isMediaForm = true, .hasInterleavedChroma = HasTwoPlanes(surface.format)}});
}

// Describes all planes in a single entry, with the chroma planes given as offsets inside the
// state.
void VpBindingBlock::BindAvsPlanar(
    uint32_t entry, const VpPassSurface& surface, const SPlaneView& view) {
    const std::optional offsets =
        MediaOs_GetPlanarSurfaceOffsets(surface, device_.IsSet(EAdapterFlag::ChromaRowsInOwnPitch));
    // Without offsets the state is still encoded, with zeros in their place, and isSound_ records
    // that it is not usable.
    isSound_ &= offsets.has_value();
    // The offsets come row first, while the positions below take the byte first.
    const auto& [uRow, uByte, vRow, vByte] = offsets.value_or(SPlanarOffsets{});
    const bool isInterleaved = HasTwoPlanes(surface.format);
    const SSurfaceDescription description = {.isMediaForm = true,
        .siting = !view.isField        ? EChromaSiting::Frame
                  : view.isBottomField ? EChromaSiting::BottomField
                                       : EChromaSiting::TopField,
        .hasHalfChromaPitch =
            MediaOs_GetChromaPitch(surface.format, surface.pitch) == surface.pitch / 2,
        .hasInterleavedChroma = isInterleaved,
        .u = {uByte, uRow},
        .v = isInterleaved ? SPlanePosition{} : SPlanePosition{vByte, vRow}};
    Bind(entry, surface, view, {GetAlignedSize(surface, view), false, description});
}

// Does nothing for formats that are not planar, so the entry keeps what it had. Three planes also
// take entry + 1, which the caller has to leave free; two planes take just the one.
void VpBindingBlock::BindChroma(
    uint32_t entry, const VpPassSurface& surface, const SPlaneView& view, SPlane plane) {
    if (!IsPlanar(surface.format))
        return;
    const SExtent luma = GetClippedSize(surface, view);
    plane.size = VpGetChromaPlaneSize(surface.format, luma.width, luma.height);
    plane.chroma = EPlaneKind::FirstChroma;
    Bind(entry, surface, view, plane);
    plane.chroma = EPlaneKind::SecondChroma;
    if (HasThreePlanes(surface.format))
        Bind(entry + 1, surface, view, plane);
}

void VpBindingBlock::Bind(
    uint32_t entry, const MediaOsSurface& surface, const SPlaneView& view, const SPlane& plane) {
    const bool isVorn5 = device_.GetGeneration() < Dovr3D::kGeneration6;
    const SPlaneOffset& place = !plane.chroma                             ? surface.yPlane
                                : plane.chroma == EPlaneKind::FirstChroma ? surface.uPlane
                                                                          : surface.vPlane;
    SSurfaceDescription description = plane.description;
    description.hardwareFormat = view.hardwareFormat;
    // The width counts elements, not pixels: 722 pixels at 4 to an element make 181.
    description.width = DivideUp(plane.size.width, view.pixelsPerElement);
    description.height = plane.size.height;
    description.tiling = surface.tiling;
    description.isField = view.isField;
    description.isBottomField = view.isBottomField;
    if (!isVorn5)
        description.pitch =
            plane.chroma ? MediaOs_GetChromaPitch(surface.format, surface.pitch) : surface.pitch;
    if (!description.isMediaForm) {
        const SPlaneValues pixels = VpGetPixelsPerElement(surface.format);
        const uint32_t pixelsInWord = plane.chroma ? pixels.chroma : pixels.luma;
        // The last argument is the bytes in an element. With one pixel to an element that is 4 /
        // pixelsInWord, so 1 for four pixels in a word and 2 for two; otherwise an element is a
        // whole word.
        const std::optional origin =
            GetOriginInTile(place, view.pixelsPerElement == 1 ? 4 / pixelsInWord : 4);
        isSound_ &= origin.has_value();
        description.origin = origin.value_or(SPlanePosition{});
    } else if (plane.chroma) {
        description.u = {place.x, place.y};
    } else {
        // No origin is set for this plane in the media form, so it has to start at a tile's
        // beginning.
        isSound_ &= !place.IsInsideTile();
    }

    planes_[entry] = {.state = EncodeSurfaceState(device_.GetGeneration(), description),
        .allocation = surface.GetAllocationHandle(),
        .offset = place.offset,
        .kind =
            plane.chroma.value_or(IsPlanar(surface.format) ? EPlaneKind::Luma : EPlaneKind::Whole),
        .isMediaForm = description.isMediaForm,
        .isWritten = plane.isWritten};
    // This has to follow the assignment above, which replaces the entry's whole state.
    if (isVorn5)
        AddMarksOfVorn5(planes_[entry], view.pixelsPerElement != 1);
    // One bit for each entry, so entry has to stay below 32.
    isBound_ |= 1u << entry;
}

} // namespace Media
