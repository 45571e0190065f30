// How a value that spans several registers is cut into parts. Joins and splits take the same
// record.
#pragma once

#include <cstdint>

namespace Dovr3D {

struct SRegisterGroup {
    uint32_t registersPerPart = 1;
    uint32_t registerCount = 1;

    constexpr bool IsValid() const {
        return registersPerPart && registerCount >= registersPerPart &&
               registerCount % registersPerPart == 0;
    }
    constexpr uint32_t GetPartCount() const { return registerCount / registersPerPart; }
};

} // namespace Dovr3D
