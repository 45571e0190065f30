// What the words of a surface state say. Drawing and video describe surfaces alike, so both
// pipelines read them here; what nobody could read through is refused.
#pragma once

#include <cstdint>
#include <span>

#include "simulator/gpu/tiling.h"

namespace sim {

enum class ESurfaceType { Line, Plane, Volume, Cube, Buffer, Structured, None = 7 };

struct SPoint {
    uint32_t x = 0;
    uint32_t y = 0;
};

struct SSurfaceState {
    // Decodes a surface state, which has six words before generation 7. `isWritten` tells that the
    // surface is only written.
    static SSurfaceState Decode(
        std::span<const uint32_t> words, bool isWritten, uint32_t generation);

    ESurfaceType type = ESurfaceType::None;
    uint32_t formatCode = 0;
    uint32_t width = 1; // in texels; for a buffer, the number of its elements
    uint32_t height = 1;
    uint32_t depth = 1; // the number of slices or cubes
    uint32_t pitch = 0;
    ETiling tiling = ETiling::Linear;
    uint32_t firstLevel = 0; // for a target, the level that is drawn to
    uint32_t lastLevel = 0;
    uint32_t firstSlice = 0;
    uint32_t samples = 1;
    bool areSamplesInterleaved = true;
    bool slicesHoldOneLevel = false;
    SPoint alignment = {4, 4};
    SPoint origin;
    uint32_t rowStep = 1;  // the distance of rows: 2 for one field of a video frame
    uint32_t faces = 0x3F; // a bit for each face of a cube
};

} // namespace sim
