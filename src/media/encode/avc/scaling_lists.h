// The matrices that a decoder of an AVC stream will use, which the engine must use too.
#pragma once

#include "media/encode/avc/parameter_records.h"

namespace Media {

// GetSequenceMatrices and GetPictureMatrices take the lists in zig-zag order, as a parameter set
// would carry them, and answer matrices in raster order.
SAvcMatrices GetSequenceMatrices(const SAvcSequenceParameters& sequence, const SAvcMatrices& lists);
// `inherited` are the matrices of the sequence.
SAvcMatrices GetPictureMatrices(const SAvcSequenceParameters& sequence,
    const SAvcMatrices& inherited, const SAvcPictureParameters& picture, const SAvcMatrices& lists);

} // namespace Media
