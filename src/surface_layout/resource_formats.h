// The memory manager's formats: indices into the platform's format table, which the kernel-mode
// driver knows too. Of those that nothing asks for only the size is known, so they have no name.
#pragma once

#include <cstdint>

namespace SarqFormat {

enum : uint32_t {
    kNone = 0,

    // Formats that say nothing but the size of their elements.
    kPlain8 = 1,
    kPlain16 = 2,
    kPlain24 = 3,
    kPlain32 = 4,
    kPlain48 = 5,
    kPlain64 = 6,
    kPlain96 = 7,
    kPlain128 = 8,

    // Compressed formats, in blocks of 4 x 4 pixels. Those of the last are 8 pixels wide.
    kDxt1 = 9,
    kDxt2To5 = 10,
    kBlock4 = 14,
    kBlock5 = 15,
    kWideBlocks = 18,

    // Planar video formats.
    kImc1 = 19,
    kImc2 = 20,
    kImc3 = 21,
    kImc4 = 22,
    kI420 = 23,
    kIyuv = 24,
    kYv12 = 25,
    kYvu9 = 26,
    kPlanar411 = 27,
    kPlanar422H = 29,
    kPlanar422V = 30,
    kPlanar444 = 31,
    kNv11 = 32,
    kNv12 = 33,
    kP208 = 34,

    // Video formats in which two pixels share their chroma.
    kYuy2 = 35,
    kYvyu = 36,
    kUyvy = 37,
    kVyuy = 38,

    // All others, with their channels from the lowest bits up.
    kB8G8R8X8Unorm = 39,
    kP8 = 41,
    kR32G32B32A32Float = 42,
    kR16G16B16A16Unorm = 45,
    kR16G16B16A16Snorm = 46,
    kR16G16B16A16Float = 49,
    kR32G32Float = 50,
    kB8G8R8A8Unorm = 53,
    kR10G10B10A2Unorm = 55,
    kR8G8B8A8Unorm = 57,
    kR8G8B8A8Snorm = 59,
    kR16G16Unorm = 62,
    kR16G16Snorm = 63,
    kR16G16Float = 66,
    kB10G10R10A2Unorm = 67,
    kMultisampleControl8Samples = 71,
    kR32Float = 72,
    kB5G6R5Unorm = 73,
    kB5G5R5A1Unorm = 75,
    kB4G4R4A4Unorm = 77,
    kR8G8Snorm = 80,
    kR16Unorm = 83,
    kR16Float = 87,
    kB5G5R5X1Unorm = 88,
    kMultisampleControl4Samples = 93,
    kA8Unorm = 94,

    // In the table, but without a size.
    kWithoutPixels = 95,

    kCount = 96,
};

// The format that says nothing but the size of its elements.
constexpr uint32_t GetPlain(uint32_t bits) {
    return bits == 128  ? kPlain128
           : bits == 64 ? kPlain64
           : bits == 32 ? kPlain32
           : bits == 16 ? kPlain16
                        : kPlain8;
}

constexpr bool IsIn(uint32_t format, uint32_t first, uint32_t last) {
    return format - first <= last - first;
}
constexpr bool IsBlockCompressed(uint32_t format) {
    return IsIn(format, kDxt1, kWideBlocks);
}
constexpr bool IsPlanar(uint32_t format) {
    return IsIn(format, kImc1, kP208);
}
constexpr bool IsPackedYuv(uint32_t format) {
    return IsIn(format, kYuy2, kVyuy);
}

} // namespace SarqFormat
