// The hash by which shaders are recognised: the front end's tables, the application layers and the
// shader objects compare it with each other's and with stored values.
#pragma once

#include <cstdint>
#include <cstring>

namespace Dovr3D {

// The hash of `wordCount` 32-bit words, which may lie at any address.
inline uint64_t ComputeShaderHash(const void* words, uint32_t wordCount) {
    uint32_t a = 0x428A2F98;
    uint32_t b = 0x71374491;
    uint32_t c = 0xB5C0FBCF;
    const auto* next = static_cast<const uint8_t*>(words);
    for (; wordCount; --wordCount, next += sizeof(uint32_t)) {
        uint32_t word;
        std::memcpy(&word, next, sizeof word);
        a ^= word;
        a = (a - c - b) ^ c >> 13;
        b = (b - c - a) ^ a << 8;
        c = (c - b - a) ^ b >> 13;
        a = (a - c - b) ^ c >> 12;
        b = (b - c - a) ^ a << 16;
        c = (c - b - a) ^ b >> 5;
        a = (a - c - b) ^ c >> 3;
        b = (b - c - a) ^ a << 10;
        c = (c - b - a) ^ b >> 15;
    }
    return uint64_t{b} << 32 | c;
}

} // namespace Dovr3D
