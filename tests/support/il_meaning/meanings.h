// What each opcode of the shader language computes, as plain functions. trials.h makes shaders of
// this table, for the translators of both families.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "dovr3d/il/opcode_token.h"

namespace il_meaning {

using CVector = std::array<uint32_t, 4>;

// The values that a source is tried with. Each set holds the magnitudes of its members, too.
enum class EDomain {
    Float,
    Positive,
    NonZero,
    Unit,    // -1 to 1
    Angle,   // within a turn, and not where the tangent has no value
    Whole,   // floats that every signed integer type holds
    Natural, // and every unsigned one
    Half,    // in the low word
    Integer, // with the extremes
    Divisor, // neither 0 nor -1
    Small,   // what all integer types hold
    SmallDivisor,
    Bytes,     // some of them 0
    Condition, // 0 or not
    Double,
    NaturalDouble,
};

// After swizzles and modifiers.
struct SArguments {
    std::array<CVector, 4> sources{};
    Dovr3D::EComparison comparison{};
    bool testsForZero = false;
};

enum class EResult {
    Bits,
    Byte, // what stands above it is undefined
    Short,
    Float,
    Double,
    // Bits, or floats, that belong to two doubles: the first two components of the mask get them.
    BitsOfDoubles,
    FloatsOfDoubles,
};

struct SMeaning {
    Dovr3D::EShaderOpcode opcode;
    std::vector<EDomain> domains; // the last serves all further sources
    EResult result;
    // For each destination.
    std::function<std::array<CVector, 2>(const SArguments&)> compute;
    // Of floats: how far one of magnitude 1 or less may be off, and larger ones in proportion.
    // Of doubles: always in proportion.
    double tolerance = 0;
};

const std::vector<SMeaning>& GetMeanings();

} // namespace il_meaning
