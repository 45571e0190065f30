// The comparisons of the low-level instructions are those of the shader language, and one that only
// the compiler knows.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "dovr3d/il/opcode_token.h"

namespace Dovr3D {

// Stands for a comparison that is chosen only when the finished kernel is bound.
inline constexpr EComparison kDeferredComparison{7};

// Answers EUCondition::None for a comparison that does not exist.
constexpr EUCondition ToEUCondition(EComparison comparison) {
    constexpr EUCondition kConditions[] = {EUCondition::None, EUCondition::Greater,
        EUCondition::Zero, EUCondition::GreaterEqual, EUCondition::Less, EUCondition::NotZero,
        EUCondition::LessEqual, EUCondition::Deferred};
    return comparison <= kDeferredComparison ? kConditions[static_cast<uint32_t>(comparison)]
                                             : EUCondition::None;
}

// Answers the comparison that says the same once its two operands have changed places.
constexpr EComparison Mirror(EComparison comparison) {
    switch (comparison) {
    case EComparison::Greater:
        return EComparison::Less;
    case EComparison::GreaterEqual:
        return EComparison::LessEqual;
    case EComparison::Less:
        return EComparison::Greater;
    case EComparison::LessEqual:
        return EComparison::GreaterEqual;
    default:
        return comparison;
    }
}

// Answers the comparison that holds where this one does not.
constexpr EComparison Complement(EComparison comparison) {
    switch (comparison) {
    case EComparison::Greater:
        return EComparison::LessEqual;
    case EComparison::Equal:
        return EComparison::NotEqual;
    case EComparison::GreaterEqual:
        return EComparison::Less;
    case EComparison::Less:
        return EComparison::GreaterEqual;
    case EComparison::NotEqual:
        return EComparison::Equal;
    case EComparison::LessEqual:
        return EComparison::Greater;
    default:
        return comparison;
    }
}

} // namespace Dovr3D
