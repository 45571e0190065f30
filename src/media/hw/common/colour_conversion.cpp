#include "media/hw/common/colour_conversion.h"

#include <algorithm>
#include <iterator>

namespace Media {

namespace {

using enum EColourConversion;

constexpr int32_t kOne = 1 << 20;
constexpr int32_t kLumaOffset = 16 * kOne + kOne / 2;
constexpr int32_t kChromaOffset = 128 * kOne + kOne / 2;

// How one byte of the result comes from the three of the source, lowest first.
struct SRow {
    int32_t factors[3];
    int32_t offset;
};
using Matrix = SRow[3];

constexpr Matrix kMatrices[] = {
    // YuvToYuv and RgbToRgb.
    {{{0, kOne, 0}, 0}, {{0, 0, kOne}, 0}, {{kOne, 0, 0}, 0}},
    {{{kOne, 0, 0}, 0}, {{0, kOne, 0}, 0}, {{0, 0, kOne}, 0}},
    // Bt601ToRgb and Bt709ToRgb.
    {{{0, 2115221, 1220944}, -289759113}, {{-852459, -410792, 1220944}, 142685306},
        {{1673556, 0, 1220944}, -233225935}},
    {{{0, 2215014, 1220944}, -303056874}, {{-558796, -223608, 1220944}, 80612518},
        {{1879825, 0, 1220944}, -260152738}},
    // RgbToBt601 and RgbToBt709.
    {{{460551, -305128, -155423}, kChromaOffset}, {{102662, 528618, 269262}, kLumaOffset},
        {{-74897, -385654, 460551}, kChromaOffset}},
    {{{460551, -355018, -105533}, kChromaOffset}, {{65019, 644068, 191455}, kLumaOffset},
        {{-42230, -418321, 460551}, kChromaOffset}},
    // Bt601ToBt709 and Bt709ToBt601.
    {{{120109, 1068096, 0}, -17348690}, {{-222989, -123902, kOne}, 43935334},
        {{1075151, 78783, 0}, -12961448}},
    {{{-115995, 1037935, 0}, 0xFF53F8}, {{205678, 106528, kOne}, -38546702},
        {{1031267, -75957, 0}, 12462326}},
};

uint32_t Convert(uint32_t colour, EColourConversion mode, bool roundsChromaAwayFromMiddle) {
    if (mode == Copy || mode > Bt709ToBt601)
        return colour;
    uint32_t result = colour & 0xFF000000;
    for (uint32_t byte = 0; byte < 3; ++byte) {
        const SRow& row = kMatrices[uint32_t(mode) - 1][byte];
        int32_t sum = row.offset;
        for (uint32_t source = 0; source < 3; ++source)
            sum += row.factors[source] * int32_t(colour >> 8 * source & 0xFF);
        const bool isChroma = mode >= RgbToBt601 && byte != 1;
        if (roundsChromaAwayFromMiddle && isChroma && sum < kChromaOffset)
            sum -= kOne;
        result |= std::clamp(sum >> 20, 0, 255) << 8 * byte;
    }
    return result;
}

// The family of a colour space: 0 for RGB, 1 for BT.601, 2 for BT.709; -1 for all else.
int32_t GetFamily(EColourSpace space) {
    constexpr int32_t kFamilies[] = {-1, 0, -1, 1, 2, 1, 2};
    return uint32_t(space) < std::size(kFamilies) ? kFamilies[uint32_t(space)] : -1;
}

} // namespace

std::optional<EColourConversion> MediaHw_GetColorConversionMode(
    EColourSpace source, EColourSpace target) {
    constexpr EColourConversion kModes[3][3] = {{RgbToRgb, RgbToBt601, RgbToBt709},
        {Bt601ToRgb, YuvToYuv, Bt601ToBt709}, {Bt709ToRgb, Bt709ToBt601, YuvToYuv}};
    if (GetFamily(source) < 0 || GetFamily(target) < 0)
        return std::nullopt;
    return kModes[GetFamily(source)][GetFamily(target)];
}

uint32_t ConvertPaletteEntry(uint32_t colour, EColourConversion mode) {
    return Convert(colour, mode, false);
}

uint32_t MediaHw_ConvertColor(uint32_t colour, EColourConversion mode) {
    return Convert(colour, mode, true);
}

} // namespace Media
