#include "simulator/runtime/resource.h"

#include <algorithm>
#include <bit>

#include "simulator/gpu/tiling.h"

namespace sim {
namespace {

UINT BytesPerBlock(UINT format) {
    switch (format) {
    case FourCc("DXT1"):
    case FourCc("ATI1"):
        return 8;
    case FourCc("DXT2"):
    case FourCc("DXT3"):
    case FourCc("DXT4"):
    case FourCc("DXT5"):
    case FourCc("ATI2"):
        return 16;
    default:
        return 0;
    }
}

bool HasHalvedChromaPlanes(UINT format) {
    return format == FourCc("NV12") || format == FourCc("YV12") || format == FourCc("I420") ||
           format == FourCc("IYUV");
}

UINT BytesPerPixel(UINT format) {
    switch (format) {
    case D3DDDIFMT_A32B32G32R32F:
        return 16;
    case D3DDDIFMT_A16B16G16R16:
    case D3DDDIFMT_Q16W16V16U16:
    case D3DDDIFMT_A16B16G16R16F:
    case D3DDDIFMT_G32R32F:
        return 8;
    case D3DDDIFMT_A8R8G8B8:
    case D3DDDIFMT_X8R8G8B8:
    case D3DDDIFMT_A2B10G10R10:
    case D3DDDIFMT_A8B8G8R8:
    case D3DDDIFMT_X8B8G8R8:
    case D3DDDIFMT_G16R16:
    case D3DDDIFMT_A2R10G10B10:
    case D3DDDIFMT_X8L8V8U8:
    case D3DDDIFMT_Q8W8V8U8:
    case D3DDDIFMT_V16U16:
    case D3DDDIFMT_A2W10V10U10:
    case D3DDDIFMT_D32:
    case D3DDDIFMT_S8D24:
    case D3DDDIFMT_D24S8:
    case D3DDDIFMT_X8D24:
    case D3DDDIFMT_D24X8:
    case D3DDDIFMT_D32F_LOCKABLE:
    case D3DDDIFMT_D32_LOCKABLE:
    case D3DDDIFMT_G16R16F:
    case D3DDDIFMT_R32F:
    case FourCc("AYUV"):
    case FourCc("INTZ"):
    case FourCc("DF24"):
    case FourCc("NULL"):
        return 4;
    case D3DDDIFMT_R8G8B8:
        return 3;
    case D3DDDIFMT_R5G6B5:
    case D3DDDIFMT_X1R5G5B5:
    case D3DDDIFMT_A1R5G5B5:
    case D3DDDIFMT_A4R4G4B4:
    case D3DDDIFMT_X4R4G4B4:
    case D3DDDIFMT_A8L8:
    case D3DDDIFMT_V8U8:
    case D3DDDIFMT_L6V5U5:
    case D3DDDIFMT_D16_LOCKABLE:
    case D3DDDIFMT_D16:
    case D3DDDIFMT_L16:
    case D3DDDIFMT_R16F:
    case FourCc("DF16"):
    case FourCc("YUY2"):
    case FourCc("UYVY"):
    case FourCc("YVYU"):
    case FourCc("VYUY"):
        return 2;
    default:
        return 1; // also right for buffers, whose width is in bytes
    }
}

} // namespace

SResource::SResource(const SResourceDescription& wanted) : description(wanted) {
    using F = D3DDDI_RESOURCEFLAGS;
    SResourceDescription& d = description;
    if (!d.levels)
        d.levels =
            d.flags & F::AutogenMipmap ? 1 : std::bit_width(std::max({d.width, d.height, d.depth}));
    const UINT count = (d.flags & F::CubeMap ? 6 : d.chainLength) * d.levels;
    for (UINT i = 0; i < count; ++i) {
        const auto shrunk = [&](UINT size) {
            return size ? std::max(size >> i % d.levels, 1u) : 0;
        };
        D3DDDI_SURFACEINFO& surface = subresources.emplace_back();
        surface.Width = shrunk(d.width);
        surface.Height = shrunk(d.height);
        surface.Depth = shrunk(d.depth);
        if (d.pool != D3DDDIPOOL_SYSTEMMEM)
            continue;
        const SExtent extent = ExtentOf(i);
        surface.SysMemPitch = RoundUp(extent.rowBytes, 4);
        surface.SysMemSlicePitch = surface.SysMemPitch * extent.rows;
        surface.pSysMem =
            systemMemory.emplace_back(size_t{surface.SysMemSlicePitch} * extent.slices).data();
    }
}

SExtent SResource::ExtentOf(UINT subresource) const {
    const D3DDDI_SURFACEINFO& surface = subresources.at(subresource);
    if (const UINT bytes = BytesPerBlock(description.format))
        return {(surface.Width + 3) / 4 * bytes, (surface.Height + 3) / 4, surface.Depth};
    const UINT chromaRows =
        HasHalvedChromaPlanes(description.format) ? (surface.Height + 1) / 2 : 0;
    return {surface.Width * BytesPerPixel(description.format), surface.Height + chromaRows,
        surface.Depth};
}

} // namespace sim
