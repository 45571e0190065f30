// What the rasterizer hands to the pixel stage.
#pragma once

#include <vector>

#include "simulator/gpu/bits.h"

namespace sim {

struct SPlace {
    double x = 0, y = 0;
};

// A value that changes evenly over the screen.
struct SGradient {
    SPlace origin;
    double value = 0, alongX = 0, alongY = 0;

    double At(SPlace place) const {
        return value + (place.x - origin.x) * alongX + (place.y - origin.y) * alongY;
    }
};

// An input of the pixel kernel over a primitive: each of its channels is alongU * u + alongV * v +
// base.
struct SAttribute {
    Vector4 alongU = {}, alongV = {}, base = {};
};

// A primitive, set up for its pixels.
struct SSetup {
    SGradient z, rhw;
    SGradient u, v;                   // how u and v, both multiplied by rhw, change over the screen
    std::array<double, 2> w = {1, 1}; // W of the second and the third vertex
    std::vector<SAttribute> attributes;
    bool isBackFace = false;
    uint32_t slice = 0;
};

// A block of two by two pixels, row by row, with the samples that the primitive covers in each.
struct SBlock {
    uint32_t x = 0, y = 0;
    std::array<uint8_t, 4> coverage = {};

    bool IsEmpty() const { return !std::bit_cast<uint32_t>(coverage); }
    uint32_t X(uint32_t pixel) const { return x + pixel % 2; }
    uint32_t Y(uint32_t pixel) const { return y + pixel / 2; }
};

// Where the centre and the samples of a pixel lie, counted from its upper left corner.
struct SSamplePattern {
    SPlace centre;
    std::vector<SPlace> samples;
};

} // namespace sim
