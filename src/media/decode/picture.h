// What the pictures of all codecs have in common, as their parameters tell it.
#pragma once

#include <cstdint>

#include "media/os/os_resource.h"

namespace Media {

enum class EPictureCoding : uint32_t {
    Intra = 1,
    Predicted,
    Bidirectional,
    // For AVC, whose slices have a type each.
    Mixed = 7,
    WithoutSlices,
};

enum class EPictureStructure : uint32_t { TopField = 1, BottomField, Frame };

struct SPicture {
    bool IsIntra() const { return coding == EPictureCoding::Intra; }
    bool IsPredicted() const { return coding == EPictureCoding::Predicted; }
    bool IsBidirectional() const { return coding == EPictureCoding::Bidirectional; }
    bool IsField() const { return structure != EPictureStructure::Frame; }
    bool IsBottomField() const { return structure == EPictureStructure::BottomField; }
    // Whether the top field comes first in the picture's frame. True for a frame picture.
    bool IsTopFieldFirst() const { return !IsField() || IsBottomField() == isSecondField; }
    uint32_t GetMacroblockCount() const { return widthInMbs * heightInMbs; }

    EPictureCoding coding = EPictureCoding::Intra;
    EPictureStructure structure = EPictureStructure::Frame;
    bool isSecondField = false;
    // Whether this is one of two fields: the target is taken before the first and handed on after
    // the second.
    bool isInterlacedField = false;
    bool hasInLoopDeblocking = false;

    uint32_t widthInMbs = 0;
    // The height of the frame, but of the field where MPEG-2 and the simpler profiles of VC-1 send
    // one.
    uint32_t heightInMbs = 0;
    // The rows that a picture of VC-1 or AVC codes: half of the frame's for an interlaced field.
    uint32_t pictureHeightInMbs = 0;
    uint32_t codedWidth = 0;
    uint32_t codedHeight = 0;

    // The target is not live once the application has destroyed it.
    MediaOsSurface target;
};

// Whether a frame of so many macroblocks has its place in the surface, before the chroma. To the
// right of the last column, rows have room that nobody sees.
inline bool CanHold(const MediaOsSurface& surface, uint32_t widthInMbs, uint32_t heightInMbs) {
    const uint64_t rows = uint64_t{surface.height} * 3 / 2;
    return surface.IsLive() && surface.pitch >= 16 * widthInMbs &&
           surface.height >= 16 * heightInMbs && rows * surface.pitch <= surface.GetSize();
}

// The video engine is told where the rows and the chroma of the target lie, and looks for those of
// a reference at the same places, so both must be laid out alike. Kernels are told of each surface
// by itself.
inline bool IsLaidOutLike(const MediaOsSurface& reference, const MediaOsSurface& target) {
    return reference.pitch == target.pitch && reference.height == target.height &&
           reference.tiling == target.tiling;
}

template <class Resource>
void ForgetIfSame(Resource& kept, const D3d::D3DRESOURCE& destroyed) {
    if (kept.resource == &destroyed)
        kept = {};
}

} // namespace Media
