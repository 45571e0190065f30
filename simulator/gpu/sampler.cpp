#include "simulator/gpu/sampler.h"

#include <cmath>

namespace sim {
namespace {

using S = SSamplerState;

// Rounds a place in a texture to the eight bits of fraction that the hardware keeps.
float Snap(float texels) {
    return std::nearbyint(Clamp(texels, -0x1p22f, 0x1p22f) * 256) / 256;
}

// Answers which texel is read for an index that may lie outside the texture, and -1 for the border.
int32_t Address(int32_t index, int32_t size, uint32_t addressing) {
    switch (addressing) {
    case S::kWrap:
        return (index % size + size) % size;
    case S::kMirror:
        index = (index % (2 * size) + 2 * size) % (2 * size);
        return index < size ? index : 2 * size - 1 - index;
    case S::kBorder:
        return index >= 0 && index < size ? index : -1;
    case S::kMirrorOnce:
        return std::min(index < 0 ? -1 - index : index, size - 1);
    default:
        return std::clamp(index, 0, size - 1);
    }
}

void AddWeighted(Vector4& sum, const Vector4& value, float weight) {
    for (uint32_t i = 0; i < 4; ++i)
        sum[i] += value[i] * weight;
}

} // namespace

SSamplerState SSamplerState::Decode(const std::array<uint32_t, 4>& s, uint32_t generation) {
    if (Bit(s[0], 31))
        Refuse("a sampler that is off is read");
    SSamplerState state;
    const bool isSixth = generation == kGeneration6;
    state.leastLod = isSixth ? Bits(s[1], 31, 22) / 64.0f : Bits(s[1], 31, 20) / 256.0f;
    state.greatestLod = isSixth ? Bits(s[1], 21, 12) / 64.0f : Bits(s[1], 19, 8) / 256.0f;
    state.bias = isSixth ? SignExtend(Bits(s[0], 13, 3), 11) / 64.0f
                         : SignExtend(Bits(s[0], 13, 1), 13) / 256.0f;
    state.comparison = isSixth ? Bits(s[0], 2, 0) : Bits(s[1], 3, 1);
    const uint32_t modes = isSixth ? s[1] : s[3];
    state.addressing = {Bits(modes, 8, 6), Bits(modes, 5, 3), Bits(modes, 2, 0)};
    state.missingColoursAreOne = Bit(s[0], 29);
    state.baseLevel = Bits(s[0], 26, 22);
    state.mipFilter = Bits(s[0], 21, 20);
    state.magnify = Bits(s[0], 19, 17);
    state.minify = Bits(s[0], 16, 14);
    state.borderOffset = Above(s[2], 5);
    state.hasKey = Bit(s[3], 25);
    state.keyNumber = Bits(s[3], 24, 23);
    state.keyMakesBlack = Bit(s[3], 22);
    state.greatestAnisotropy = 2 * (Bits(s[3], 21, 19) + 1);
    return state;
}

CSampler::CSampler(const SSurface& surface, const SSamplerState& state, const SLookup& lookup)
    : surface_(surface), state_(state), lookup_(lookup) {
    axes_ = surface.type == ESurfaceType::Line ? 1 : surface.type == ESurfaceType::Volume ? 3 : 2;
    if (surface.type == ESurfaceType::Cube && lookup.namesFace) {
        slice_ = Clamp(lookup.at[2], 0.0f, 5.0f);
        for (uint32_t i = 0; i < 2; ++i) {
            at_[i] = lookup.at[i] / 2 + 0.5f;
            alongX_[i] = lookup.alongX[i] / 2;
            alongY_[i] = lookup.alongY[i] / 2;
        }
    } else if (surface.type == ESurfaceType::Cube) {
        ProjectOntoFace();
    } else {
        for (uint32_t i = 0; i < axes_; ++i) {
            at_[i] = lookup.at[i];
            alongX_[i] = lookup.alongX[i];
            alongY_[i] = lookup.alongY[i];
        }
        if (axes_ < 3)
            slice_ = Clamp<float>(std::nearbyint(lookup.at[axes_]), 0, surface.depth - 1);
    }
    if (lookup.lod)
        lod_ = *lookup.lod;
    else
        MeasureFootprint();
    lod_ = Clamp(lod_ + lookup.bias + state.bias, -32.0f, 32.0f);
}

void CSampler::ProjectOntoFace() {
    // Along which axis, and in which direction, a coordinate on a face of a cube runs.
    struct SAxis {
        uint32_t index;
        float sign;
    };
    constexpr SAxis kFaces[6][2] = {{{2, -1}, {1, -1}}, {{2, 1}, {1, -1}}, {{0, 1}, {2, 1}},
        {{0, 1}, {2, -1}}, {{0, 1}, {1, -1}}, {{0, -1}, {1, -1}}};
    const Vector4& d = lookup_.at;
    const float x = std::abs(d[0]), y = std::abs(d[1]), z = std::abs(d[2]);
    const uint32_t major = z >= x && z >= y ? 2 : y >= x ? 1 : 0;
    slice_ = 2 * major + (d[major] < 0);
    for (uint32_t i = 0; i < 2; ++i) {
        const SAxis axis = kFaces[slice_][i];
        const auto project = [&](const Vector4& step) {
            return axis.sign * (d[axis.index] + step[axis.index]) /
                       std::abs(d[major] + step[major]) / 2 +
                   0.5f;
        };
        at_[i] = project({});
        alongX_[i] = project(lookup_.alongX) - at_[i];
        alongY_[i] = project(lookup_.alongY) - at_[i];
    }
}

CSampler::Place CSampler::SizeOf(uint32_t level) const {
    return {
        float(surface_.Width(level)), float(surface_.Height(level)), float(surface_.Slices(level))};
}

void CSampler::MeasureFootprint() {
    const Place size = SizeOf(surface_.firstLevel);
    const auto length = [&](const Place& step) {
        return std::hypot(step[0] * size[0], step[1] * size[1], step[2] * size[2]);
    };
    const float x = length(alongX_), y = length(alongY_);
    float longer = std::max(x, y);
    if (state_.minify == S::kAnisotropic && longer > 1) {
        const float ratio =
            Clamp(longer / std::max(std::min(x, y), 1.0f), 1.0f, state_.greatestAnisotropy);
        longerAxis_ = x > y ? alongX_ : alongY_;
        taps_ = std::ceil(ratio);
        longer /= ratio;
    }
    lod_ = Snap(std::log2(longer));
}

Vector4 CSampler::Sample() {
    // A face that the surface state leaves out has nothing but the border.
    if (surface_.type == ESurfaceType::Cube && !lookup_.namesFace &&
        !Bit(surface_.faces, uint32_t(slice_)))
        return {};
    const float last = surface_.lastLevel - surface_.firstLevel;
    const float greatest = std::min(state_.greatestLod, last);
    const float least = std::min(state_.leastLod, last);
    const bool magnifies = std::min(lod_, state_.greatestLod) <= state_.baseLevel;
    const uint32_t filter = magnifies ? state_.magnify : state_.minify;
    if (magnifies || state_.mipFilter == S::kNoLevels)
        return FilterLevel(surface_.firstLevel + uint32_t(least), filter);

    const float lod = std::max(std::min(lod_, greatest), least);
    if (state_.mipFilter == S::kNearestLevel)
        return FilterLevel(surface_.firstLevel + uint32_t(lod + 0.5f), filter);
    const uint32_t finer = lod;
    const Vector4 fine = FilterLevel(surface_.firstLevel + finer, filter);
    if (lod == finer)
        return fine;
    Vector4 sum = {};
    AddWeighted(sum, fine, 1 - (lod - finer));
    AddWeighted(sum, FilterLevel(surface_.firstLevel + finer + 1, filter), lod - finer);
    return sum;
}

Vector4 CSampler::FilterLevel(uint32_t level, uint32_t filter) {
    const bool isLinear = filter == S::kLinear || filter == S::kAnisotropic;
    if (filter != S::kAnisotropic || taps_ == 1)
        return Filter(at_, level, isLinear);
    Vector4 sum = {};
    for (uint32_t tap = 0; tap < taps_; ++tap) {
        Place at = at_;
        for (uint32_t i = 0; i < axes_; ++i)
            at[i] += longerAxis_[i] * ((tap + 0.5f) / taps_ - 0.5f);
        AddWeighted(sum, Filter(at, level, true), 1.0f / taps_);
    }
    return sum;
}

CSampler::Place CSampler::InTexels(const Place& at, uint32_t level) const {
    Place texels = SizeOf(level);
    for (uint32_t i = 0; i < 3; ++i)
        texels[i] = i < axes_ ? Snap(at[i] * texels[i]) + lookup_.offset[i] : 0;
    return texels;
}

Vector4 CSampler::Filter(const Place& at, uint32_t level, bool isLinear) {
    const Place texels = InTexels(at, level);
    Index first = {};
    Place share = {};
    for (uint32_t i = 0; i < axes_; ++i) {
        const float place = isLinear ? texels[i] - 0.5f : texels[i];
        first[i] = std::floor(place);
        share[i] = isLinear ? place - first[i] : 0;
    }
    // Where nothing is filtered, the texel is answered without any arithmetic, so that integers and
    // infinities stay as they are.
    if (share == Place{})
        return Fetch(first, level);
    Vector4 sum = {};
    for (uint32_t corner = 0; corner < 1u << axes_; ++corner) {
        Index index = first;
        float weight = 1;
        for (uint32_t i = 0; i < axes_; ++i) {
            index[i] += Bit(corner, i);
            weight *= Bit(corner, i) ? share[i] : 1 - share[i];
        }
        if (weight > 0)
            AddWeighted(sum, Fetch(index, level), weight);
    }
    return sum;
}

Vector4 CSampler::Gather(uint32_t channel) {
    const uint32_t level = surface_.firstLevel;
    const Place texels = InTexels(at_, level);
    const int32_t x = std::floor(texels[0] - 0.5f), y = std::floor(texels[1] - 0.5f);
    return {Fetch({x, y + 1, 0}, level)[channel], Fetch({x + 1, y + 1, 0}, level)[channel],
        Fetch({x + 1, y, 0}, level)[channel], Fetch({x, y, 0}, level)[channel]};
}

// Reads one texel. A comparison that holds between texel and reference means shadow.
Vector4 CSampler::Fetch(const Index& index, uint32_t level) {
    const Place size = SizeOf(level);
    Index inside = {0, 0, int32_t(slice_)};
    for (uint32_t i = 0; i < axes_; ++i)
        inside[i] = Address(index[i], size[i],
            surface_.type == ESurfaceType::Cube ? S::kClamp : state_.addressing[i]);
    Vector4 texel = state_.border;
    if (inside[0] >= 0 && inside[1] >= 0 && inside[2] >= 0)
        texel = Interpret(
            surface_.Load({uint32_t(inside[0]), uint32_t(inside[1]), uint32_t(inside[2]), level}));
    if (lookup_.reference) {
        const bool isFloat = surface_.format->number == ENumber::Float;
        const float reference =
            isFloat ? *lookup_.reference : Clamp(*lookup_.reference, 0.0f, 1.0f);
        texel.fill(Holds(state_.comparison, texel[0], reference) ? 0 : 1);
    }
    return texel;
}

Vector4 CSampler::Interpret(Vector4 texel) {
    constexpr uint32_t kShifts[] = {16, 8, 0, 24}; // of red, green, blue and alpha in a colour
    const SFormat& format = *surface_.format;
    if (format.packing == EPacking::Palette && !state_.palette.empty()) {
        const uint32_t colour =
            state_.palette[std::lround(texel[0] * ((1 << format.fields[0].bits) - 1))];
        for (uint32_t i = 0; i < (format.fields[3].bits ? 3u : 4u); ++i)
            texel[i] = (colour >> kShifts[i] & 0xFF) / 255.0f;
    }
    if (state_.missingColoursAreOne && format.fields[0].bits && !format.IsInteger()) {
        for (uint32_t i = 1; i < 3; ++i)
            texel[i] = format.fields[i].bits ? texel[i] : 1;
    }
    if (!state_.hasKey)
        return texel;
    for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t byte = Clamp(texel[i], 0.0f, 1.0f) * 255 + 0.5f;
        if (byte < (state_.keyLow >> kShifts[i] & 0xFF) ||
            byte > (state_.keyHigh >> kShifts[i] & 0xFF))
            return texel;
    }
    hasMetKey_ = !state_.keyMakesBlack;
    return state_.keyMakesBlack ? Vector4{} : texel;
}

} // namespace sim
