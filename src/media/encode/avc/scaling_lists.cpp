/*
 * Completes the scaling lists of a sequence or picture into the raster-order matrices that a
 * decoder would arrive at. Both public functions first settle which source applies: flat values,
 * the defaults, the lists sent, or the matrices inherited from the sequence. Lists are expanded by
 * Decode, so the fallbacks inside a list are handled in one place. The result for the sequence is
 * what GetPictureMatrices expects as its inherited matrices.
 */
#include "media/encode/avc/scaling_lists.h"

#include <algorithm>
#include <cstring>

#include "media/hw/common/scan_tables.h"

namespace Media {

namespace {

constexpr uint8_t kFlatValue = 16;

// The standard's default lists for intra, then for inter, in zig-zag order.
// clang-format off
constexpr uint8_t kDefaults4x4[2][16] = {
    { 6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42},
    {10, 14, 14, 20, 20, 20, 24, 24, 24, 24, 27, 27, 27, 30, 30, 34},
};
constexpr uint8_t kDefaults8x8[2][64] = {
    { 6, 10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23,
     23, 23, 23, 23, 23, 25, 25, 25, 25, 25, 25, 25, 27, 27, 27, 27,
     27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29, 31, 31, 31, 31, 31,
     31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42},
    { 9, 13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21,
     21, 21, 21, 21, 21, 22, 22, 22, 22, 22, 22, 22, 24, 24, 24, 24,
     24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27,
     27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35},
};
// clang-format on

// A 0 ends a list: the value before it fills the rest, and without one the default does.
template <size_t kCount>
void Decode(const uint8_t (&sent)[kCount], const uint8_t (&fallback)[kCount],
    const std::array<uint8_t, kCount>& scan, uint8_t (&matrix)[kCount]) {
    // A leading 0 replaces the whole list. Neither choice then starts with 0, so length is at
    // least 1 and length - 1 can't wrap.
    const uint8_t* list = sent[0] ? sent : fallback;
    // A 4x4 list sent as 8, 12, 0 has length 2, so positions 2 to 15 in scan order all get 12.
    const size_t length = std::find(list, list + kCount, 0) - list;
    for (size_t i = 0; i < kCount; ++i)
        matrix[scan[i]] = list[std::min(i, length - 1)];
}

SAvcMatrices Decode(const SAvcMatrices& lists) {
    SAvcMatrices matrices;
    // Indices 0 to 2 are intra and 3 to 5 inter, so i / 3 picks the row of defaults.
    for (uint32_t i = 0; i < std::size(lists.lists4x4); ++i)
        Decode(lists.lists4x4[i], kDefaults4x4[i / 3], kZigZag4x4, matrices.lists4x4[i]);
    for (uint32_t i = 0; i < std::size(lists.lists8x8); ++i)
        Decode(lists.lists8x8[i], kDefaults8x8[i], kZigZag8x8, matrices.lists8x8[i]);
    return matrices;
}

SAvcMatrices GetDefaults() {
    return Decode({});
}

} // namespace

SAvcMatrices GetSequenceMatrices(
    const SAvcSequenceParameters& sequence, const SAvcMatrices& lists) {
    if (sequence.hasMatrices)
        return sequence.hasLists ? Decode(lists) : GetDefaults();
    SAvcMatrices flat;
    // Filling by bytes works because each matrix entry is a single byte.
    std::memset(&flat, kFlatValue, sizeof flat);
    return flat;
}

SAvcMatrices GetPictureMatrices(const SAvcSequenceParameters& sequence,
    const SAvcMatrices& inherited, const SAvcPictureParameters& picture,
    const SAvcMatrices& lists) {
    if (!picture.hasMatrices)
        return inherited;
    if (picture.hasLists)
        return Decode(lists);
    // Without matrices in the sequence the fallback is the default lists, not the flat matrices
    // that were inherited.
    if (!sequence.hasMatrices)
        return GetDefaults();
    // Only luma's lists fall back on the sequence; chroma's fall back on luma's.
    SAvcMatrices matrices = inherited;
    // The order matters: 2 copies from 1 after 1 has taken luma's list from 0. In the same way 5
    // gets the list of 3 through 4.
    for (const uint32_t chroma : {1, 2, 4, 5})
        std::ranges::copy(matrices.lists4x4[chroma - 1], matrices.lists4x4[chroma]);
    return matrices;
}

} // namespace Media
