// Euclid's algorithm on magnitudes (see word_arithmetic.h), several divisions at a time.
#pragma once

#include <cstdint>

namespace crypto {

// The greatest common divisor of a and b, neither longer than kMostWords. Writes as many words as
// the longer of them has.
void GcdOfWords(const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* divisor);

// Finds the number below the modulus that a, which is below it too, has to be multiplied with for a
// product of 1. All three have `count` words. Answers false, with nothing written, when there is
// none.
[[nodiscard]] bool InvertWords(
    const uint32_t* a, const uint32_t* modulus, int count, uint32_t* inverse);

} // namespace crypto
