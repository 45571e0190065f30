// Formats, tiles, and what the sampler makes of them.
#include <gmock/gmock.h>

#include "simulator/gpu/sampler.h"

namespace {

using sim::ETiling;
using sim::Vector4;
using Bytes = std::vector<uint8_t>;

auto IsNear(const Vector4& expected) {
    return testing::Pointwise(testing::FloatNear(0.002f), expected);
}

TEST(Format, BytesAndValuesTurnIntoEachOther) {
    // Missing colours read as 0 and missing alpha as 1, save where one channel serves all colours.
    // Fields count from the lowest bit: 0x041F of code 256 has 31 in the low five bits for blue,
    // 32 in the next six for green, and 0 for red. In 263, 0x81 is signed, thus -127 of 127.
    const std::tuple<uint32_t, Bytes, Vector4> cases[] = {
        {192, {0x33, 0x66, 0xFF, 0x00}, {1, 0.4f, 0.2f, 0}},
        {193, {0xBC, 0x00, 0xFF, 0x33}, {1, 0, 0.503f, 0.2f}}, // alpha is linear
        {256, {0x1F, 0x04}, {0, 32 / 63.0f, 1, 1}},
        {194, {0xFF, 0x03, 0x00, 0x80}, {1, 0, 0, 2 / 3.0f}},
        {263, {0x81, 0x7F}, {-1, 1, 0, 1}},
        {281, {0xF1, 0xFD}, {-1, 1, 1, 1}},
        {208, {0x00, 0xC0, 0x00, 0x38}, {-2, 0.5f, 0, 1}},
        {276, {0x33, 0x66}, {0.2f, 0.2f, 0.2f, 0.4f}},
        {324, {0x33}, {0, 0, 0, 0.2f}},
    };
    for (const auto& [code, bytes, value] : cases) {
        const sim::SFormat& format = sim::FormatOf(code);
        EXPECT_THAT(format.Decode(bytes.data()), IsNear(value)) << code;
        Bytes written(format.bytes);
        // Has to round to the nearest step: 0.503 must become 0xBC again.
        format.Encode(value, 0xF, written.data());
        EXPECT_EQ(written, bytes) << code;
    }
}

TEST(Format, BlocksGiveEachTexelItsOwnValue) {
    // In code 390 the order of the end colours picks the mode. With the first one greater (0xF800
    // > 0x001F), index 2 is two thirds of the first and one third of the second; otherwise it is
    // half of each, and index 3 is transparent black. 0xE4 gives the texels of a row the indices 0
    // to 3.
    const Bytes redToBlue = {0x00, 0xF8, 0x1F, 0x00, 0xE4, 0x01, 0, 0},
                blueToRed = {0x1F, 0x00, 0x00, 0xF8, 0xE4, 0, 0, 0};
    const auto behind = [&](Bytes alpha) {
        alpha.insert(alpha.end(), blueToRed.begin(), blueToRed.end());
        return alpha;
    };
    // Behind alpha the order no longer matters: index 3 of blueToRed is a third blue and two
    // thirds red. Code 391 has 4 bits of alpha a texel, so 3 is 3/15; 392 has 3-bit indices, where
    // 2 between 255 and 0 is 6/7.
    const std::tuple<uint32_t, Bytes, sim::SPoint, Vector4> cases[] = {
        {390, redToBlue, {2, 0}, {2 / 3.0f, 0, 1 / 3.0f, 1}},
        {390, redToBlue, {0, 1}, {0, 0, 1, 1}},
        {390, blueToRed, {2, 0}, {0.5f, 0, 0.5f, 1}},
        {390, blueToRed, {3, 0}, {0, 0, 0, 0}},
        {391, behind({0, 0x30, 0, 0, 0, 0, 0, 0}), {3, 0}, {2 / 3.0f, 0, 1 / 3.0f, 0.2f}},
        {392, behind({255, 0, 2 << 3, 0, 0, 0, 0, 0}), {1, 0}, {1, 0, 0, 6 / 7.0f}},
        {392, behind({0, 51, 7 << 3, 0, 0, 0, 0, 0}), {1, 0}, {1, 0, 0, 1}},
    };
    for (const auto& [code, block, at, value] : cases)
        EXPECT_THAT(sim::FormatOf(code).Decode(block.data(), at.x, at.y), IsNear(value))
            << code << ' ' << at.x;
}

TEST(Tiling, GivesEachByteAPlaceOfItsOwn) {
    for (const ETiling tiling : {ETiling::X, ETiling::Y, ETiling::Stencil}) {
        const uint32_t width = tiling == ETiling::Stencil ? 512 : 1024, height = 0x10000 / width;
        // As many places as bytes: if none stays empty, no two bytes share one. at() throws for a
        // place beyond the end.
        std::vector<bool> isTaken(0x10000);
        for (uint32_t i = 0; i < width * height; ++i)
            isTaken.at(TiledOffset(tiling, 1024, i % width, i / width)) = true;
        EXPECT_EQ(std::ranges::count(isTaken, false), 0);
    }
    // Both bytes lie in tile 3, the second tile of the second row. An X tile has rows of 512
    // bytes; a Y tile has columns of 16 bytes by 32 rows, so column 1 starts at 512 and row 1 adds
    // 16.
    EXPECT_EQ(TiledOffset(ETiling::X, 1024, 513, 9), 3 * 4096 + 512 + 1);
    EXPECT_EQ(TiledOffset(ETiling::Y, 256, 128 + 17, 33), 3 * 4096 + 512 + 16 + 1);
}

// A texture of 4 x 4 with three levels, whose texels hold where they are: x, y, slice, level.
class Sampler : public testing::Test {
protected:
    using S = sim::SSamplerState;

