// The deterministic random generator of FIPS 186-2 (appendix 3), built on SHA-1.
// No caller reaches this: the driver only checks signatures.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "crypto/big_num.h"
#include "crypto/sha1_block.h"

namespace crypto {

// The secret state and what shapes the output. Whoever draws numbers fills it: a state that anyone
// can guess gives numbers that anyone can guess. Numbers are words, least significant first.
struct RandomGenerator {
    static constexpr int kFewestKeyBits = 160;
    static constexpr int kMostKeyBits = 512;
    using Key = std::array<uint32_t, kMostKeyBits / 32>;
    using Output = std::array<uint32_t, 5>;

    int keyBits = 0;
    // Every five words of output are a number below this one.
    Output modulus = {};
    Sha1State chainingValue = {};
    // Added to the key for each output; zero when there is no seed.
    Key seed = {};
    Key key = {};
};

// These functions answer false, with nothing written, for a state that cannot work (a modulus of 0,
// a key that is shorter or longer than allowed) and for more bits than there is room for.
[[nodiscard]] bool RandomGenerate(std::span<uint32_t> words, RandomGenerator& generator);
// Fills as many words as hold the bits and clears the rest of the last one.
[[nodiscard]] bool RandomGenerateBits(
    std::span<uint32_t> words, int bits, RandomGenerator& generator);
[[nodiscard]] bool RandomGenerateBigNum(BigNum& number, int bits, RandomGenerator& generator);

// The one-way function that makes an output of the key.
RandomGenerator::Output RandomGeneratorG(
    const Sha1State& chainingValue, std::span<const uint8_t> block);

} // namespace crypto
