// Holds the AVC encoder's parameters against what the encoder can write, and settles what it
// derives from them. Each function works on a copy, and answers false for parameters that it
// refuses.
#pragma once

#include <optional>

#include "media/encode/avc/encoded_picture.h"

namespace Media {

class CMediaDevice;

// Leaves the cropping that the stream is to have. The flag that resets the rate control stays only
// where it can be obeyed.
bool SettleAvcSequence(
    const CMediaDevice& device, const SEncoderSetup& setup, SAvcSequenceParameters& sequence);
SEncodeGeometry GetAvcGeometry(const SAvcSequenceParameters& sequence);
// How many frames a decoder is to keep for reference: more than the caller means to use, as far as
// the stream's level and its own words allow.
uint32_t GetMostHeldFrames(const SAvcSequenceParameters& sequence, const SAvcVuiParameters& vui);
bool WantsRateControl(const CMediaDevice& device, const SAvcSequenceParameters& sequence);

// Checks what needs no sequence. Leaves the QP in its range.
bool SettleAvcPicture(SAvcPictureParameters& picture);
void DropHighProfileTools(SAvcPictureParameters& picture);
// Takes out what the sequence's profile lacks.
bool FitToSequence(const SAvcSequenceParameters& sequence, SAvcPictureParameters& picture);

// The height of each slice but the last, where there are to be `sliceCount` slices.
std::optional<uint32_t> GetSliceRows(uint32_t pictureRows, uint32_t sliceCount);

// Checks a slice, once the picture has its references. Leaves the QP and the counts of references
// as the slice's header will tell them.
bool SettleAvcSlice(const SAvcEncodedPicture& picture, SAvcSliceParameters& slice);

} // namespace Media
