// What 32 bits mean as a value of one of the execution units' types.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"

namespace Dovr3D {

constexpr int64_t ReadInteger(uint32_t bits, EUType type) {
    switch (type) {
    case EUType::D:
        return static_cast<int32_t>(bits);
    case EUType::UW:
        return static_cast<uint16_t>(bits);
    case EUType::W:
        return static_cast<int16_t>(bits);
    case EUType::UB:
        return static_cast<uint8_t>(bits);
    case EUType::B:
        return static_cast<int8_t>(bits);
    default:
        return bits;
    }
}

constexpr bool IsSignedInteger(EUType type) {
    return type == EUType::D || type == EUType::W || type == EUType::B;
}

} // namespace Dovr3D
