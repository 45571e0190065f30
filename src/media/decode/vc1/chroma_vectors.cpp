#include "media/decode/vc1/chroma_vectors.h"

#include <algorithm>
#include <bit>
#include <climits>

namespace Media {

namespace {

// The median over the blocks whose bits are set; for an even number of blocks, the mean of the
// middle two. 0 for fewer than two blocks.
int32_t GetMedian(const SVc1Vectors& luma, int32_t SVc1Vector::*component, uint32_t blocks) {
    int32_t sum = 0, least = INT_MAX, greatest = INT_MIN;
    for (uint32_t block = 0; block < luma.size(); ++block) {
        if (blocks >> block & 1) {
            const int32_t value = luma[block].*component;
            sum += value;
            least = std::min(least, value);
            greatest = std::max(greatest, value);
        }
    }
    const int32_t count = std::popcount(blocks);
    return count > 2 ? (sum - least - greatest) / (count - 2) : count == 2 ? sum / 2 : 0;
}

SVc1Vector Combine(const SVc1Vectors& luma, uint32_t blocks) {
    return ToChroma(
        {GetMedian(luma, &SVc1Vector::x, blocks), GetMedian(luma, &SVc1Vector::y, blocks)});
}

} // namespace

SVc1Vector ToChroma(SVc1Vector luma) {
    const auto halve = [](int32_t value) { return (value + ((value & 3) == 3)) >> 1; };
    return {halve(luma.x), halve(luma.y)};
}

SVc1Vector ToHalfPixels(SVc1Vector chroma) {
    return {chroma.x / 2 * 2, chroma.y / 2 * 2};
}

SVc1Vector CodecHal_Vc1ChromaMv(uint32_t intraPattern, const SVc1Vectors& luma) {
    uint32_t moving = 0;
    for (uint32_t block = 0; block < luma.size(); ++block)
        moving |= (~intraPattern >> (3 - block) & 1) << block;
    return Combine(luma, moving);
}

SFieldChroma CodecHal_Vc1FieldChromaMv(
    uint32_t fieldSelects, bool isBottomField, bool isFast, SVc1Vectors& luma) {
    for (uint32_t block = 0; block < luma.size(); ++block)
        luma[block].y += GetParityOffset(isBottomField, fieldSelects >> block & 1);
    // The chroma refers to the field that most blocks refer to; at two each, to that of the
    // picture's own parity.
    const int32_t toBottom = std::popcount(fieldSelects & 15);
    const bool refersToBottom = toBottom == 2 ? isBottomField : toBottom > 2;
    const SVc1Vector vector = Combine(luma, (refersToBottom ? fieldSelects : ~fieldSelects) & 15);
    return {isFast ? ToHalfPixels(vector) : vector, refersToBottom};
}

} // namespace Media
