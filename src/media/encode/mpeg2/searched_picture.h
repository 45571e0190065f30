// An MPEG-2 picture as the kernels see it: every number checked, and the references looked up.
#pragma once

#include <array>
#include <span>

#include "media/encode/mpeg2/slice_groups.h"

namespace Media {

struct SMpeg2SearchedPicture {
    // Whether the picture's macroblocks may go by fields. Where the header rules that out, no
    // macroblock can say so.
    bool IsInterlacedFrame() const {
        return !common.IsField() && !parameters.HasFramePredictionOnly();
    }
    // 1 for the second field of a frame.
    uint32_t GetParity() const {
        return common.IsField() && common.IsBottomField() == parameters.IsTopFieldFirst();
    }

    const SEncodePicture& common;
    const SMpeg2PictureParameters& parameters;
    // There is at least one slice. The slices have their groups only in an encoder that packs.
    std::span<const SMpeg2CodedSlice> slices;
    // The forward and the backward reference; not live where there is none.
    const std::array<MediaOsSurface, 2>& references;
    // The data that the last I or P picture's search has written. Not live where that is not known.
    MediaOsResource previousData;
};

} // namespace Media
