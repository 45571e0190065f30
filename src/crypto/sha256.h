// SHA-256 (FIPS 180-4), in pieces or at once.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "crypto/sha256_compression.h"

namespace crypto {

using Sha256Value = std::array<uint8_t, 32>;

// A digest under way. A new context has seen no data; a copy goes on by itself.
struct Sha256Context {
    Sha256State state = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A, 0x510E527F, 0x9B05688C,
        0x1F83D9AB, 0x5BE0CD19};
    // The number of bytes so far. The last of them wait in the block until they fill it.
    uint64_t byteCount = 0;
    std::array<uint8_t, kSha256BlockSize> block;
};

void Sha256Reset(Sha256Context& context);
void Sha256Update(std::span<const uint8_t> data, Sha256Context& context);
// The digest of the data so far; more can be added afterwards.
Sha256Value Sha256Final(const Sha256Context& context);
// Writes the first bytes of the digest, as many as there is room for.
// No caller reaches this.
void Sha256FinalTruncated(std::span<uint8_t> value, const Sha256Context& context);
Sha256Value Sha256FinalReset(Sha256Context& context); // No caller reaches this.

Sha256Value Sha256Digest(std::span<const uint8_t> data);

} // namespace crypto
