// What the driver knows of each format that the runtime can name.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>

#include "dovr3d/runtime/resources/surface_format.h"
#include "platform/d3dddi_types.h"
#include "surface_layout/resource_formats.h"

namespace D3d {

using Dovr3D::ESurfaceFormat;

enum class EFormatLayout : uint8_t {
    Texels,
    // Blocks of 4 x 4 texels are stored together.
    Blocks,
    // Pairs of texels are stored together.
    PackedYuv,
    // A plane of luma, then one of chroma in pairs.
    TwoPlanes,
    ThreePlanes,
};

struct SFormat {
    D3DDDIFORMAT format = D3DDDIFMT_UNKNOWN;
    ESurfaceFormat surfaceFormat = ESurfaceFormat::Unknown;
    // The memory manager's format, one of SarqFormat.
    uint8_t layoutIndex = SarqFormat::kPlain8;
    // The bits of a texel; for a format with blocks, those of a whole block.
    uint8_t bitsPerPixel = 0;
    EFormatLayout layout = EFormatLayout::Texels;

    bool IsBlockCompressed() const { return layout == EFormatLayout::Blocks; }
    bool IsPackedYuv() const { return layout == EFormatLayout::PackedYuv; }
    bool IsPlanar() const { return layout >= EFormatLayout::TwoPlanes; }
    uint32_t GetPlaneCount() const {
        return layout == EFormatLayout::ThreePlanes ? 3
               : layout == EFormatLayout::TwoPlanes ? 2
                                                    : 1;
    }
    bool IsPaletted() const;
    bool HasAlpha() const;
    // Whether the format has bits that it doesn't store.
    bool HasUnusedChannel() const; // No caller reaches this.
    bool IsSigned() const;
    // The GPU keeps more of a depth buffer than its memory shows, and that must be resolved for
    // other readers.
    bool IsDepth() const;
    // Whether applications know the format as one with stencil: the memory of every 24-bit depth
    // has room for one.
    bool HasStencil() const { return surfaceFormat == ESurfaceFormat::D24S8; }
    // Whether the format is sampled with a comparison.
    bool IsShadowMap() const;
    // Whether the format's name is four characters, and its texels are no blocks.
    bool IsVideoFourCc() const { return format > 0xFF && !IsBlockCompressed(); }

    // The unit that is stored together: so many texels wide and high, in so many bytes. For a
    // planar format this describes the luma.
    uint32_t GetUnitWidth() const { return IsBlockCompressed() ? 4 : IsPackedYuv() ? 2 : 1; }
    uint32_t GetUnitHeight() const { return IsBlockCompressed() ? 4 : 1; }
    uint32_t GetUnitSize() const { return IsPlanar() ? 1 : IsPackedYuv() ? 4 : bitsPerPixel / 8; }
};

template <class Format>
bool IsAnyOf(Format format, std::initializer_list<Format> formats) {
    return std::ranges::find(formats, format) != formats.end();
}

// A format that the driver doesn't know has no surface format and no bits.
SFormat FindFormat(D3DDDIFORMAT format);
// Whether the format is one of depth or stencil that applications keep in system memory and lock.
inline bool IsLockableDepthFormat(D3DDDIFORMAT format) {
    return IsAnyOf(format, {D3DDDIFMT_D16_LOCKABLE, D3DDDIFMT_D32F_LOCKABLE, D3DDDIFMT_D32_LOCKABLE,
                               D3DDDIFMT_S8_LOCKABLE});
}

// Each function answers a counterpart of the format, or the format itself if there is none.
//
// Without its alpha: for a surface whose alpha is to be ignored.
D3DDDIFORMAT ConvertToIgnoreAlphaFormat(D3DDDIFORMAT format);
// The other way round, of an opaque format the one that has an alpha in the place of the unused
// channel. Surfaces for which this is the same can be copied without a conversion.
ESurfaceFormat GetOpaqueSurfaceFormat(ESurfaceFormat format);
// With sRGB colours.
ESurfaceFormat GetGammaSurfaceFormat(ESurfaceFormat format);

// Whether the blitters can draw into a view of this format.
bool IsCopyableFormat(ESurfaceFormat format);
// Whether the depth test can work on a view of this format.
bool IsBindableAsDepth(ESurfaceFormat format);

// By how much the chroma planes are smaller than the luma.
struct SChromaSubsampling {
    uint32_t horizontal;
    uint32_t vertical;
    // By how much the chroma's pitch is smaller than the luma's.
    uint32_t pitch;
};
SChromaSubsampling GetChromaSubsampling(D3DDDIFORMAT format);

// How many mip levels a surface of this size can have, down to one texel.
uint32_t GetMipCount(uint32_t width, uint32_t height);

} // namespace D3d
