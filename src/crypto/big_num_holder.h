// A number together with the memory of its digits.
#pragma once

#include "crypto/big_num.h"

namespace crypto {

template <int kWords>
class BigNumHolder : public BigNum {
    static_assert(kWords >= 1 && kWords <= kMostWords);

public:
    constexpr BigNumHolder() : BigNumHolder(0) {}
    constexpr explicit BigNumHolder(uint32_t value) : BigNum(words_, kWords), words_{value} {}
    BigNumHolder(const BigNumHolder& other) : BigNum(words_, kWords), words_{} {
        BigNumCopy(other, *this);
    }
    BigNumHolder& operator=(const BigNumHolder& other) {
        BigNumCopy(other, *this);
        return *this;
    }

private:
    uint32_t words_[kWords];
};

// The constants 1 and 2; read-only, for any thread.
inline constinit const BigNumHolder<1> BigNumConstOne(1);
inline constinit const BigNumHolder<1> BigNumConstTwo(2); // No caller reaches this.

} // namespace crypto
