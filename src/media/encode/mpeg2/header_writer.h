// The headers of an MPEG-2 stream above its slices, which the video engine writes.
#pragma once

#include <array>
#include <optional>

#include "media/encode/bit_writer.h"
#include "media/encode/mpeg2/parameter_records.h"

namespace Media {

// The matrices of intra blocks and of the others, in zig-zag order. Where one is absent the
// standard's holds.
using SMpeg2Matrices = std::array<std::optional<std::array<uint8_t, 64>>, 2>;

// Also writes the sequence extension.
void CodecHal_Mpeg2WriteSequenceHeader(
    CBitWriter& bits, const SMpeg2SequenceParameters& sequence, const SMpeg2Matrices& matrices);
void CodecHal_Mpeg2WriteSequenceDisplayExtension(
    CBitWriter& bits, const SMpeg2DisplayParameters& display);
void CodecHal_Mpeg2WriteGopHeader(CBitWriter& bits, const SMpeg2PictureParameters& picture);
// Also writes the coding extension, that of a frame picture.
void CodecHal_Mpeg2WritePictureHeader(CBitWriter& bits, const SMpeg2PictureParameters& picture);

// For an engine that leaves the slices' headers to the driver; none of today's does.
// No caller reaches this.
SBitRun CodecHal_Mpeg2WriteSliceHeader(
    CBitWriter& bits, const SMpeg2SliceParameters& slice, uint32_t pictureHeight);

} // namespace Media
