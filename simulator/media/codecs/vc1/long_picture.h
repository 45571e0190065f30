// The picture command of an engine that doesn't parse headers: it has their elements, and names a
// buffer with the planes.
//
// What applications and the engine agree on, and the driver only hands on: vector modes count as
// EVectorMode does. Two macroblocks of a row share a byte of the planes, the first in its low half.
// There intra pictures have field transforms, AC predictions and overlaps, from the lowest bit;
// predicted ones have nothing, skipped and four vectors; others direct, skipped and forward.
#pragma once

#include "simulator/media/codecs/picture.h"
#include "simulator/media/codecs/vc1/headers.h"

namespace sim::vc1 {

// False for elements that no stream has.
bool ReadLongPicture(const SVideoPicture& commands, SSequence& sequence, SPicture& header);

// By code. Scale factors are fractions of 256.
inline constexpr std::array<uint8_t, 21> kScaleFactors{128, 85, 170, 64, 192, 51, 102, 153, 204, 43,
    215, 37, 74, 111, 148, 185, 222, 32, 96, 160, 224};

// The planes that a picture has in a macroblock's half byte, from the lowest bit.
std::array<SPlane SPicture::*, 3> GetStoredPlanes(EType type);
// All planes by their bit in the mask of those that are raw.
inline constexpr std::array<SPlane SPicture::*, 7> kPlanes{&SPicture::fourVectors,
    &SPicture::direct, &SPicture::skipped, &SPicture::fieldTransforms, &SPicture::forward,
    &SPicture::acPredictions, &SPicture::overlaps};

} // namespace sim::vc1
