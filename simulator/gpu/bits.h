// Reads fields of words, and defines the values that travel through the pipeline.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "simulator/eu/generation.h"
#include "simulator/eu/refusal.h"

namespace sim {

using eu::kGeneration6;
using eu::Refuse;

// Four floats, or four integers that are carried in their bits.
using Vector4 = std::array<float, 4>;

constexpr uint32_t Bits(uint32_t word, uint32_t high, uint32_t low) {
    return word >> low & (~0u >> (31 - (high - low)));
}

constexpr bool Bit(uint32_t word, uint32_t bit) {
    return word >> bit & 1;
}

// Answers the address or offset in a word whose lower bits mean something else.
constexpr uint32_t Above(uint32_t word, uint32_t lowestBit) {
    return word >> lowestBit << lowestBit;
}

// Answers the address of a heap from its word in a command. Refuses a word that says that the
// address has not been set.
inline uint32_t HeapBase(uint32_t word) {
    if (!Bit(word, 0))
        Refuse("a heap is read whose base has not been set");
    return Above(word, 12);
}

constexpr int32_t SignExtend(uint32_t value, uint32_t bits) {
    return static_cast<int32_t>(value << (32 - bits)) >> (32 - bits);
}

constexpr float AsFloat(uint32_t word) {
    return std::bit_cast<float>(word);
}

constexpr uint32_t AsWord(float value) {
    return std::bit_cast<uint32_t>(value);
}

// Brings a value between two bounds. One that is no number becomes the lower bound.
template <class T>
constexpr T Clamp(T value, T least, T greatest) {
    return value > greatest ? greatest : value > least ? value : least;
}

// Compares two values. `function` is the hardware's code for the kind of comparison.
template <class T>
constexpr bool Holds(uint32_t function, T a, T b) {
    switch (function) {
    case 0:
        return true;
    case 1:
        return false;
    case 2:
        return a < b;
    case 3:
        return a == b;
    case 4:
        return a <= b;
    case 5:
        return a > b;
    case 6:
        return a != b;
    default:
        return a >= b;
    }
}

// The value of registers and vertex rows that nobody has written. As a float it is no number.
inline constexpr uint32_t kUndefined = 0x7FBADBAD;

} // namespace sim
