// Texels as the rows of bytes that they are stored in, and copies of such rows.
#pragma once

#include <cstdint>

#include "d3d9/resources/surface_formats.h"

namespace D3d {

// The planes of a video surface; every other surface is one plane, the first. Where the two chroma
// values lie in pairs, the pairs are the second plane.
inline constexpr uint32_t kLumaPlane = 0;
inline constexpr uint32_t kBlueChromaPlane = 1;
inline constexpr uint32_t kRedChromaPlane = 2;
inline constexpr uint32_t kMaxPlaneCount = 3;

// A part of a plane: bytes across, rows of texels or of blocks down.
struct SByteRectangle {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t width = 0;
    uint32_t height = 0;
};

// Rows as the processor sees them.
struct SRows {
    SRows From(uint32_t x, uint32_t y) const { return {address + uint64_t{y} * pitch + x, pitch}; }

    uint8_t* address = nullptr;
    uint32_t pitch = 0;
};

// The memory of a plane that holds these texels, rounded to whole blocks and whole pairs.
SByteRectangle GetBytesOf(const SFormat& format, const RECT& texels, uint32_t plane = kLumaPlane);

// Copies between the application's memory and the GPU's, either way. The hardware keeps the two
// channels of some blocks in the other order.
void CopyRows(const SFormat& format, SRows to, SRows from, uint32_t width, uint32_t height);

} // namespace D3d
