#include "simulator/gpu/surface.h"

namespace sim {
namespace {

using State = std::array<uint32_t, 8>;

constexpr uint32_t kRawFormat = 511;
constexpr uint32_t kBytesFormat = 323;

// Answers the field that holds a target's level or a texture's number of further levels.
uint32_t DecodeSixth(const State& s, SSurface& surface) {
    surface.width = Bits(s[2], 18, 6) + 1;
    surface.height = Bits(s[2], 31, 19) + 1;
    surface.pitch = Bits(s[3], 20, 3) + 1;
    surface.tiling = !Bit(s[3], 1) ? ETiling::Linear : Bit(s[3], 0) ? ETiling::Y : ETiling::X;
    surface.firstSlice = Bits(s[4], 27, 17);
    surface.firstLevel = Bits(s[4], 31, 28);
    surface.samples = 1 << Bits(s[4], 6, 4);
    surface.alignment.y = Bit(s[5], 24) ? 4 : 2;
    if (Bit(s[0], 10) && Bits(s[2], 5, 2))
        Refuse("a surface whose levels lie to the right");
    return Bits(s[2], 5, 2);
}

uint32_t DecodeSeventh(const State& s, SSurface& surface, const CMemory& memory) {
    surface.width = Bits(s[2], 13, 0) + 1;
    surface.height = Bits(s[2], 29, 16) + 1;
    surface.pitch = Bits(s[3], 18, 0) + 1;
    surface.tiling = !Bit(s[0], 14) ? ETiling::Linear : Bit(s[0], 13) ? ETiling::Y : ETiling::X;
    surface.firstSlice = Bits(s[4], 28, 18);
    surface.firstLevel = Bits(s[5], 7, 4);
    surface.samples = 1 << Bits(s[4], 5, 3);
    surface.areSamplesInterleaved = Bit(s[4], 6);
    surface.slicesHoldOneLevel = Bit(s[0], 10);
    surface.alignment = {Bit(s[0], 15) ? 8u : 4u, Bit(s[0], 16) ? 4u : 2u};
    if (Bit(s[6], 0)) {
        surface.auxiliary = memory.From(Above(s[6], 12), "an auxiliary surface");
        surface.auxiliaryPitch = (Bits(s[6], 11, 3) + 1) * 128;
        for (uint32_t i = 0; i < 4; ++i)
            surface.clearColour[i] =
                surface.format->IsInteger() ? AsFloat(Bit(s[7], 31 - i)) : Bit(s[7], 31 - i);
    }
    return Bits(s[5], 3, 0);
}

} // namespace

SSurface SSurface::Decode(
    const State& s, bool isTarget, uint32_t generation, const CMemory& memory) {
    SSurface surface;
    surface.type = static_cast<ESurfaceType>(Bits(s[0], 31, 29));
    if (surface.type == ESurfaceType::None)
        return surface;
    const uint32_t code = Bits(s[0], 26, 18);
    surface.format = &FormatOf(code == kRawFormat ? kBytesFormat : code);
    surface.memory = isTarget ? memory.From(s[1], "a target", ECache::Targets)
                              : memory.From(s[1], "a texture or buffer", ECache::Textures);
    surface.depth = Bits(s[3], 31, 21) + 1;
    const uint32_t levels =
        generation == kGeneration6 ? DecodeSixth(s, surface) : DecodeSeventh(s, surface, memory);

    if (surface.type >= ESurfaceType::Buffer) {
        const uint32_t depthShift = generation == kGeneration6 ? 20 : 21;
        surface.width = (Bits(surface.width - 1, 6, 0) | (surface.height - 1) << 7 |
                            (surface.depth - 1) << depthShift) +
                        1;
        surface.height = surface.depth = 1;
        return surface;
    }
    if (isTarget)
        surface.firstLevel = levels;
    surface.lastLevel = isTarget ? levels : surface.firstLevel + levels;
    surface.origin = {4 * Bits(s[5], 31, 25), 2 * Bits(s[5], 23, 20)};
    if (Bit(s[0], 12)) {
        surface.rowStep = 2;
        surface.origin.y += Bit(s[0], 11);
    }
    if (surface.tiling != ETiling::Linear &&
        (s[1] % kTileBytes || surface.pitch % TileWidth(surface.tiling)))
        Refuse("a tiled surface at address ", std::hex, s[1], std::dec, " with a pitch of ",
            surface.pitch);
    surface.LayOut(generation);
    return surface;
}

SPoint SSurface::AlignedSize(uint32_t level) const {
    SPoint size = {Width(level), Height(level)};
    if (samples > 1 && areSamplesInterleaved)
        size = {RoundUp(size.x, 2) * samples / 2, RoundUp(size.y, 2) * 2};
    return {RoundUp(size.x, alignment.x), RoundUp(size.y, alignment.y)};
}

void SSurface::LayOut(uint32_t generation) {
    if (lastLevel >= levelOrigins_.size() || samples > 8)
        Refuse("a surface with ", lastLevel + 1, " levels and ", samples, " samples");
    if (format->IsCompressed())
        alignment = {4, 4};
    for (uint32_t level = 1; level <= lastLevel; ++level) {
        const SPoint before = levelOrigins_[level - 1];
        const SPoint size = AlignedSize(level - 1);
        if (type == ESurfaceType::Volume) {
            const uint32_t inRow = 1 << (level - 1);
            levelOrigins_[level] = {
                0, before.y + RoundUp(Slices(level - 1), inRow) / inRow * size.y};
        } else {
            levelOrigins_[level] =
                level == 2 ? SPoint{size.x, before.y} : SPoint{before.x, before.y + size.y};
        }
    }
    sliceHeight_ = AlignedSize(0).y;
    if (!slicesHoldOneLevel)
        sliceHeight_ += AlignedSize(1).y + (generation == kGeneration6 ? 11 : 12) * alignment.y;
}

uint32_t SSurface::Slices(uint32_t level) const {
    return type == ESurfaceType::Volume ? std::max(depth >> level, 1u)
           : type == ESurfaceType::Cube ? 6 * depth
                                        : depth;
}

SPoint SSurface::PlaceOf(const STexel& texel) const {
    SPoint at = {texel.x, texel.y * rowStep};
    uint32_t slice = firstSlice + texel.slice;
    if (samples > 1 && areSamplesInterleaved) {
        at.x =
            (at.x & ~1u) * samples / 2 + (at.x & 1) + 2 * (texel.sample & 1) + (texel.sample & 4);
        at.y = (at.y & ~1u) * 2 + (at.y & 1) + (texel.sample & 2);
    } else {
        slice = slice * samples + texel.sample;
    }
    if (type == ESurfaceType::Volume) {
        const SPoint size = AlignedSize(texel.level);
        at.x += slice % (1 << texel.level) * size.x;
        at.y += (slice >> texel.level) * size.y;
    } else {
        at.y += slice * sliceHeight_;
    }
    const SPoint start = levelOrigins_[texel.level];
    return {origin.x + start.x + at.x, origin.y + start.y + at.y};
}

uint64_t SSurface::OffsetOf(const STexel& texel) const {
    if (type >= ESurfaceType::Buffer)
        return uint64_t{texel.x} * pitch;
    const SPoint at = PlaceOf(texel);
    return TiledOffset(tiling, pitch, uint64_t{at.x} / format->BlockWidth() * format->bytes,
        at.y / format->BlockHeight());
}

Vector4 SSurface::Load(const STexel& texel) const {
    return format->Decode(memory.Read(OffsetOf(texel), format->bytes),
        texel.x % format->BlockWidth(), texel.y % format->BlockHeight());
}

void SSurface::Store(const STexel& texel, const Vector4& value, uint32_t channels) const {
    uint8_t* const place = memory.Write(OffsetOf(texel), format->bytes);
    if (format->packing != EPacking::Video)
        return format->Encode(value, channels, place);
    // Each texel of a pair gives its own luma; the first gives the blue chroma, the second the red.
    format->Encode({value[0], value[1], value[2], value[1]}, texel.x % 2 ? 0b1001 : 0b0110, place);
}

SPoint SSurface::ClearBlock() const {
    if (samples > 1)
        return {1, 1};
    return tiling == ETiling::Y ? SPoint{32 / format->bytes, 4} : SPoint{64 / format->bytes, 2};
}

uint64_t SSurface::ClearBitOf(uint32_t x, uint32_t y) const {
    const SPoint block = ClearBlock();
    const uint64_t bitsInRow = samples > 1 ? 8 * auxiliaryPitch : auxiliaryPitch;
    return y / block.y * bitsInRow + x / block.x;
}

bool SSurface::IsFastCleared(uint32_t x, uint32_t y) const {
    return HasAuxiliary() && auxiliary.IsSet(ClearBitOf(x, y));
}

void SSurface::MarkFastCleared(uint32_t x, uint32_t y) const {
    auxiliary.Set(ClearBitOf(x, y), true);
}

void SSurface::ResolveFastClear(uint32_t x, uint32_t y) const {
    if (!IsFastCleared(x, y))
        return;
    const SPoint block = ClearBlock();
    for (uint32_t i = 0; i < block.x * block.y * samples; ++i) {
        const uint32_t pixel = i / samples;
        Store({x - x % block.x + pixel % block.x, y - y % block.y + pixel / block.x, 0, 0,
                  i % samples},
            clearColour);
    }
    auxiliary.Set(ClearBitOf(x, y), false);
}

} // namespace sim
