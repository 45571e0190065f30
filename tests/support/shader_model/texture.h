// The textures that the interpreter reads: floats that follow from their places, addressed with
// wrapping, from the nearest texel of the nearest level.
#pragma once

#include <cstdint>

#include "support/shader_model/value.h"

namespace shader_model {

enum class ETexture { Flat, Cube, Volume };

struct STexture {
    static constexpr uint32_t kSide = 8;

    uint32_t Levels() const { return hasLevels ? 4 : 1; }
    // A slice is a face of a cube. Components are multiples of 1/64 from 0 to 1.
    std::array<float, 4> Texel(uint32_t level, uint32_t x, uint32_t y, uint32_t slice) const;

    // The level for these steps of the coordinates from one pixel to the next.
    SValue LevelOfDetail(const Vector& at, const Vector& alongX, const Vector& alongY) const;
    Vector Sample(const Vector& at, SValue level) const;

    ETexture kind;
    bool hasLevels;
};

} // namespace shader_model
