// The vector of a VC-1 macroblock's chroma, from those of its luma. All vectors count quarters of a
// pixel.
#pragma once

#include <array>
#include <cstdint>

namespace Media {

struct SVc1Vector {
    uint32_t Pack() const { return uint32_t(uint16_t(y)) << 16 | uint16_t(x); }
    bool operator==(const SVc1Vector&) const = default;

    int32_t x = 0;
    int32_t y = 0;
};
using SVc1Vectors = std::array<SVc1Vector, 4>;

SVc1Vector ToChroma(SVc1Vector luma);
// Rounds towards 0, for fast chroma motion.
SVc1Vector ToHalfPixels(SVc1Vector chroma);
// What a vector gains when its field refers to the other one.
constexpr int32_t GetParityOffset(bool isBottomField, bool refersToBottom) {
    return 2 * (refersToBottom - isBottomField);
}

// The chroma's vector for a progressive macroblock with four vectors. Bit 3 of the pattern says
// that block 0 is intra.
SVc1Vector CodecHal_Vc1ChromaMv(uint32_t intraPattern, const SVc1Vectors& luma);

struct SFieldChroma {
    SVc1Vector vector;
    bool refersToBottom;
};
// The chroma's vector in a field, where bit 0 of `fieldSelects` says that block 0 refers to a
// bottom field. The luma vectors get their parity offsets.
SFieldChroma CodecHal_Vc1FieldChromaMv(
    uint32_t fieldSelects, bool isBottomField, bool isFast, SVc1Vectors& luma);

} // namespace Media
