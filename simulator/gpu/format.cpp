/*
 * Translates between the bits of a texel or compressed block and a vector of red, green, blue and
 * alpha. Each format is a row in a table built at compile time from a short text, which yields the
 * place, width and kind of number of each channel. Plain texels are then decoded and encoded field
 * by field; compressed blocks take a path of their own and can only be decoded. Pure integers
 * travel through the float vector as bit patterns, not as numeric values.
 */
#include "simulator/gpu/format.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "simulator/eu/real.h"

namespace sim {
namespace {

using enum ENumber;

// Fields are written from the lowest bit on, as "b5 g6 r5". Luminance is l, intensity i, padding x;
// a capital letter is a field without a sign among signed ones.
constexpr SFormat Format(
    uint32_t code, ENumber number, std::string_view text, EPacking packing = EPacking::Plain) {
    // For "b5 g6 r5" blue gets bits 0 to 4, green 5 to 10 and red 11 to 15, which makes 2 bytes.
    // Padding matches no channel and only moves the shift.
    SFormat format = {code, 0, number, packing};
    uint32_t shift = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        const bool isCapital = text[at] <= 'Z';
        const char letter = text[at++] | 0x20;
        uint32_t bits = 0;
        for (; at < text.size() && text[at] != ' '; ++at)
            bits = 10 * bits + (text[at] - '0');
        for (uint32_t channel = 0; channel < 4; ++channel) {
            // Alpha in an sRGB format is stored linearly, so it must not go through the curve.
            const bool isLinear = isCapital || (number == Srgb && channel == 3);
            if (letter == "rgba"[channel] || letter == 'i' || (letter == 'l' && channel < 3))
                format.fields[channel] = {uint8_t(shift), uint8_t(bits), isLinear ? Unorm : number};
        }
        shift += bits;
    }
    format.bytes = shift / 8;
    return format;
}

constexpr std::string_view k32x4 = "r32 g32 b32 a32", k32x3 = "r32 g32 b32", k32x2 = "r32 g32";
constexpr std::string_view k16x4 = "r16 g16 b16 a16", k16x2 = "r16 g16";
constexpr std::string_view k8x4 = "r8 g8 b8 a8", k8x2 = "r8 g8";

// FormatOf searches the table from the start, so the rows need no order. Of a compressed block's
// text only the total size matters, because DecodeBlock finds the channels by itself.
constexpr SFormat kFormats[] = {
    Format(0, Float, k32x4),
    Format(1, Sint, k32x4),
    Format(2, Uint, k32x4),
    Format(3, Unorm, k32x4),
    Format(4, Snorm, k32x4),
    Format(6, Float, "r32 g32 b32 x32"),
    Format(7, Sscaled, k32x4),
    Format(8, Uscaled, k32x4),
    Format(64, Float, k32x3),
    Format(65, Sint, k32x3),
    Format(66, Uint, k32x3),
    Format(128, Unorm, k16x4),
    Format(129, Snorm, k16x4),
    Format(130, Sint, k16x4),
    Format(131, Uint, k16x4),
    Format(132, Float, k16x4),
    Format(133, Float, k32x2),
    Format(134, Sint, k32x2),
    Format(135, Uint, k32x2),
    Format(136, Float, "r32 x32"),
    Format(137, Uint, "x32 g8 x24"),
    Format(142, Unorm, "r16 g16 b16 x16"),
    Format(143, Float, "r16 g16 b16 x16"),
    Format(147, Sscaled, k16x4),
    Format(148, Uscaled, k16x4),
    Format(192, Unorm, "b8 g8 r8 a8"),
    Format(193, Srgb, "b8 g8 r8 a8"),
    Format(194, Unorm, "r10 g10 b10 a2"),
    Format(195, Srgb, "r10 g10 b10 a2"),
    Format(196, Uint, "r10 g10 b10 a2"),
    Format(197, Snorm, "r10 g10 b10 A2"),
    Format(199, Unorm, k8x4),
    Format(200, Srgb, k8x4),
    Format(201, Snorm, k8x4),
    Format(202, Sint, k8x4),
    Format(203, Uint, k8x4),
    Format(204, Unorm, k16x2),
    Format(205, Snorm, k16x2),
    Format(206, Sint, k16x2),
    Format(207, Uint, k16x2),
    Format(208, Float, k16x2),
    Format(209, Unorm, "b10 g10 r10 a2"),
    Format(210, Srgb, "b10 g10 r10 a2"),
    Format(214, Sint, "r32"),
    Format(215, Uint, "r32"),
    Format(216, Float, "r32"),
    Format(217, Unorm, "r24 x8"),
    Format(218, Uint, "x24 g8"),
    Format(224, Unorm, "i24 x8"),
    Format(225, Unorm, "l24 x8"),
    Format(227, Float, "i32"),
    Format(228, Float, "l32"),
    Format(233, Unorm, "b8 g8 r8 x8"),
    Format(234, Srgb, "b8 g8 r8 x8"),
    Format(235, Unorm, "r8 g8 b8 x8"),
    Format(236, Srgb, "r8 g8 b8 x8"),
    Format(238, Unorm, "b10 g10 r10 x2"),
    Format(241, Unorm, "r32"),
    Format(243, Uscaled, "r10 g10 b10 x2"),
    Format(244, Sscaled, k8x4),
    Format(245, Uscaled, k8x4),
    Format(246, Sscaled, k16x2),
    Format(247, Uscaled, k16x2),
    Format(256, Unorm, "b5 g6 r5"),
    Format(257, Srgb, "b5 g6 r5"),
    Format(258, Unorm, "b5 g5 r5 a1"),
    Format(259, Srgb, "b5 g5 r5 a1"),
    Format(260, Unorm, "b4 g4 r4 a4"),
    Format(261, Srgb, "b4 g4 r4 a4"),
    Format(262, Unorm, k8x2),
    Format(263, Snorm, k8x2),
    Format(264, Sint, k8x2),
    Format(265, Uint, k8x2),
    Format(266, Unorm, "r16"),
    Format(267, Snorm, "r16"),
    Format(268, Sint, "r16"),
    Format(269, Uint, "r16"),
    Format(270, Float, "r16"),
    Format(273, Unorm, "i16"),
    Format(274, Unorm, "l16"),
    Format(276, Unorm, "l8 a8"),
    Format(280, Srgb, "l8 a8"),
    Format(281, Snorm, "r5 g5 B6"),
    Format(282, Unorm, "b5 g5 r5 x1"),
    Format(283, Srgb, "b5 g5 r5 x1"),
    Format(320, Unorm, "r8"),
    Format(321, Snorm, "r8"),
    Format(322, Sint, "r8"),
    Format(323, Uint, "r8"),
    Format(324, Unorm, "a8"),
    Format(325, Unorm, "i8"),
    Format(326, Unorm, "l8"),
    Format(327, Unorm, "l4 a4", EPacking::Palette),
    Format(328, Unorm, "a4 l4", EPacking::Palette),
    Format(331, Unorm, "l8", EPacking::Palette),
    Format(332, Srgb, "l8"),
    Format(386, Unorm, "g8 b8 a8 r8", EPacking::Video),
    Format(387, Unorm, "r8 g8 b8 a8", EPacking::Video),
    Format(399, Unorm, "g8 r8 a8 b8", EPacking::Video),
    Format(400, Unorm, "b8 g8 r8 a8", EPacking::Video),
    Format(390, Unorm, "i64", EPacking::Block1),
    Format(395, Srgb, "i64", EPacking::Block1),
    Format(391, Unorm, "i128", EPacking::Block2),
    Format(396, Srgb, "i128", EPacking::Block2),
    Format(392, Unorm, "i128", EPacking::Block3),
    Format(397, Srgb, "i128", EPacking::Block3),
    Format(393, Unorm, "r64", EPacking::Block4),
    Format(394, Unorm, "r64 g64", EPacking::Block5),
};

// `bits` must lie between 1 and 32, since 0 would shift by 32, which is undefined; callers skip
// fields without bits. 5 bits give 31.
uint32_t LargestOf(uint32_t bits) {
    return ~0u >> (32 - bits);
}

// Extracts a field's bits. No field crosses a doubleword.
uint32_t Extract(const uint8_t* bytes, uint32_t size, uint32_t shift, uint32_t bits) {
    // Bytes at `size` and beyond are not read, so a short texel counts as filled up with zeros. A
    // field at shift 37 is taken from bytes 4 to 7, shifted by 5.
    uint32_t word = 0;
    const uint32_t first = shift / 32 * 4;
    for (uint32_t i = first; i < std::min(size, first + 4); ++i)
        word |= uint32_t{bytes[i]} << 8 * (i - first);
    return word >> shift % 32 & LargestOf(bits);
}

float FromSrgb(float value) {
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

// Undoes FromSrgb. Values are expected between 0 and 1, to which BitsOf clamps them.
float ToSrgb(float value) {
    return value <= 0.0031308f ? value * 12.92f : 1.055f * std::pow(value, 1 / 2.4f) - 0.055f;
}

float ValueOf(uint32_t raw, SFormat::SField field) {
    const double largest = LargestOf(field.bits);
    switch (field.number) {
    case Unorm:
        return raw / largest;
    case Srgb:
        return FromSrgb(raw / largest);
    case Snorm:
        // The lowest code lies below -1 and is raised: with 8 bits, -128 / 127 is about -1.008.
        return std::max(SignExtend(raw, field.bits) / std::floor(largest / 2), -1.0);
    case Float:
        return field.bits == 32 ? AsFloat(raw) : eu::FromHalf(raw);
    case Uint:
        // An integer keeps its bits inside the float, so that large values lose nothing.
        return AsFloat(raw);
    case Sint:
        return AsFloat(SignExtend(raw, field.bits));
    case Uscaled:
        return raw;
    default:
        return SignExtend(raw, field.bits);
    }
}

// Normalised and integer values out of range go to the nearest end. A negative result has bits set
// above a narrow field, which Encode masks off.
uint32_t BitsOf(float value, SFormat::SField field) {
    const uint32_t largest = LargestOf(field.bits);
    const int32_t half = largest / 2;
    switch (field.number) {
    case Unorm:
        // Adding 0.5 rounds to the nearest code: 0.5 with 8 bits gives 127.5 + 0.5 = 128.
        return Clamp<double>(value, 0, 1) * largest + 0.5;
    case Srgb:
        return ToSrgb(Clamp(value, 0.0f, 1.0f)) * largest + 0.5;
    case Snorm:
        return std::isnan(value) ? 0 : std::lround(Clamp<double>(value, -1, 1) * half);
    case Float:
        return field.bits == 32 ? AsWord(value) : eu::ToHalf(value);
    case Uint:
        return std::min(AsWord(value), largest);
    case Sint:
        return std::clamp<int32_t>(AsWord(value), -half - 1, half);
    default:
        Refuse("scaled formats can't be written");
    }
}

// Decodes a block that has two colours, and two bits for each texel. Without `alwaysHasFour` the
// order of the colours can ask for three colours and a transparent black.
Vector4 DecodeColours(const uint8_t* block, uint32_t texel, bool alwaysHasFour) {
    const SFormat& ends = FormatOf(256);
    // The ends have no alpha field, so Decode gives them alpha 1 and the blend keeps it.
    const Vector4 first = ends.Decode(block), second = ends.Decode(block + 2);
    const uint32_t choice = Extract(block, 8, 32 + 2 * texel, 2);
    const bool hasFour = alwaysHasFour || Extract(block, 8, 0, 16) > Extract(block, 8, 16, 16);
    if (!hasFour && choice == 3)
        return {};
    // Choices 0 and 1 are the ends themselves. With four colours, 2 and 3 lie one third and two
    // thirds along; with three, 2 is the middle.
    const float share = choice < 2 ? choice : hasFour ? (choice - 1) / 3.0f : 0.5f;
    Vector4 colour;
    for (uint32_t i = 0; i < 4; ++i)
        colour[i] = std::lerp(first[i], second[i], share);
    return colour;
}

// Decodes a block that has two values, and three bits for each texel.
float DecodeRamp(const uint8_t* block, uint32_t texel) {
    // The two ends fill the lowest 16 bits, so the choices begin at bit 16; texel 15 has bits 61
    // to 63.
    uint64_t choices;
    std::memcpy(&choices, block, sizeof choices);
    const uint32_t choice = choices >> (16 + 3 * texel) & 7;
    const bool hasEight = block[0] > block[1];
    if (!hasEight && choice >= 6)
        return choice - 6;
    // With eight values, choice 7 lies 6/7 of the way from the first end to the second. With six,
    // choice 5 lies 4/5 of the way, and 6 and 7 were answered above as 0 and 1.
    const float share = choice < 2 ? choice : (choice - 1) / (hasEight ? 7.0f : 5.0f);
    return std::lerp(block[0] / 255.0f, block[1] / 255.0f, share);
}

Vector4 DecodeBlock(const SFormat& format, const uint8_t* block, uint32_t texel) {
    if (format.packing >= EPacking::Block4) {
        const float green = format.packing == EPacking::Block5 ? DecodeRamp(block + 8, texel) : 0;
        return {DecodeRamp(block, texel), green, 0, 1};
    }
    // The colours are the last 8 bytes of a block, behind the alpha where there is one. Only
    // Block1 may fall back to three colours.
    Vector4 colour =
        DecodeColours(block + format.bytes - 8, texel, format.packing != EPacking::Block1);
    if (format.packing == EPacking::Block2)
        colour[3] = Extract(block, 8, 4 * texel, 4) / 15.0f;
    if (format.packing == EPacking::Block3)
        colour[3] = DecodeRamp(block, texel);
    // The curve is undone after blending, and alpha is left as it is.
    if (format.number == Srgb)
        std::transform(colour.begin(), colour.begin() + 3, colour.begin(), FromSrgb);
    return colour;
}

} // namespace

Vector4 SFormat::Decode(const uint8_t* block, uint32_t x, uint32_t y) const {
    if (IsCompressed())
        return DecodeBlock(*this, block, 4 * y + x);
    // Channels without a field read as 0, alpha as 1; integer formats need the integer 1 as a bit
    // pattern.
    Vector4 value = {0, 0, 0, IsInteger() ? AsFloat(1) : 1};
    for (uint32_t i = 0; i < 4; ++i) {
        if (const SField field = fields[i]; field.bits)
            value[i] = ValueOf(Extract(block, bytes, field.shift, field.bits), field);
    }
    // Two neighbouring texels share red and blue; the field read as alpha is the green of the
    // second.
    if (packing == EPacking::Video)
        return {value[0], value[x ? 3 : 1], value[2], 1};
    return value;
}

void SFormat::Encode(const Vector4& value, uint32_t channels, uint8_t* texel) const {
    if (IsCompressed())
        Refuse("format ", code, " can't be rendered to");
    uint32_t words[4] = {};
    // The old texel is read first, so that padding and channels not asked for keep their bits.
    std::memcpy(words, texel, bytes);
    // Red, green and blue all write the field of a luminance. The loop runs backwards, so that red
    // is the last and counts.
    for (uint32_t i = 4; i--;) {
        const SField field = fields[i];
        if (!field.bits || !Bit(channels, i))
            continue;
        const uint32_t mask = LargestOf(field.bits) << field.shift % 32;
        uint32_t& word = words[field.shift / 32];
        word = (word & ~mask) | (BitsOf(value[i], field) << field.shift % 32 & mask);
    }
    std::memcpy(texel, words, bytes);
}

// The answer refers into a static table, so callers may keep its address, as CDepthStencil does.
const SFormat& FormatOf(uint32_t code) {
    const SFormat* found = std::ranges::find(kFormats, code, &SFormat::code);
    if (found == std::end(kFormats))
        Refuse("format ", code, " is unknown");
    return *found;
}

} // namespace sim
