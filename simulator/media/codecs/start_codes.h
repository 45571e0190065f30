// How the units of a stream are told apart: each begins with two zeros, a one and its code, and no
// bytes inside of it may look like that.
#pragma once

#include "simulator/media/codecs/bit_stream.h"

namespace sim {

constexpr uint32_t kStartCodeBytes = 4;

// Fills the last byte up, and writes a start code behind it.
void PutStartCode(CBitWriter& bits, uint8_t code);

// H.264 and VC-1 put an extra byte into what would look like a start code. Escape inserts such
// bytes, Unescape takes them out.
std::vector<uint8_t> Escape(std::span<const uint8_t> bytes);
std::vector<uint8_t> Unescape(std::span<const uint8_t> bytes);

} // namespace sim