    Vector4 Sample(sim::ESurfaceType type, const S& state, const sim::SLookup& lookup) {
        sim::SSurface surface;
        surface.type = type;
        surface.format = &sim::FormatOf(0);
        surface.memory = {bytes_, true};
        surface.width = surface.height = 4;
        surface.depth = type == sim::ESurfaceType::Volume ? 4 : 1;
        surface.pitch = 256;
        surface.lastLevel = 2;
        surface.LayOut(eu::kGeneration7);
        for (uint32_t level = 0; level < 3; ++level) {
            const uint32_t side = 4 >> level;
            for (uint32_t i = 0; i < side * side * surface.Slices(level); ++i) {
                // Texel 22 of level 0, for example, is x 2, y 1, slice 1.
                const sim::STexel at = {i % side, i / side % side, i / side / side, level};
                surface.Store(at, {float(at.x), float(at.y), float(at.slice), float(level)});
            }
        }
        return sim::CSampler(surface, state, lookup).Sample();
    }

private:
    Bytes bytes_ = Bytes(256 * 6 * 56);
};

TEST_F(Sampler, AddressesWhatLiesOutside) {
    // With 4 texels a side the lookup falls on texels -2 and 5. Wrapping gives 2 and 1, mirroring
    // 1 and 2; mirroring once turns -2 into 1 but holds 5 at 3.
    const std::pair<S::EAddressing, Vector4> cases[] = {{S::kWrap, {2, 1, 0, 0}},
        {S::kMirror, {1, 2, 0, 0}}, {S::kClamp, {0, 3, 0, 0}}, {S::kMirrorOnce, {1, 3, 0, 0}},
        {S::kBorder, {9, 9, 9, 9}}};
    for (const auto& [addressing, texel] : cases) {
        S state;
        state.addressing.fill(addressing);
        state.border.fill(9);
        EXPECT_EQ(Sample(sim::ESurfaceType::Plane, state, {.at = {-0.375f, 1.375f}}), texel)
            << addressing;
    }
}

TEST_F(Sampler, FiltersWithinAndBetweenLevels) {
    using enum sim::ESurfaceType;
    struct SCase {
        const char* what;
        sim::ESurfaceType type;
        sim::SLookup lookup;
        Vector4 value;
        uint32_t minify = S::kLinear;
    };
    // Texel centres lie at halves: 0.4375 * 4 - 0.5 = 1.25. A step of 0.5 is 2 texels, hence level
    // 1. Cube directions are divided by their largest part: for +x, -z gives 1/4, which is 0.625
    // across the face and texel 2. Around the shadow lookup x is 1 in two texels and 2 in the
    // others, so half of them pass against 1.5.
    const SCase cases[] = {
        {"magnified", Plane, {.at = {0.4375f, 0.75f}}, {1.25f, 2.5f, 0, 0}},
        {"two texels to a pixel", Plane, {.at = {0.25f, 0.75f}, .alongY = {0.5f}}, {0, 1, 0, 1}},
        {"between levels", Plane, {.at = {0.75f, 0.25f}, .lod = 1.25f}, {0.75f, 0, 0, 1.25f}},
        {"beyond the last level", Plane, {.at = {0.5f, 0.5f}, .alongX = {0.5f}, .bias = 5},
            {0, 0, 0, 2}},
        {"a long footprint", Plane, {.at = {0.5f, 0.5f}, .alongX = {1}, .alongY = {0, 0.25f}},
            {0.5f, 0.5f, 0, 1}, S::kAnisotropic},
        {"a volume", Volume, {.at = {0.25f, 0.75f, 0.5f}, .lod = 1}, {0, 1, 0.5f, 1}},
        {"+x", Cube, {.at = {4, 3, -1}}, {2, 0, 0, 0}},
        {"-y", Cube, {.at = {-3, -4, -1}}, {0, 2, 3, 0}},
        {"-z", Cube, {.at = {-3, 1, -4}}, {3, 1, 5, 0}},
        {"a named face", Cube, {.at = {0.5f, -0.5f, 4}, .alongX = {1}, .namesFace = true},
            {1, 0, 4, 1}},
        {"half in shadow", Plane, {.at = {0.5f, 0.5f}, .reference = 1.5f},
            {0.5f, 0.5f, 0.5f, 0.5f}},
    };
    for (const SCase& c : cases) {
        S state;
        // High enough that the surface's own last level, 2, is the limit.
        state.greatestLod = 13;
        state.magnify = S::kLinear;
        state.minify = c.minify;
        state.mipFilter = S::kBetweenLevels;
        state.comparison = 2;
        EXPECT_THAT(Sample(c.type, state, c.lookup), IsNear(c.value)) << c.what;
    }
}

} // namespace
