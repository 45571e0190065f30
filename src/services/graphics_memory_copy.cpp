/*
 * Copies single bytes up to an aligned destination, then whole vectors with streaming stores, then
 * the rest.
 */
#include "services/graphics_memory_copy.h"

#include <emmintrin.h>

#include <algorithm>

#include "services/block_copy.h"

void CopyToGraphicsMemory(void* destination, const void* source, uint64_t size) noexcept {
    constexpr uint64_t kVector = sizeof(__m128i);
    auto* to = static_cast<uint8_t*>(destination);
    const auto* from = static_cast<const uint8_t*>(source);

    // The negated address modulo 16 is the distance to the next boundary: 3 for an address that
    // ends in 0xD. The streaming store faults on an unaligned destination; the source may lie
    // anywhere.
    uint64_t done = std::min(size, -reinterpret_cast<uintptr_t>(to) % kVector);
    FastMemCopy(to, from, done);
#pragma GCC unroll 8
    for (; done + kVector <= size; done += kVector) {
        _mm_stream_si128(reinterpret_cast<__m128i*>(to + done),
            _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + done)));
    }
    FastMemCopy(to + done, from + done, size - done);
}
