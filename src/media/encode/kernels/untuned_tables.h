// The tables that steer the kernels' decisions, as far as they have not been tuned.
//
// The tables belong with the kernels, and only a few of their rows are known here. Those stand
// exactly; every other row repeats the nearest known one. A stream made with them is valid but
// larger than it need be: whoever supplies kernels should supply these tables, too.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/encode/encode_picture.h"

namespace Media {

// Eight records of a search path and four sets of costs.
using SSearchTable = std::array<std::array<uint32_t, 32>, 8>;
static_assert(sizeof(SSearchTable) == 1024);

// The table for P and B pictures, for both codecs: each record has the path, at most 56 steps of
// it.
SSearchTable MakeInterSearchTable(std::span<const uint32_t> path);

// Generation 7.5 has the modes' costs among its AVC constants.
const std::array<uint32_t, 5>& GetModeCosts(EPictureType type);

} // namespace Media
