// The start code and header of an AVC slice. It ends in the middle of a byte, where the engine goes
// on with the macroblocks.
#pragma once

#include "media/encode/avc/encoded_picture.h"
#include "media/encode/bit_writer.h"

namespace Media {

void PutAvcSliceHeader(
    CBitWriter& bits, const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice);

// Whether the slice's weights are in its header, and so must be the engine's.
bool HasExplicitWeights(const SAvcPictureParameters& picture, const SAvcSliceParameters& slice);

} // namespace Media
