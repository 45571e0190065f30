// Computes an arithmetic operation on constants, with the result that the execution units have.
//
// See exact_float.h for the floating-point environment that it needs.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "dovr3d/compiler/lir/alu_operation.h"

namespace Dovr3D {

struct SAluConstants {
    // The operands' values, in the order in which the operation is written, with their modifiers
    // applied.
    std::span<const uint32_t> sources;
    bool saturates = false;
    bool isGeneration7 = false;
};

// Answers the low half of products with two results, and nothing when the result is left to the
// hardware.
std::optional<uint32_t> EvaluateAlu(const SAluOperation& operation, const SAluConstants& constants);

// Clamps a float to between 0 and 1; what is not a number stays so.
uint32_t SaturateFloat(uint32_t value);

} // namespace Dovr3D
