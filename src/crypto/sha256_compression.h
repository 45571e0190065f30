// The compression function of SHA-256 over whole blocks.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace crypto {

inline constexpr int kSha256BlockSize = 64;
using Sha256State = std::array<uint32_t, 8>;

// Compresses one block after the other, in the fastest way that this processor knows; what is left
// of less than a block is not read.
void Sha256CompressBlocks(std::span<const uint8_t> data, Sha256State& state);

// The two ways of Sha256CompressBlocks. The second needs a processor with instructions for SHA-256.
void Sha256CompressPortably(std::span<const uint8_t> data, Sha256State& state);
void Sha256CompressWithInstructions(std::span<const uint8_t> data, Sha256State& state);
bool HasSha256Instructions();

} // namespace crypto
