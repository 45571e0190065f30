#include "simulator/gpu/surface_state.h"

#include "simulator/gpu/bits.h"

namespace sim {
namespace {

using Words = std::span<const uint32_t>;

// DecodeSixth and DecodeSeventh read the fields whose places differ between generation 6 and the
// later ones. They answer a target's level, or a texture's number of further levels.
uint32_t DecodeSixth(Words s, SSurfaceState& surface) {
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

uint32_t DecodeSeventh(Words s, SSurfaceState& surface) {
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
    return Bits(s[5], 3, 0);
}

} // namespace

SSurfaceState SSurfaceState::Decode(Words s, bool isWritten, uint32_t generation) {
    const bool isSeventh = generation > kGeneration6;
    SSurfaceState surface;
    surface.type = static_cast<ESurfaceType>(Bits(s[0], 31, 29));
    if (surface.type == ESurfaceType::None)
        return surface;
    if (isSeventh && !isWritten && !Bits(s[7], 27, 16))
        Refuse("a surface of which no channel can be read");
    surface.formatCode = Bits(s[0], 26, 18);
    surface.faces = Bits(s[0], 5, 0);
    surface.depth = Bits(s[3], 31, 21) + 1;
    const uint32_t levels = isSeventh ? DecodeSeventh(s, surface) : DecodeSixth(s, surface);

    // The number of a buffer's last element is spread over the three sizes.
    if (surface.type >= ESurfaceType::Buffer) {
        surface.width = (Bits(surface.width - 1, 6, 0) | (surface.height - 1) << 7 |
                            (surface.depth - 1) << (isSeventh ? 21 : 20)) +
                        1;
        surface.height = surface.depth = 1;
        return surface;
    }
    if (isWritten)
        surface.firstLevel = levels;
    surface.lastLevel = isWritten ? levels : surface.firstLevel + levels;
    surface.origin = {4 * Bits(s[5], 31, 25), 2 * Bits(s[5], 23, 20)};
    if (Bit(s[0], 12)) {
        surface.rowStep = 2;
        surface.origin.y += Bit(s[0], 11);
    }
    return surface;
}

} // namespace sim
