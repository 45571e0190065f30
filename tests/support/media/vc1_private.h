// What an application that parses VC-1's picture headers sends beside the public buffers.
#pragma once

#include "simulator/media/codecs/vc1/headers.h"

using SVc1Extension = std::array<uint8_t, 12>;

SVc1Extension MakeVc1Extension(
    const sim::vc1::SSequence& sequence, const sim::vc1::SPicture& header);
// A bit plane for each of three elements; two macroblocks a byte.
std::vector<uint8_t> PackVc1Planes(
    const sim::vc1::SSequence& sequence, const sim::vc1::SPicture& header);
