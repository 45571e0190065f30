/*
 * Mixes 64-byte blocks into a SHA-256 state in one of two ways that give the same result: plain
 * 32-bit arithmetic, or the SHA instructions of x86 processors. Sha256CompressBlocks asks the
 * processor on each call and picks the way. Both read the same round constants, add the state from
 * before a block to the outcome of its 64 rounds, and leave a last partial block unread. Padding
 * is up to the caller.
 */
#include "crypto/sha256_compression.h"

#include <cpuid.h>
#include <immintrin.h>

#include <bit>

#include "crypto/byte_strings.h"

namespace crypto {

namespace {

// The alignment is needed by _mm_load_si128, which loads four constants at a time and faults on
// other addresses.
alignas(16) constexpr uint32_t kRoundConstants[64] = {0x428A2F98, 0x71374491, 0xB5C0FBCF,
    0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5, 0xD807AA98, 0x12835B01, 0x243185BE,
    0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174, 0xE49B69C1, 0xEFBE4786, 0x0FC19DC6,
    0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA, 0x983E5152, 0xA831C66D, 0xB00327C8,
    0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967, 0x27B70A85, 0x2E1B2138, 0x4D2C6DFC,
    0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85, 0xA2BFE8A1, 0xA81A664B, 0xC24B8B70,
    0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070, 0x19A4C116, 0x1E376C08, 0x2748774C,
    0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3, 0x748F82EE, 0x78A5636F, 0x84C87814,
    0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2};

void CompressBlock(const uint8_t* block, Sha256State& state) {
    // The words that the rounds mix in. Each is made of earlier ones, at most sixteen words back,
    // so no more are kept.
    uint32_t schedule[16];
    for (int i = 0; i < 16; ++i)
        schedule[i] = LoadBigEndian(block + 4 * i);

    auto [a, b, c, d, e, f, g, h] = state;
    for (int round = 0; round < 64; round += 16) {
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) {
            // The first sixteen rounds use the block's words as they are; later ones replace the
            // oldest word just before its use.
            if (round > 0) {
                // Indices wrap around the ring: i + 14 is two words back, i + 9 seven and i + 1
                // fifteen, while schedule[i] still holds the word sixteen back. In round 16 this
                // adds words 9, 14 and 1 to word 0, the latter two after rotating and shifting.
                const uint32_t near = schedule[(i + 14) % 16];
                const uint32_t far = schedule[(i + 1) % 16];
                schedule[i] += schedule[(i + 9) % 16] +
                               (std::rotr(near, 17) ^ std::rotr(near, 19) ^ near >> 10) +
                               (std::rotr(far, 7) ^ std::rotr(far, 18) ^ far >> 3);
            }
            const uint32_t first = h + kRoundConstants[round + i] + schedule[i] +
                                   (std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25)) +
                                   ((e & f) ^ (~e & g));
            const uint32_t second = (std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22)) +
                                    ((a & b) ^ (a & c) ^ (b & c));
            // The order matters: each variable takes its neighbour's value before that one is
            // overwritten, and e needs d before d changes.
            h = g;
            g = f;
            f = e;
            e = d + first;
            d = c;
            c = b;
            b = a;
            a = first + second;
        }
    }
    const uint32_t sums[] = {a, b, c, d, e, f, g, h};
    for (int i = 0; i < 8; ++i)
        state[i] += sums[i];
}

} // namespace

void Sha256CompressPortably(std::span<const uint8_t> data, Sha256State& state) {
    for (; data.size() >= kSha256BlockSize; data = data.subspan(kSha256BlockSize))
        CompressBlock(data.data(), state);
}

// The instructions do two rounds at a time and keep the state as (a, b, e, f) and (c, d, g, h), the
// first in the highest lane.
__attribute__((target("sha,sse4.1"))) void Sha256CompressWithInstructions(
    std::span<const uint8_t> data, Sha256State& state) {
    // Reverses the bytes within each 32-bit lane, since the message words are big-endian and the
    // lanes little-endian.
    const __m128i swapBytes = _mm_set_epi32(0x0C0D0E0F, 0x08090A0B, 0x04050607, 0x00010203);
    __m128i abef = _mm_set_epi32(state[0], state[1], state[4], state[5]);
    __m128i cdgh = _mm_set_epi32(state[2], state[3], state[6], state[7]);

    for (; data.size() >= kSha256BlockSize; data = data.subspan(kSha256BlockSize)) {
        const __m128i abefBefore = abef;
        const __m128i cdghBefore = cdgh;
        __m128i schedule[4];
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) {
            // Four vectors form a ring of the last sixteen words; the one to be replaced holds the
            // words sixteen to thirteen back.
            __m128i& words = schedule[i % 4];
            if (i < 4) {
                words = _mm_loadu_si128(reinterpret_cast<const __m128i*>(&data[16 * i]));
                words = _mm_shuffle_epi8(words, swapBytes);
            } else {
                const __m128i last = schedule[(i + 3) % 4];
                // Joins the last two vectors and skips one word, which gives the four words that
                // start seven back. For i = 4, which makes words 16 to 19, these are words 9 to
                // 12.
                const __m128i sevenBack = _mm_alignr_epi8(last, schedule[(i + 2) % 4], 4);
                words = _mm_sha256msg1_epu32(words, schedule[(i + 1) % 4]);
                // The sum must be complete by now, as this instruction derives the upper two words
                // from the lower two that it has just finished.
                words = _mm_sha256msg2_epu32(_mm_add_epi32(words, sevenBack), last);
            }
            const __m128i constants =
                _mm_load_si128(reinterpret_cast<const __m128i*>(&kRoundConstants[4 * i]));
            const __m128i sums = _mm_add_epi32(words, constants);
            // Two rounds turn the old (a, b, e, f) into the new (c, d, g, h), so only the other
            // half is computed. The two variables swap roles here, and the second call swaps them
            // back.
            cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sums);
            // The instruction reads only the two lowest lanes, so the shuffle moves the sums for
            // the next two rounds down there.
            abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sums, 0x0E));
        }
        abef = _mm_add_epi32(abef, abefBefore);
        cdgh = _mm_add_epi32(cdgh, cdghBefore);
    }

    alignas(16) uint32_t lanes[8];
    _mm_store_si128(reinterpret_cast<__m128i*>(lanes), abef);
    _mm_store_si128(reinterpret_cast<__m128i*>(lanes + 4), cdgh);
    // The lowest lane is stored first, so lanes hold f, e, b, a and then h, g, d, c; the indices
    // restore the order from a to h.
    state = {lanes[3], lanes[2], lanes[7], lanes[6], lanes[1], lanes[0], lanes[5], lanes[4]};
}

// The processor is asked directly: the compiler's own way needs code that runs when the library is
// loaded.
bool HasSha256Instructions() {
    unsigned features, extendedFeatures, ignored;
    // Each query fails when the processor lacks that leaf, and the order of the tests keeps its
    // registers from being read then.
    return __get_cpuid(1, &ignored, &ignored, &features, &ignored) && (features & bit_SSE4_1) &&
           __get_cpuid_count(7, 0, &ignored, &extendedFeatures, &ignored, &ignored) &&
           (extendedFeatures & bit_SHA);
}

void Sha256CompressBlocks(std::span<const uint8_t> data, Sha256State& state) {
    // The check must come first, since a processor without these instructions would stop the
    // program with an illegal instruction.
    if (HasSha256Instructions())
        Sha256CompressWithInstructions(data, state);
    else
        Sha256CompressPortably(data, state);
}

} // namespace crypto
