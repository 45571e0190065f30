#include "d3d9/resources/surface_formats.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "d3d9/queries/query_kinds.h"

namespace D3d {

namespace {

using enum ESurfaceFormat;
using enum EFormatLayout;
using namespace SarqFormat;

// A format that only the processor works on.
constexpr SFormat Plain(D3DDDIFORMAT format, uint8_t bits) {
    return {format, Unknown, kPlain8, bits};
}

constexpr SFormat kFormats[] = {
    {D3DDDIFMT_A8R8G8B8, B8G8R8A8Unorm, kB8G8R8A8Unorm, 32},
    {D3DDDIFMT_X8R8G8B8, B8G8R8X8Unorm, kB8G8R8X8Unorm, 32},
    {D3DDDIFMT_R5G6B5, B5G6R5Unorm, kB5G6R5Unorm, 16},
    {D3DDDIFMT_X1R5G5B5, B5G5R5X1Unorm, kB5G5R5X1Unorm, 16},
    {D3DDDIFMT_A1R5G5B5, B5G5R5A1Unorm, kB5G5R5A1Unorm, 16},
    {D3DDDIFMT_A4R4G4B4, B4G4R4A4Unorm, kB4G4R4A4Unorm, 16},
    {D3DDDIFMT_A8, A8Unorm, kA8Unorm, 8},
    {D3DDDIFMT_A2B10G10R10, R10G10B10A2Unorm, kR10G10B10A2Unorm, 32},
    {D3DDDIFMT_A8B8G8R8, R8G8B8A8Unorm, kR8G8B8A8Unorm, 32},
    {D3DDDIFMT_X8B8G8R8, R8G8B8X8Unorm, kR8G8B8A8Unorm, 32},
    {D3DDDIFMT_G16R16, R16G16Unorm, kR16G16Unorm, 32},
    {D3DDDIFMT_A2R10G10B10, B10G10R10A2Unorm, kB10G10R10A2Unorm, 32},
    {D3DDDIFMT_A16B16G16R16, R16G16B16A16Unorm, kR16G16B16A16Unorm, 64},
    {D3DDDIFMT_P8, R8Unorm, kP8, 8},
    {D3DDDIFMT_L8, L8Unorm, kPlain8, 8},
    {D3DDDIFMT_A8L8, L8A8Unorm, kPlain16, 16},
    {D3DDDIFMT_A4L4, P4A4Unorm, kPlain8, 8},
    {D3DDDIFMT_L16, L16Unorm, kPlain16, 16},

    {D3DDDIFMT_V8U8, R8G8Snorm, kR8G8Snorm, 16},
    {D3DDDIFMT_L6V5U5, R5G5SnormB6Unorm, kPlain16, 16},
    {D3DDDIFMT_X8L8V8U8, R8G8SnormB8X8Unorm, kPlain32, 32},
    {D3DDDIFMT_Q8W8V8U8, R8G8B8A8Snorm, kR8G8B8A8Snorm, 32},
    {D3DDDIFMT_V16U16, R16G16Snorm, kR16G16Snorm, 32},
    {D3DDDIFMT_A2W10V10U10, R10G10B10SnormA2Unorm, kPlain32, 32},
    {D3DDDIFMT_Q16W16V16U16, R16G16B16A16Snorm, kR16G16B16A16Snorm, 64},

    {D3DDDIFMT_R16F, R16Float, kR16Float, 16},
    {D3DDDIFMT_G16R16F, R16G16Float, kR16G16Float, 32},
    {D3DDDIFMT_A16B16G16R16F, R16G16B16A16Float, kR16G16B16A16Float, 64},
    {D3DDDIFMT_R32F, R32Float, kR32Float, 32},
    {D3DDDIFMT_G32R32F, R32G32Float, kR32G32Float, 64},
    {D3DDDIFMT_A32B32G32R32F, R32G32B32A32Float, kR32G32B32A32Float, 128},

    {D3DDDIFMT_D32, R32Unorm, kPlain32, 32},
    {D3DDDIFMT_S8D24, D24S8, kPlain32, 32},
    {D3DDDIFMT_D24S8, D24S8, kPlain32, 32},
    {D3DDDIFMT_X8D24, D24X8, kPlain32, 32},
    {D3DDDIFMT_D24X8, D24X8, kPlain32, 32},
    {D3DDDIFMT_D16, R16Unorm, kR16Unorm, 16},
    {FourCc("INTZ"), D24S8, kPlain32, 32},
    {FourCc("DF16"), R16Unorm, kR16Unorm, 16},
    {FourCc("DF24"), D24X8, kPlain32, 32},

    {FourCc("DXT1"), Block1, kDxt1, 64, Blocks},
    {FourCc("DXT2"), Block2, kDxt2To5, 128, Blocks},
    {FourCc("DXT3"), Block2, kDxt2To5, 128, Blocks},
    {FourCc("DXT4"), Block3, kDxt2To5, 128, Blocks},
    {FourCc("DXT5"), Block3, kDxt2To5, 128, Blocks},
    {FourCc("ATI1"), Block4, kBlock4, 64, Blocks},
    {FourCc("ATI2"), Block5, kBlock5, 128, Blocks},

    {FourCc("YUY2"), Yuy2, kYuy2, 16, PackedYuv},
    {FourCc("VYUY"), Vyuy, kVyuy, 16, PackedYuv},
    {FourCc("YVYU"), Yvyu, kYvyu, 16, PackedYuv},
    {FourCc("UYVY"), Uyvy, kUyvy, 16, PackedYuv},
    {FourCc("AYUV"), B8G8R8A8Unorm, kB8G8R8A8Unorm, 32},
    {FourCc("AI44"), P4A4Unorm, kPlain8, 8},
    {FourCc("IA44"), A4P4Unorm, kPlain8, 8},
    {FourCc("NV12"), Planar, kNv12, 8, TwoPlanes},
    {FourCc("NV11"), Planar, kNv11, 8, TwoPlanes},
    {FourCc("P208"), Planar, kP208, 8, TwoPlanes},
    {FourCc("YV12"), Planar, kYv12, 8, ThreePlanes},
    {FourCc("I420"), Planar, kI420, 8, ThreePlanes},
    {FourCc("IYUV"), Planar, kIyuv, 8, ThreePlanes},
    {FourCc("YVU9"), Planar, kYvu9, 8, ThreePlanes},
    {FourCc("IMC1"), Planar, kImc1, 8, ThreePlanes},
    {FourCc("IMC2"), Planar, kImc2, 8, ThreePlanes},
    {FourCc("IMC3"), Planar, kImc3, 8, ThreePlanes},
    {FourCc("IMC4"), Planar, kImc4, 8, ThreePlanes},
    {FourCc("422H"), Planar, kPlanar422H, 16, ThreePlanes},
    {FourCc("422V"), Planar, kPlanar422V, 16, ThreePlanes},
    {FourCc("411P"), Planar, kPlanar411, 12, ThreePlanes},
    {FourCc("444P"), Planar, kPlanar444, 24, ThreePlanes},
    {FourCc("400P"), Planar, kImc3, 8, ThreePlanes},

    Plain(D3DDDIFMT_R8G8B8, 24),
    Plain(D3DDDIFMT_R3G3B2, 8),
    Plain(D3DDDIFMT_A8R3G3B2, 16),
    Plain(D3DDDIFMT_X4R4G4B4, 16),
    Plain(D3DDDIFMT_A8P8, 16),
    Plain(D3DDDIFMT_W11V11U10, 32),
    Plain(D3DDDIFMT_D16_LOCKABLE, 16),
    Plain(D3DDDIFMT_S1D15, 16),
    Plain(D3DDDIFMT_D15S1, 16),
    Plain(D3DDDIFMT_X4S4D24, 32),
    Plain(D3DDDIFMT_D24X4S4, 32),
    Plain(D3DDDIFMT_D32F_LOCKABLE, 32),
    Plain(D3DDDIFMT_D32_LOCKABLE, 32),
    Plain(D3DDDIFMT_S8_LOCKABLE, 8),
    Plain(D3DDDIFMT_VERTEXDATA, 8),
    Plain(D3DDDIFMT_INDEX16, 16),
    Plain(D3DDDIFMT_INDEX32, 32),
    Plain(FourCc("422P"), 8),
};

template <class Format>
struct STwins {
    Format first;
    Format second;
};

template <class Format>
Format FindTwin(Format format, std::initializer_list<STwins<Format>> twins) {
    const auto found = std::ranges::find(twins, format, &STwins<Format>::first);
    return found == twins.end() ? format : found->second;
}

} // namespace

bool SFormat::IsPaletted() const {
    return IsAnyOf(surfaceFormat, {P4A4Unorm, A4P4Unorm});
}

bool SFormat::HasAlpha() const {
    return IsAnyOf(surfaceFormat,
        {R32G32B32A32Float, R16G16B16A16Float, R10G10B10A2Unorm, R10G10B10SnormA2Unorm,
            B10G10R10A2Unorm, R8G8B8A8Unorm, B8G8R8A8Unorm, B5G5R5A1Unorm, B4G4R4A4Unorm, L8A8Unorm,
            A8Unorm, P4A4Unorm, A4P4Unorm, Block1, Block2, Block3});
}

bool SFormat::HasUnusedChannel() const {
    return IsAnyOf(surfaceFormat, {R8G8B8X8Unorm, B8G8R8X8Unorm, B5G5R5X1Unorm});
}

bool SFormat::IsSigned() const {
    return IsAnyOf(surfaceFormat, {R16G16B16A16Snorm, R16G16Snorm, R8G8B8A8Snorm, R8G8Snorm,
                                      R5G5SnormB6Unorm, R10G10B10SnormA2Unorm});
}

bool SFormat::IsDepth() const {
    return IsAnyOf(surfaceFormat, {R32Unorm, D24X8, D24S8, R16Unorm});
}

bool SFormat::IsShadowMap() const {
    return IsAnyOf(format, {D3DDDIFMT_S8D24, D3DDDIFMT_X8D24, D3DDDIFMT_D16});
}

SFormat FindFormat(D3DDDIFORMAT format) {
    const auto found = std::ranges::find(kFormats, format, &SFormat::format);
    if (found != std::end(kFormats))
        return *found;
    if (format >= D3DDDIFMT_PICTUREPARAMSDATA && format <= D3DDDIFMT_MOTIONVECTORBUFFER)
        return Plain(format, 8);
    // A query's bytes lie in the luma of a planar surface.
    if (IsQueryFormat(format))
        return {format, Planar, kIyuv, 8, ThreePlanes};
    return Plain(format, 0);
}

D3DDDIFORMAT ConvertToIgnoreAlphaFormat(D3DDDIFORMAT format) {
    return FindTwin(
        format, {{D3DDDIFMT_A8R8G8B8, D3DDDIFMT_X8R8G8B8}, {D3DDDIFMT_A1R5G5B5, D3DDDIFMT_X1R5G5B5},
                    {D3DDDIFMT_A4R4G4B4, D3DDDIFMT_X4R4G4B4},
                    {D3DDDIFMT_A8B8G8R8, D3DDDIFMT_X8B8G8R8}, {D3DDDIFMT_S8D24, D3DDDIFMT_X8D24}});
}

ESurfaceFormat GetOpaqueSurfaceFormat(ESurfaceFormat format) {
    return FindTwin(
        format, {{R32G32B32X32Float, R32G32B32A32Float}, {R16G16B16X16Unorm, R16G16B16A16Unorm},
                    {R16G16B16X16Float, R16G16B16A16Float}, {B10G10R10X2Unorm, B10G10R10A2Unorm},
                    {R8G8B8X8Unorm, R8G8B8A8Unorm}, {R8G8B8X8Srgb, R8G8B8A8Srgb},
                    {B8G8R8X8Unorm, B8G8R8A8Unorm}, {B8G8R8X8Srgb, B8G8R8A8Srgb},
                    {B5G5R5X1Unorm, B5G5R5A1Unorm}, {B5G5R5X1Srgb, B5G5R5A1Srgb}});
}

ESurfaceFormat GetGammaSurfaceFormat(ESurfaceFormat format) {
    return FindTwin(
        format, {{B8G8R8A8Unorm, B8G8R8A8Srgb}, {B8G8R8X8Unorm, B8G8R8X8Srgb}, {Block1, Block1Srgb},
                    {Block2, Block2Srgb}, {Block3, Block3Srgb}, {Block7, Block7Srgb},
                    {Block1Opaque, Block1OpaqueSrgb}, {R10G10B10A2Unorm, R10G10B10A2Srgb},
                    {B10G10R10A2Unorm, B10G10R10A2Srgb}, {R8G8B8A8Unorm, R8G8B8A8Srgb},
                    {R8G8B8X8Unorm, R8G8B8X8Srgb}, {B5G6R5Unorm, B5G6R5Srgb},
                    {B5G5R5A1Unorm, B5G5R5A1Srgb}, {B5G5R5X1Unorm, B5G5R5X1Srgb},
                    {B4G4R4A4Unorm, B4G4R4A4Srgb}, {L8A8Unorm, L8A8Srgb}, {L8Unorm, L8Srgb}});
}

// `format` is one that a resource can have.
bool IsCopyableFormat(ESurfaceFormat format) {
    return IsAnyOf(GetOpaqueSurfaceFormat(format),
        {B8G8R8A8Unorm, R8G8B8A8Unorm, R8G8B8A8Snorm, B5G6R5Unorm, B5G5R5A1Unorm, B4G4R4A4Unorm,
            R10G10B10A2Unorm, B10G10R10A2Unorm, R32G32B32A32Float, R32G32Float, R32Float,
            R16G16B16A16Float, R16G16B16A16Unorm, R16G16B16A16Snorm, R16G16Float, R16G16Unorm,
            R16G16Snorm, R16Float, R16Unorm, R8G8Snorm, R8Unorm, A8Unorm, Yuy2, Vyuy, Yvyu, Uyvy});
}

bool IsBindableAsDepth(ESurfaceFormat format) {
    return format == R32Float || format == R16Unorm || (format >= D32FloatX32 && format <= X24S8);
}

SChromaSubsampling GetChromaSubsampling(D3DDDIFORMAT format) {
    if (IsAnyOf(format, {FourCc("P208"), FourCc("422H")}))
        return {2, 1, 1};
    if (IsAnyOf(format, {FourCc("YV12"), FourCc("I420"), FourCc("IYUV")}) || IsQueryFormat(format))
        return {2, 2, 2};
    if (format == FourCc("NV11"))
        return {4, 1, 2};
    if (format == FourCc("411P"))
        return {4, 1, 1};
    if (format == FourCc("YVU9"))
        return {4, 4, 4};
    if (format == FourCc("422V"))
        return {1, 2, 1};
    return format == FourCc("444P") ? SChromaSubsampling{1, 1, 1} : SChromaSubsampling{2, 2, 1};
}

uint32_t GetMipCount(uint32_t width, uint32_t height) {
    return std::bit_width(std::max(width, height));
}

} // namespace D3d
