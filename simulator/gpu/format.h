// Decodes surfaces and vertex elements from bytes to four values, and back.
#pragma once

#include <string_view>

#include "simulator/gpu/bits.h"

namespace sim {

enum class ENumber : uint8_t { Unorm, Srgb, Snorm, Float, Uint, Sint, Uscaled, Sscaled };

enum class EPacking : uint8_t {
    Plain,
    Palette, // the texel is an index into a palette, in the red field
    Block1,
    Block2,
    Block3,
    Block4,
    Block5, // 4 x 4 texels together
    Video,  // two texels together; they read as Cr, Y, Cb
};

struct SFormat {
    struct SField {
        uint8_t shift = 0;
        uint8_t bits = 0; // how many bits the channel has; 0 where the format lacks it
        ENumber number = ENumber::Unorm;
    };

    uint32_t code = 0;
    uint32_t bytes = 0; // the size of a texel, or of a whole block where there are blocks
    ENumber number = ENumber::Unorm;
    EPacking packing = EPacking::Plain;
    // The fields of red, green, blue and alpha. In video formats: Cr, the first Y, Cb, the second
    // Y.
    std::array<SField, 4> fields = {};

    bool IsInteger() const { return number == ENumber::Uint || number == ENumber::Sint; }
    bool IsCompressed() const { return packing >= EPacking::Block1 && packing <= EPacking::Block5; }
    uint32_t BlockWidth() const { return IsCompressed() ? 4 : packing == EPacking::Video ? 2 : 1; }
    uint32_t BlockHeight() const { return IsCompressed() ? 4 : 1; }

    // Decodes the texel at x, y within the block. Missing colours are 0, a missing alpha is 1.
    Vector4 Decode(const uint8_t* block, uint32_t x = 0, uint32_t y = 0) const;
    // Writes a texel. Bit n of `channels` lets channel n be written.
    void Encode(const Vector4& value, uint32_t channels, uint8_t* texel) const;
};

// Answers the format of a code, and refuses a code that it doesn't know.
const SFormat& FormatOf(uint32_t code);

} // namespace sim
