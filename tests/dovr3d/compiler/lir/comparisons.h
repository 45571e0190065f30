// What the comparisons of the shader language mean.
#pragma once

#include "dovr3d/il/opcode_token.h"

namespace Dovr3D {

inline constexpr EComparison kComparisons[] = {EComparison::Greater, EComparison::Equal,
    EComparison::GreaterEqual, EComparison::Less, EComparison::NotEqual, EComparison::LessEqual};

// For floating-point operands, a NaN makes NotEqual true and the other five comparisons false.
template <class T>
bool Holds(EComparison comparison, T a, T b) {
    switch (comparison) {
    case EComparison::Greater:
        return a > b;
    case EComparison::Equal:
        return a == b;
    case EComparison::GreaterEqual:
        return a >= b;
    case EComparison::Less:
        return a < b;
    case EComparison::NotEqual:
        return a != b;
    // LessEqual ends up here, and so would any value that is not in kComparisons; the default also
    // gives every path a result.
    default:
        return a <= b;
    }
}

} // namespace Dovr3D
