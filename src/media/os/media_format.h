// How the media side names the formats of its surfaces.
#pragma once

#include <cstdint>

#include "platform/d3dddi_types.h"

namespace Media {

enum class EMediaFormat : int32_t {
    Invalid = -9,
    // Classes of formats: each stands for every format of its kind.
    AnyRgb32 = -7,
    AnyRgb = -6,
    AnyPackedYuv = -5,
    AnyTwoPlanes = -4,
    AnyThreePlanes = -3,

    None = 0,
    A8R8G8B8 = 1,
    X8R8G8B8 = 2,
    R5G6B5 = 3,
    R32F = 4,
    YUY2 = 5,
    YUYV = 6,
    YVYU = 7,
    UYVY = 8,
    VYUY = 9,
    AYUV = 10,
    Planar400 = 12,
    NV12 = 13,
    NV11 = 14,
    P208 = 15,
    IMC1 = 16,
    IMC2 = 17,
    IMC3 = 18,
    IMC4 = 19,
    Planar422H = 20,
    Planar422V = 21,
    Planar444 = 22,
    Planar411 = 23,
    I420 = 24,
    IYUV = 25,
    YV12 = 26,
    YVU9 = 27,
    AI44 = 28,
    IA44 = 29,
    P8 = 30,
    A8P8 = 31,
    A8 = 32,
    L8 = 33,
    A4L4 = 34,
    A8L8 = 35,
    Statistics = 36, // bytes in two dimensions that are no picture
    Buffer = 37,
    Buffer2D = 38,
};

// Invalid for a format that the media side doesn't know.
EMediaFormat MediaOs_ConvertFourccToFormat(D3DDDIFORMAT format);
// D3DDDIFMT_UNKNOWN where the runtime has no such format.
D3DDDIFORMAT MediaOs_ConvertFormatToFourcc(EMediaFormat format);
// 0 for a format whose depth is not known.
uint32_t MediaOs_GetFormatBitsPerPixel(EMediaFormat format);

// The renderers' conversions from and to a FourCC know the YUV layouts but AYUV. Code 0 stands for
// RGB of the given depth. No caller reaches this.
EMediaFormat MediaHw_ConvertFourccToSurfaceFormat(uint32_t fourcc, uint32_t bitsPerPixel);
uint32_t MediaHw_ConvertSurfaceFormatToFourcc(EMediaFormat format); // No caller reaches this.

} // namespace Media
