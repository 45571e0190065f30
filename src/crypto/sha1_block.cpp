/*
 * Mixes 64-byte blocks into a five-word state that the caller sets up and keeps. Neither function
 * pads the data or adds its length, so a full digest needs that done beforehand.
 */
#include "crypto/sha1_block.h"

#include <bit>

#include "crypto/byte_strings.h"

namespace crypto {

void Sha1CompressBlock(std::span<const uint8_t, kSha1BlockSize> block, Sha1State& state) {
    uint32_t schedule[80];
    for (int i = 0; i < 16; ++i)
        schedule[i] = LoadBigEndian(&block[4 * i]);
    for (int i = 16; i < 80; ++i) {
        // The rotation by one bit is what sets SHA-1 apart from its predecessor SHA-0.
        schedule[i] =
            std::rotl(schedule[i - 3] ^ schedule[i - 8] ^ schedule[i - 14] ^ schedule[i - 16], 1);
    }

    constexpr uint32_t kRoundConstants[] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
    // The rounds work on copies, because the final sum still needs the old state.
    auto [a, b, c, d, e] = state;
    for (int i = 0; i < 80; ++i) {
        const int phase = i / 20;
        // Rounds 0 to 19 let b choose between c and d, rounds 40 to 59 take the majority, and the
        // others take the parity.
        const uint32_t mixed = phase == 0   ? (b & c) ^ (~b & d)
                               : phase == 2 ? (b & c) ^ (b & d) ^ (c & d)
                                            : b ^ c ^ d;
        const uint32_t next = std::rotl(a, 5) + mixed + e + kRoundConstants[phase] + schedule[i];
        e = d;
        d = c;
        c = std::rotl(b, 30);
        b = a;
        a = next;
    }
    state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d, state[4] + e};
}

void Sha1CompressBlocks(std::span<const uint8_t> data, Sha1State& state) {
    for (; data.size() >= kSha1BlockSize; data = data.subspan(kSha1BlockSize))
        Sha1CompressBlock(data.first<kSha1BlockSize>(), state);
}

} // namespace crypto
