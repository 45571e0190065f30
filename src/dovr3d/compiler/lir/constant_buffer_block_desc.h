// One block of a constant buffer as a load sees it, or as the merging of loads has collected it.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

struct SConstantBufferBlockDesc {
    // As many as the mask has bits.
    static constexpr uint32_t kMostElements = 32;

    uint32_t slot = 0; // the constant buffer
    // Of the first constant read, and where that lies; see constant_place.h.
    int32_t offset = 0;
    int32_t row = 0;
    // The elements of the block that are read, and by how many loads.
    uint32_t mask = 0;
    std::array<uint32_t, kMostElements> counts{};

    // Once the block is loaded: the register that holds its first element read, and which that is.
    bool isLoaded = false;
    uint32_t reg = 0;
    uint32_t firstElement = 0;

    // Loads with an index: the register that tells blocks apart, which is followed back through
    // copies, the one that the merged load reads, and how the index is swizzled.
    bool isIndirect = false;
    uint32_t indexRegister = 0;
    uint32_t loadIndexRegister = 0;
    uint8_t indexSwizzle = kIdentitySwizzle;
};

} // namespace Dovr3D
