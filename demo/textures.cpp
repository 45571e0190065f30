/*
 * Computes two textures from functions of u and v and gives each its full chain of levels.
 * CreateTexture asks StoneAt or WeaveAt for the colour in the middle of each texel, packs a level,
 * writes it to the device and averages it down to the next. Colours stay floats until they are
 * packed, so rounding doesn't add up from level to level.
 */
#include "demo/textures.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "demo/geometry.h"

namespace demo {
namespace {

using sim::Float4;

constexpr float kTurn = 2 * std::numbers::pi_v<float>;

// Alpha ends up in the top byte, then red, green and blue: {1, 0.5, 0, 1} becomes 0xFFFF8000.
// Values outside 0 to 1 are clamped first.
D3DCOLOR Packed(const Float4& colour) {
    D3DCOLOR packed = 0;
    for (const int channel : {3, 0, 1, 2})
        packed = packed << 8 | std::lround(255 * std::clamp(colour[channel], 0.0f, 1.0f));
    return packed;
}

// Each level is the mean of the one above.
sim::SResource* CreateTexture(
    sim::CDevice& device, UINT side, Float4 (*colourAt)(float u, float v)) {
    sim::SResource* texture = device.CreateTexture(side, side, 0);
    std::vector<Float4> texels;
    for (UINT i = 0; i < side * side; ++i)
        texels.push_back(colourAt((i % side + 0.5f) / side, (i / side + 0.5f) / side));
    // The side must be a power of two. 256 gives nine levels; after the one of a single texel
    // nothing is left to average and the side becomes 0.
    for (UINT level = 0; side; ++level, side /= 2) {
        std::vector<D3DCOLOR> packed(texels.size());
        std::ranges::transform(texels, packed.begin(), Packed);
        device.Write(texture, packed, level);

        std::vector<Float4> smaller(texels.size() / 4);
        // With a side of 4, texel 6 is in row 1, column 2, and goes to row 0, column 1 of the
        // smaller level.
        for (UINT i = 0; i < 4 * smaller.size(); ++i) {
            for (UINT channel = 0; channel < 4; ++channel)
                smaller[i / side / 2 * (side / 2) + i % side / 2][channel] +=
                    texels[i][channel] / 4;
        }
        texels = std::move(smaller);
    }
    return texture;
}

Float4 StoneAt(float u, float v) {
    const float fromJoint =
        std::min(std::abs(std::remainder(u, 0.5f)), std::abs(std::remainder(v, 0.5f)));
    // Joints lie at multiples of a half, so also along the border of the texture, where they hide
    // that the veins don't meet.
    if (fromJoint < 0.006f)
        return {0.16f, 0.14f, 0.16f, 1};
    // Has to be settled before the loop bends u and v.
    const bool isLight = (u < 0.5f) == (v < 0.5f);
    // Five rounds, with scales from 1 to about 19.4, each finer and weaker than the last.
    for (float scale = 1; scale < 40; scale *= 2.1f) {
        u += 0.11f / scale * std::sin(kTurn * scale * v + scale);
        v += 0.11f / scale * std::sin(kTurn * scale * u);
    }
    const float vein = std::pow(1 - std::abs(std::sin(kTurn * (u + 1.5f * v))), 3.0f);
    return isLight ? Float4{0.93f - 0.17f * vein, 0.86f - 0.19f * vein, 0.77f - 0.17f * vein, 1}
                   : Float4{0.25f + 0.14f * vein, 0.31f + 0.14f * vein, 0.40f + 0.13f * vein, 1};
}

// Two bands run each way, over and under one another in turn.
float WeaveHeight(float u, float v) {
    const float a = std::sin(kTurn * (u + v)), b = std::sin(kTurn * (u - v));
    // The sign of "across" tells the two bands of a direction apart. The factor runs from 0.44
    // where a band dips under to 1 where it passes over.
    const auto band = [](float across, float along) {
        return std::sqrt(std::abs(across)) * (0.72f + 0.28f * (across < 0 ? -along : along));
    };
    // With a = b = 1 the first band is 1 high and the second 0.44; with b = -1 it is the other way
    // round.
    return std::max(band(a, b), band(b, -a));
}

Float4 WeaveAt(float u, float v) {
    constexpr float kStep = 0.01f;
    // The slope is taken from the heights on either side, lower minus higher, so the normal leans
    // downhill. A smaller third number would make the relief look deeper.
    const SVector normal = SVector{WeaveHeight(u - kStep, v) - WeaveHeight(u + kStep, v),
        WeaveHeight(u, v - kStep) - WeaveHeight(u, v + kStep), 0.3f}
                               .Normalised();
    // Squeezes -1 to 1 into 0 to 1; the pixel shader doubles it and subtracts 1 again.
    return {normal.x / 2 + 0.5f, normal.y / 2 + 0.5f, normal.z / 2 + 0.5f, WeaveHeight(u, v)};
}

} // namespace

sim::SResource* CreateStoneTexture(sim::CDevice& device) {
    return CreateTexture(device, 256, StoneAt);
}

sim::SResource* CreateWeaveTexture(sim::CDevice& device) {
    return CreateTexture(device, 64, WeaveAt);
}

} // namespace demo
