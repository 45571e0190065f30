// Euclid's algorithm on magnitudes (see word_arithmetic.h), several divisions at a time.
#pragma once

#include <cstdint>

namespace crypto {

// The greatest common divisor of a and b, neither longer than kMostWords. Writes as many words as
// the longer of them has.
void GcdOfWords(const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* divisor);

// Finds the inverse of a, which must be below the modulus: the product of both leaves 1 when
// divided by the modulus. All three arrays have `count` words. Answers false, with nothing written,
// when there is no inverse.
[[nodiscard]] bool InvertWords(
    const uint32_t* a, const uint32_t* modulus, int count, uint32_t* inverse);

} // namespace crypto
