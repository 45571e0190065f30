/*
 * Looks up texels for coordinates and levels that are known only as ranges, and joins what could
 * come back into one range per component. LevelOfDetail turns the steps between pixels into a
 * level, which Sample rounds to the levels in reach. For a cube both choose a face first and work
 * in its plane. Too much doubt ends as an undefined level or as the full range of a texel.
 */
#include "support/shader_model/texture.h"

#include <algorithm>

#include "support/shader_model/program.h"

namespace shader_model {
namespace {

Vector AnyTexel() {
    return {{{0, 1}, {0, 1}, {0, 1}, {0, 1}}};
}

// Empty near an edge.
std::optional<uint32_t> FaceOf(const Vector& direction) {
    for (uint32_t axis = 0; axis < 3; ++axis) {
        const SValue others = Max(Abs(direction[(axis + 1) % 3]), Abs(direction[(axis + 2) % 3]));
        // True only if the order holds for the whole ranges, so the leading axis cannot be zero
        // and `high` tells its sign: (0.1, -0.9, 0.2) leads on axis 1 and gives face 2 * 1 + 1 =
        // 3.
        if (Compare(kGreater, Abs(direction[axis]), Widen(others, kPartialPrecision)) == true)
            return 2 * axis + (direction[axis].high < 0);
    }
    return {};
}

// Across the face, down it and out of it.
Vector Facing(uint32_t face, const Vector& d) {
    // In the order of FaceOf's numbers, which makes the third component positive for the face it
    // chose.
    const Vector faces[] = {{-d[2], -d[1], d[0]}, {d[2], -d[1], -d[0]}, {d[0], d[2], d[1]},
        {d[0], -d[2], -d[1]}, {d[0], -d[1], d[2]}, {-d[0], -d[1], -d[2]}};
    return faces[face];
}

// A device may take the derivative of the projection, or the step to the neighbour's.
Vector StepOnFace(uint32_t face, const Vector& direction, const Vector& step) {
    const Vector at = Facing(face, direction), by = Facing(face, step);
    // Both ways share a numerator; one divides by the depth here, the other by the neighbour's,
    // and this range holds both.
    const SValue beside = at[2] + by[2] * SValue(-1, 1);
    Vector result = {0, 0, 0, 0};
    for (uint32_t i = 0; i < 2; ++i)
        result[i] = (by[i] - at[i] / at[2] * by[2]) / beside * 0.5;
    return result;
}

// Places have eight bits of fraction.
SValue TexelsAt(SValue coordinate, uint32_t side) {
    // Rounding outwards keeps both texels near an edge: 0.24999 of 8 texels is 511.98 steps, so
    // 511 / 256 and 512 / 256 give texels 1 and 2.
    const SValue steps = coordinate * (side * 256.0);
    return Floor({std::floor(steps.low) / 256, std::ceil(steps.high) / 256});
}

} // namespace

std::array<float, 4> STexture::Texel(uint32_t level, uint32_t x, uint32_t y, uint32_t slice) const {
    // The 1 keeps the first place off zero, which the hash would never leave.
    uint32_t hash = (static_cast<uint32_t>(kind) << 16 | level << 12 | slice << 8 | y << 4 | x) + 1;
    std::array<float, 4> texel;
    for (float& component : texel) {
        hash = (hash ^ hash >> 15) * 0x9E3779B1;
        component = (hash >> 16) % 65 / 64.0f;
    }
    return texel;
}

SValue STexture::LevelOfDetail(const Vector& at, const Vector& alongX, const Vector& alongY) const {
    const std::optional<uint32_t> face = FaceOf(at);
    if (kind == ETexture::Cube && !face)
        return {};
    const auto squaredLength = [&](Vector step) {
        if (kind == ETexture::Cube)
            step = StepOnFace(*face, at, step);
        // Dot takes its factors as independent, so -1 to 1 squared would reach down to -1.
        std::ranges::transform(step, step.begin(), Abs);
        // Keeps the logarithm finite for a step of zero: the level is then (-60 + 6) / 2 = -27,
        // which Sample clamps to 0.
        return Max(Dot(step, step, kind == ETexture::Volume ? 3 : 2), 0x1p-60);
    };
    const SValue longer = Max(squaredLength(alongX), squaredLength(alongY));
    // Half the logarithm of a square: a step of 0.25 gives 0.0625 * 64 = 4, so level 1.
    return Widen(Log2(longer * (kSide * kSide)) * 0.5, 0, 1 / 32.0);
}

Vector STexture::Sample(const Vector& coordinates, SValue level) const {
    Vector at = coordinates;
    uint32_t face = 0;
    if (kind == ETexture::Cube) {
        if (!FaceOf(at))
            return AnyTexel();
        face = *FaceOf(at);
        at = Facing(face, at);
        at = {at[0] / at[2] * 0.5 + 0.5, at[1] / at[2] * 0.5 + 0.5};
    }
    // A level of 1.499 may round to 1 or 2; an undefined one may be any.
    const SValue levels = level.IsDefined()
                              ? Clamp(Floor(Widen(level, 0, 1 / 256.0) + 0.5), 0, Levels() - 1)
                              : SValue(0, Levels() - 1);
    std::optional<Vector> result;
    for (uint32_t l = levels.low; l <= levels.high; ++l) {
        const int side = kSide >> l;
        Vector places = {TexelsAt(at[0], side), TexelsAt(at[1], side),
            kind == ETexture::Volume ? TexelsAt(at[2], side) : 0};
        for (SValue& place : std::span(places).first(3)) {
            // Undefined places fail this as well. Only the ends of a range are read below, so a
            // wider one would miss texels between them.
            if (!(place.high - place.low <= 1 && place.Magnitude() < 0x1p14))
                return AnyTexel();
            if (kind == ETexture::Cube)
                place = Clamp(place, 0, side - 1);
        }
        for (uint32_t corner = 0; corner < 8; ++corner) {
            const auto place = [&](uint32_t axis) {
                // Wraps negative places too, as `side` is a power of two: -1 & 7 is 7.
                return int(corner >> axis & 1 ? places[axis].high : places[axis].low) & (side - 1);
            };
            const std::array<float, 4> texel = Texel(l, place(0), place(1), face + place(2));
            if (!result)
                result = {texel[0], texel[1], texel[2], texel[3]};
            for (uint32_t i = 0; i < 4; ++i)
                (*result)[i] = Either((*result)[i], texel[i]);
        }
    }
    return *result;
}

} // namespace shader_model
