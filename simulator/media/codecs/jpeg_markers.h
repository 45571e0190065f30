// The bytes that begin a segment of a JPEG file, behind 0xFF.
#pragma once

#include <cstdint>

namespace sim {

enum class EJpegMarker : uint8_t {
    Frame = 0xC0,
    Huffman = 0xC4,
    ImageStart = 0xD8,
    ImageEnd,
    Scan,
    Quantisation,
    RestartInterval = 0xDD,
};

} // namespace sim
