// The commands by which a decoder comes from its own order of a P slice's references to the
// caller's. Long-term references are never moved.
#pragma once

#include <array>

#include "media/encode/avc/encoded_picture.h"

namespace Media {

struct SListModification {
    struct SCommand {
        bool isAbove; // the picture's number, from that of the one before
        uint32_t distanceMinusOne;
    };

    std::array<SCommand, SAvcSliceParameters::kListLength> commands;
    uint32_t count = 0;
};

SListModification GetListModification(
    const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice);

} // namespace Media
