#include "simulator/gpu/surface.h"

namespace sim {
namespace {

using State = std::array<uint32_t, 8>;

constexpr uint32_t kRawFormat = 511;
constexpr uint32_t kBytesFormat = 323;

void DecodeAuxiliary(const State& s, SSurface& surface, const CMemory& memory) {
    if (!Bit(s[6], 0))
        return;
    surface.auxiliary = memory.From(Above(s[6], 12), "an auxiliary surface");
    surface.auxiliaryPitch = (Bits(s[6], 11, 3) + 1) * 128;
    for (uint32_t i = 0; i < 4; ++i)
        surface.clearColour[i] =
            surface.format->IsInteger() ? AsFloat(Bit(s[7], 31 - i)) : Bit(s[7], 31 - i);
}

} // namespace

SSurface SSurface::Decode(
    const State& s, bool isTarget, uint32_t generation, const CMemory& memory) {
    SSurface surface;
    static_cast<SSurfaceState&>(surface) = SSurfaceState::Decode(s, isTarget, generation);
    if (surface.type == ESurfaceType::None)
        return surface;
    surface.format =
        &FormatOf(surface.formatCode == kRawFormat ? kBytesFormat : surface.formatCode);
    surface.memory = isTarget ? memory.From(s[1], "a target", ECache::Targets)
                              : memory.From(s[1], "a texture or buffer", ECache::Textures);
    if (surface.type >= ESurfaceType::Buffer)
        return surface;
    if (generation != kGeneration6)
        DecodeAuxiliary(s, surface, memory);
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
    // In a video format two texels share their chroma. Each writes its own luma. The first one also
    // writes the blue chroma, the second the red.
    format->Encode({value[0], value[1], value[2], value[1]}, texel.x % 2 ? 0b1001 : 0b0110, place);
}

SPoint SSurface::ClearBlock() const {
    if (samples > 1)
        return {1, 1};
    return tiling == ETiling::Y ? SPoint{32 / format->bytes, 4} : SPoint{64 / format->bytes, 2};
}

uint64_t SSurface::ClearBitOf(uint32_t x, uint32_t y) const {
    if (samples > 1)
        return 8 * TiledOffset(ETiling::Y, auxiliaryPitch, x * ControlBytes(), y);
    const SPoint block = ClearBlock();
    return uint64_t{y / block.y} * auxiliaryPitch + x / block.x;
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
