// Random values for arithmetic instructions, among them those that are special.
#pragma once

#include <bit>
#include <cmath>
#include <iterator>
#include <random>

#include "dovr3d/compiler/lir/alu_meanings.h"

namespace Dovr3D {

inline uint32_t MakeValue(std::mt19937& random, EUType type) {
    constexpr uint32_t kFloats[] = {0, 0x80000000, 1, 0x80000001, 0x007FFFFF, 0x00800000,
        0x3F800000, 0xBF800000, 0x3F000000, 0x40200000, 0xC0200000, 0x4F000000, 0xCF000000,
        0x4F800000, 0x5F000000, 0x477FE000, 0x33800000, 0x7F7FFFFF, 0x7F800000, 0xFF800000,
        0x7FC00001, 0xFFC00000};
    constexpr uint32_t kIntegers[] = {0, 1, 2, 7, 31, 32, 0x7F, 0x80, 0xFF, 0x7FFF, 0x8000, 0xFFFF,
        0x10000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFE, 0xFFFFFFFF};
    if (random() % 3 == 0)
        return random();
    if (type != EUType::F)
        return kIntegers[random() % std::size(kIntegers)];
    if (random() % 2)
        return kFloats[random() % std::size(kFloats)];
    return std::bit_cast<uint32_t>(std::ldexp(float(random()), -28) - 8);
}

// What simplified arithmetic may get wrong: infinities, denormals, the sign of a zero.
inline uint32_t MakeOrdinaryFloat(std::mt19937& random) {
    constexpr float kValues[] = {0, 1, -1, 0.5f, 2.5f, -3, 1000.25f};
    return std::bit_cast<uint32_t>(kValues[random() % std::size(kValues)]);
}

// The lowest number has no negative.
inline uint32_t MakeValueFor(std::mt19937& random, const SAluValue& modifiers, EUType type) {
    const uint32_t bits = MakeValue(random, type);
    const uint32_t lowest = GetValueMask(type) / 2 + 1;
    const bool isLowest = type != EUType::F && (bits & GetValueMask(type)) == lowest;
    return isLowest && (modifiers.isAbsolute || modifiers.isNegated) ? 1 : bits;
}

} // namespace Dovr3D
