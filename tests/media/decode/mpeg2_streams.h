// Streams of MPEG-2 to play, in the order in which they are decoded.
#pragma once

#include <random>

#include "simulator/media/codecs/mpeg2_writer.h"

// A frame, or a field, with all headers before it.
struct SMpeg2Unit {
    // As a parser of macroblocks hands it on: with coefficients behind the quantiser, in raster
    // order, and vectors for macroblocks that the stream skips.
    struct SMacroblock {
        uint32_t address = 0;
        bool isSkipped = false;
        sim::SMpeg2Macroblock as;
        std::array<std::array<int32_t, 64>, 6> coefficients{};
    };

    bool StartsGroup() const { return bytes[3] == 0xB3; }

    std::vector<uint8_t> bytes;
    // Only streams by chance have them.
    std::vector<SMacroblock> macroblocks;
};
using SMpeg2Stream = std::vector<SMpeg2Unit>;

struct SMpeg2Encoding {
    uint32_t width = 64;
    uint32_t height = 64;
    uint32_t frames = 12;
    uint32_t framesInGroup = 12;
    uint32_t bidirectional = 2; // in a row
    bool isInterlaced = false;
    bool hasAlternateTools = false; // scan, scale and intra codes
};

// By a real encoder. Each group begins with its sequence header.
SMpeg2Stream EncodeMpeg2(const SMpeg2Encoding& encoding);

// Of everything that a stream can be made of, frames and fields in turn. Sizes are macroblocks; the
// height is even.
SMpeg2Stream MakeMpeg2ByChance(uint32_t seed, uint32_t width, uint32_t height, uint32_t frames);
