// The commands by which a decoder comes from its own order of a slice's references to the caller's.
#pragma once

#include <array>

#include "media/encode/avc/encoded_picture.h"

namespace Media {

struct SListModification {
    // The kinds as the stream tells them.
    enum class EKind : uint32_t { NumberBelow, NumberAbove, LongTermNumber, End };
    struct SCommand {
        EKind kind;
        // The distance from the number of the picture before, less 1, or a long-term number.
        uint32_t value;
    };

    std::array<SCommand, SAvcSliceParameters::kListLength> commands;
    uint32_t count = 0;
};

SListModification GetListModification(
    const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice, uint32_t list);

} // namespace Media
