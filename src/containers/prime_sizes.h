// The bucket counts of the hash tables. A table keeps the one it is built with.
#pragma once

#include <cstdint>

namespace Ktl {

inline constexpr uint32_t kPrimeSizes[] = {53, 97, 193, 389, 769, 1543, 3079, 6151};

// The largest of the primes that is not above the requested size, or else the smallest prime.
constexpr uint32_t GetPrimeSize(uint32_t requestedSize) {
    uint32_t size = kPrimeSizes[0];
    for (uint32_t prime : kPrimeSizes) {
        if (prime <= requestedSize)
            size = prime;
    }
    return size;
}

// A number of buckets and the bucket that a hash falls into. That is found without a division, which
// would cost more than the rest of a look-up.
class CBucketCount {
public:
    explicit constexpr CBucketCount(uint32_t count) : count_(count) {}

    constexpr uint32_t Get() const { return count_; }

    // The hash modulo the count: the fraction of their quotient, times the count.
    constexpr uint32_t GetBucket(uint32_t hash) const {
        const uint64_t fraction = hash * reciprocal_;
        return static_cast<uint32_t>(static_cast<unsigned __int128>(fraction) * count_ >> 64);
    }

private:
    uint32_t count_;
    // One divided by the count, in units of 2^-64, rounded up.
    uint64_t reciprocal_ = UINT64_MAX / count_ + 1;
};

} // namespace Ktl
