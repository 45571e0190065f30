// The bucket counts of the hash tables. A table keeps the one it is built with.
#pragma once

#include <cstdint>

namespace Ktl {

inline constexpr uint32_t kPrimeSizes[] = {53, 97, 193, 389, 769, 1543, 3079, 6151};

// The largest of them that is not above the requested size, or else the smallest.
constexpr uint32_t GetPrimeSize(uint32_t requestedSize) {
    uint32_t size = kPrimeSizes[0];
    for (uint32_t prime : kPrimeSizes) {
        if (prime <= requestedSize)
            size = prime;
    }
    return size;
}

} // namespace Ktl
