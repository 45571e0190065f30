// H.264 streams for tests, as a real encoder makes them of a moving picture, and what a plain
// decoder makes of them.
#pragma once

#include <cstdint>
#include <functional>

#include <x264.h> // needs the one above

#include "support/media/avc_player.h"

// A picture as NV12, row after row without padding.
struct SAvcImage {
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint8_t> pixels;
};

using SAvcStream = std::vector<SAvcUnits>; // in the order of decoding

// `wish` changes what the encoder is asked for. One frame can be noise, to which no other refers.
SAvcStream EncodeAvc(uint32_t width, uint32_t height, uint32_t frameCount,
    const std::function<void(x264_param_t&)>& wish = {}, uint32_t seed = 0, uint32_t noiseAt = ~0u,
    bool isPartlyStill = false);

// The same macroblocks, but each frame becomes a field of one twice as high. The encoder must have
// used variable-length codes, whose meaning doesn't change with that, and no weights in P frames,
// for which it lists references twice.
SAvcStream MakeFields(const SAvcStream& stream);

// Each frame comes by chance from the first stream, two of whose pictures become its fields, or
// from the second one, which is twice as high. What holds for streams of fields alone holds for
// both.
SAvcStream MixFieldsAndFrames(
    const SAvcStream& ofFields, const SAvcStream& ofFrames, uint32_t seed);

// Key frames are no IDR pictures any more, but let all order counts begin anew.
SAvcStream CountAnewAtKeyFrames(const SAvcStream& stream);

// Order counts come the second of three ways, and bottom fields are far from top ones.
SAvcStream CountFromOffsets(const SAvcStream& stream);

// The same macroblocks, but some references are kept for the long term, at once or later on, and
// others for as long as there is room. The encoder must have used no weights in P frames.
SAvcStream KeepForLongTerm(const SAvcStream& stream, uint32_t seed);

// Frames, pairs of macroblocks or fields, with everything that the encoder can be asked for.
SAvcStream EncodeAvcByChance(uint32_t seed);

// Of each picture, the frame in which it lies.
std::vector<SAvcImage> DecodePlainly(const SAvcStream& stream);
