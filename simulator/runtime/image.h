// Pixels that were read back or presented, as their format holds them: 0xAARRGGBB for the usual
// target.
#pragma once

#include <cstdint>
#include <vector>

namespace sim {

struct SImage {
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint32_t> pixels;

    uint32_t At(uint32_t x, uint32_t y) const { return pixels.at(size_t{y} * width + x); }

    friend bool operator==(const SImage&, const SImage&) = default;
};

} // namespace sim
