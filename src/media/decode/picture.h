// What the pictures of all codecs have in common, as their parameters tell it.
#pragma once

#include <cstdint>

#include "media/os/os_resource.h"

namespace Media {

enum class EPictureCoding : uint32_t {
    Intra = 1,
    Predicted,
    Bidirectional,
    // Of AVC, whose slices have a type each.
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
    // Of its frame. True for a frame picture.
    bool IsTopFieldFirst() const { return !IsField() || IsBottomField() == isSecondField; }
    uint32_t GetMacroblockCount() const { return widthInMbs * heightInMbs; }

    EPictureCoding coding = EPictureCoding::Intra;
    EPictureStructure structure = EPictureStructure::Frame;
    bool isSecondField = false;
    // One of two fields: the target is taken before the first and handed on after the second.
    bool isInterlacedField = false;
    bool hasInLoopDeblocking = false;

    uint32_t widthInMbs = 0;
    // Of the frame, but of the field where MPEG-2 and the simpler profiles of VC-1 send one.
    uint32_t heightInMbs = 0;
    // The rows that a picture of VC-1 or AVC codes: half of those for an interlaced field.
    uint32_t pictureHeightInMbs = 0;
    uint32_t codedWidth = 0;
    uint32_t codedHeight = 0;

    // Not live once the application has destroyed it.
    MediaOsSurface target;
};

// Whether a frame of so many macroblocks has its place in a surface that is taken to be laid out
// like `layout`. The video engine takes every reference to be laid out like the target; kernels are
// told of each surface by itself.
inline bool CanHold(const MediaOsResource& surface, const MediaOsSurface& layout,
    uint32_t widthInMbs, uint32_t heightInMbs) {
    // The last rows of half a macroblock would lie over the first of the chroma.
    const bool isWhole = layout.width % 16 == 0 && layout.height % 16 == 0;
    const uint64_t rows = uint64_t{layout.height} * 3 / 2;
    return surface.IsLive() && isWhole && layout.pitch >= 16 * widthInMbs &&
           layout.height >= 16 * heightInMbs && rows * layout.pitch <= surface.GetSize();
}

template <class Resource>
void ForgetIfSame(Resource& kept, const D3d::D3DRESOURCE& destroyed) {
    if (kept.resource == &destroyed)
        kept = {};
}

} // namespace Media
