// The hardware layer's formats of texels, vertex elements and indices. Channels are named from the
// lowest bits up; formats that the driver never asks for by name have only their number.
#pragma once

#include <cstdint>

namespace Dovr3D {

enum class ESurfaceFormat : uint32_t {
    Unknown = 0,
    R32G32B32A32Float = 5,
    R32G32B32A32Sint = 6,
    R32G32B32A32Uint = 7,
    R32G32B32X32Float = 12,
    R32G32B32Float = 13,
    R32G32Float = 20,
    R32G32Sint = 21,
    R32G32Uint = 22,
    R32Float = 27,
    R32Sint = 28,
    R32Uint = 29,
    R32Unorm = 30,
    D32FloatX32 = 34,
    D32FloatS8X24 = 35,
    X32S8X24 = 36,
    D24X8 = 37,
    D24S8 = 38,
    X24S8 = 39,
    R16G16B16A16Float = 40,
    R16G16B16A16Sint = 41,
    R16G16B16A16Uint = 42,
    R16G16B16A16Unorm = 43,
    R16G16B16A16Snorm = 44,
    R16G16B16A16Sscaled = 46,
    R16G16B16X16Unorm = 47,
    R16G16B16X16Float = 48,
    R16G16Float = 54,
    R16G16Sint = 55,
    R16G16Uint = 56,
    R16G16Unorm = 57,
    R16G16Snorm = 58,
    R16G16Sscaled = 60,
    R16Float = 61,
    R16Sint = 62,
    R16Uint = 63,
    R16Unorm = 64,
    R11G11B10Float = 68,
    R10G10B10A2Unorm = 69,
    R10G10B10A2Srgb = 70,
    R10G10B10A2Uint = 71,
    R10G10B10SnormA2Unorm = 72,
    R10G10B10X2Uscaled = 73,
    B10G10R10A2Unorm = 74,
    B10G10R10A2Srgb = 75,
    B10G10R10X2Unorm = 76,
    R8G8B8A8Sint = 78,
    R8G8B8A8Uint = 79,
    R8G8B8A8Unorm = 80,
    R8G8B8A8Srgb = 81,
    R8G8B8A8Snorm = 82,
    R8G8B8A8Uscaled = 83,
    R8G8B8X8Unorm = 85,
    R8G8B8X8Srgb = 86,
    R8G8SnormB8X8Unorm = 87,
    B8G8R8A8Unorm = 88,
    B8G8R8A8Srgb = 89,
    B8G8R8X8Unorm = 90,
    B8G8R8X8Srgb = 91,
    R8G8Sint = 96,
    R8G8Uint = 97,
    R8G8Unorm = 98,
    R8G8Snorm = 99,
    R8Sint = 102,
    R8Uint = 103,
    R8Unorm = 104,
    B5G6R5Unorm = 108,
    B5G6R5Srgb = 109,
    B5G5R5A1Unorm = 110,
    B5G5R5A1Srgb = 111,
    B5G5R5X1Unorm = 112,
    B5G5R5X1Srgb = 113,
    R5G5SnormB6Unorm = 114,
    B4G4R4A4Unorm = 115,
    B4G4R4A4Srgb = 116,
    L16Unorm = 134,
    L8A8Unorm = 137,
    L8A8Srgb = 138,
    I8Unorm = 139,
    L8Unorm = 140,
    L8Srgb = 141,
    A8Unorm = 142,
    P4A4Unorm = 143,
    A4P4Unorm = 144,
    // Compressed formats, in blocks of 4 x 4 texels.
    Block1 = 147,
    Block2 = 148,
    Block3 = 149,
    Block4 = 150,
    Block5 = 151,
    Block7 = 152,
    Block1Srgb = 153,
    Block2Srgb = 154,
    Block3Srgb = 155,
    Block7Srgb = 156,
    Block1Opaque = 161,
    Block1OpaqueSrgb = 162,
    // Video formats in which two texels share their chroma.
    Yuy2 = 164,
    Vyuy = 165,
    Yvyu = 166,
    Uyvy = 167,
    // The luma of a planar video surface, and its other planes.
    Planar = 168,
    FirstChromaPlane = 169,
    SecondChromaPlane = 170,
    ChromaPairPlane = 171,
};
inline constexpr uint32_t kSurfaceFormatCount = 172;

struct SFormatDescription {
    // 0 for compressed and for video formats.
    uint16_t bitsPerElement;
    uint8_t componentCount;
    bool isInteger;
};

// All zero for a number that is no format.
SFormatDescription DescribeFormat(ESurfaceFormat format);

inline uint32_t GetBitsPerElement(ESurfaceFormat format) {
    return DescribeFormat(format).bitsPerElement;
}

} // namespace Dovr3D
