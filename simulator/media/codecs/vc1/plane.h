// A bit for each macroblock of a picture, which stands in the picture's header, or among the
// macroblock's own bits.
#pragma once

#include "simulator/media/codecs/bit_stream.h"

namespace sim::vc1 {

struct SPlane {
    bool isRaw = false;
    std::vector<bool> bits; // row by row
};

void CodePlane(CBitReader& reader, SPlane& plane, uint32_t columns, uint32_t rows);
// Writes the plane row by row. A plane without bits is all zeros.
void CodePlane(CBitWriter& writer, const SPlane& plane, uint32_t columns, uint32_t rows);

} // namespace sim::vc1
