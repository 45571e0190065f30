// A number modulo the order of a curve.
#pragma once

#include "crypto/ec_curve.h"
#include "crypto/fips186_random.h"

namespace crypto {

// Keeps its value from 0 to n - 1, where n is the order of the curve that it was made for.
class EcScalarHolder {
public:
    // Zero.
    explicit EcScalarHolder(const EcCurve& curve) : order_(curve.parameters.n) {}
    EcScalarHolder(const BigNum& value, const EcCurve& curve) : EcScalarHolder(curve) {
        BigNumMod(value, order_, value_);
    }

    const BigNum& Value() const { return value_; }

    // Answers false, and keeps its value, when the generator cannot work. No caller reaches this.
    [[nodiscard]] bool SetRandom(RandomGenerator& generator) {
        // So many bits more than the order has that no remainder is likelier than another.
        BigNumHolder<kMostWords> drawn;
        if (!RandomGenerateBigNum(drawn, BigNumBitLength(order_) + kSurplusBits, generator))
            return false;
        BigNumMod(drawn, order_, value_);
        return true;
    }

private:
    static constexpr int kSurplusBits = 80;

    EcNumber order_;
    EcNumber value_;
};

} // namespace crypto
