// The compression function of SHA-1 (FIPS 180-4), for the random generator that is built on it.
// No caller reaches this: that generator has none.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace crypto {

inline constexpr int kSha1BlockSize = 64;
using Sha1State = std::array<uint32_t, 5>;

void Sha1CompressBlock(std::span<const uint8_t, kSha1BlockSize> block, Sha1State& state);
// Compresses one block after the other; what is left of less than a block is not read.
void Sha1CompressBlocks(std::span<const uint8_t> data, Sha1State& state);

} // namespace crypto
