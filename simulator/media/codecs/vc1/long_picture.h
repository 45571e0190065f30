// The picture command of an engine that doesn't parse headers: it has their elements, and names a
// buffer with the planes.
//
// Applications and the engine agree on the rest, which the driver only hands on. Vector modes count
// as EVectorMode does. Two macroblocks of a row share a byte of the planes, the first in its low
// half. In that half, from the lowest bit on, intra pictures have field transforms, AC predictions
// and overlaps; predicted ones have nothing, skipped and four vectors; others direct, skipped and
// forward.
#pragma once

#include "simulator/media/codecs/picture.h"
#include "simulator/media/codecs/vc1/headers.h"

namespace sim::vc1 {

// Answers false for elements that no stream has.
bool ReadLongPicture(const SVideoPicture& commands, SSequence& sequence, SPicture& header);

// The scale factors of B pictures, by code, as fractions of 256.
inline constexpr std::array<uint8_t, 21> kScaleFactors{128, 85, 170, 64, 192, 51, 102, 153, 204, 43,
    215, 37, 74, 111, 148, 185, 222, 32, 96, 160, 224};

// Answers the planes that a picture has in a macroblock's half byte, from the lowest bit on.
std::array<SPlane SPicture::*, 3> GetStoredPlanes(EType type);
// All planes, in the order of the bits that say which of them are raw.
inline constexpr std::array<SPlane SPicture::*, 7> kPlanes{&SPicture::fourVectors,
    &SPicture::direct, &SPicture::skipped, &SPicture::fieldTransforms, &SPicture::forward,
    &SPicture::acPredictions, &SPicture::overlaps};

} // namespace sim::vc1
