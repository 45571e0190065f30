// Two scalars as signed binary digits, for multiplying two points at once.
#pragma once

#include <cstdint>

#include "crypto/big_num.h"

namespace crypto {

// The joint sparse form (Solinas) of two magnitudes: each is the sum of its digits, -1, 0 or 1,
// times 2^i. They are chosen together so that half of all places hold two zeros, where plain bits
// would leave a quarter.
struct SJointDigits {
    struct Pair {
        int8_t first;
        int8_t second;
    };

    // The digits of both numbers, lowest place first.
    Pair pairs[32 * kMostWords + 1];
    int count = 0;

    SJointDigits(const BigNum& first, const BigNum& second);
};

} // namespace crypto
