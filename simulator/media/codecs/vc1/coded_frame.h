// A VC-1 frame as the engine was given it: the headers, and the macroblocks' bits as they came.
#pragma once

#include <optional>

#include "simulator/media/codecs/vc1/headers.h"
#include "simulator/media/left_data.h"

namespace sim::vc1 {

struct SSlice {
    CBitReader GetBits() const { return CBitReader(bytes, firstBit); }

    uint32_t row = 0;
    std::vector<uint8_t> bytes;
    uint32_t firstBit = 0;
};

// A frame that is coded as a whole, or one field.
struct SCodedField {
    SPicture header;
    std::vector<SSlice> slices;
};

// A frame whose pictures leave their vectors to the B pictures before it.
struct SCodedFrame : SCodedPicture {
    SSequence sequence;
    std::optional<SCodedField> first;
    std::optional<SCodedField> second;
};

// Writes the frame as a decoder of whole streams takes it. A field that the frame lacks has a
// header, but no macroblocks: that leaves its rows as they are.
std::vector<uint8_t> WriteFrame(const SCodedFrame& frame);
// Writes a frame that only makes room for a reference.
std::vector<uint8_t> WriteEmptyFrame(
    const SSequence& sequence, ECoding coding, EType type = EType::I);

} // namespace sim::vc1
