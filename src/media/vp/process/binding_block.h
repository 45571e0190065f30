// The surfaces of one render pass, at the entries of the binding table where its kernel looks for
// them. Entries without a surface are not sent. Each generation lays out surface states in its own
// way.
#pragma once

#include <array>
#include <cstdint>

#include "media/hw/common/bound_plane.h"
#include "media/vp/process/format_helpers.h"
#include "media/vp/process/process_blt.h"

namespace Media {

// How a kernel sees one plane.
struct SPlaneView {
    uint32_t hardwareFormat = 0;
    // A surface state tells the width in elements, each of so many pixels.
    uint32_t pixelsPerElement = 1;
    bool isField = false; // the kernel sees every second row
    bool isBottomField = false;
};

class VpBindingBlock {
public:
    static constexpr uint32_t kEntryCount = 21;

    explicit VpBindingBlock(CMediaDevice& device) : device_(device) {}

    // False once a surface was bound that begins where no surface state can tell.
    bool IsSound() const { return isSound_; }

    // BindSource and BindTarget bind the first plane, up to the end of the surface's rectangle. A
    // source ends with whole samples of chroma.
    void BindSource(uint32_t entry, const VpPassSurface& surface, const SPlaneView& view);
    void BindTarget(uint32_t entry, const VpPassSurface& surface, const SPlaneView& view);
    // Binds the whole surface, whatever its rectangle.
    void BindBuffer(uint32_t entry, const MediaOsSurface& surface, const SPlaneView& view);
    // BindSourceChroma and BindTargetChroma bind the one or two planes of chroma, from this entry
    // on. A format without such planes gets none.
    void BindSourceChroma(uint32_t entry, const VpPassSurface& surface, const SPlaneView& view);
    void BindTargetChroma(uint32_t entry, const VpPassSurface& surface, const SPlaneView& view);

    // BindAvsSource, BindAvsChroma and BindAvsPlanar bind a source in the media form, as the
    // adaptive scaler and the deinterlacer read it: the first plane, the planes of chroma, and all
    // planes in one state.
    void BindAvsSource(uint32_t entry, const VpPassSurface& surface, const SPlaneView& view);
    void BindAvsChroma(uint32_t entry, const VpPassSurface& surface, const SPlaneView& view);
    void BindAvsPlanar(uint32_t entry, const VpPassSurface& surface, const SPlaneView& view);

    // Null for an entry without a surface.
    const SBoundPlane* Find(uint32_t entry) const {
        return isBound_ >> entry & 1 ? &planes_[entry] : nullptr;
    }

private:
    struct SPlane;

    void BindChroma(
        uint32_t entry, const VpPassSurface& surface, const SPlaneView& view, SPlane plane);
    void Bind(
        uint32_t entry, const MediaOsSurface& surface, const SPlaneView& view, const SPlane& plane);

    CMediaDevice& device_;
    bool isSound_ = true;
    uint32_t isBound_ = 0;
    std::array<SBoundPlane, kEntryCount> planes_;
};

} // namespace Media
