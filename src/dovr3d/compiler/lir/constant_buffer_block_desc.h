// Which constants a load reads. Buffers are cut into blocks of equal size, as constant_place.h
// explains; loads that read the same block can be served together.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

struct SConstantBufferBlockDesc {
    // As many as the mask has bits.
    static constexpr uint32_t kMostElements = 32;

    uint32_t slot = 0; // the constant buffer
    // Of the first constant read, and the block in which it lies.
    int32_t offset = 0;
    int32_t row = 0;
    // The elements of the block that are read.
    uint32_t mask = 0;

    // Loads with an index: the register that tells blocks apart, which is followed back as far as
    // it can be, a register with the same index for a load in this one's place, and how the index
    // is swizzled.
    bool isIndirect = false;
    uint32_t indexRegister = 0;
    uint32_t loadIndexRegister = 0;
    uint8_t indexSwizzle = kIdentitySwizzle;

    // With an index it is another block than without, wherever the index points.
    bool IsSameBlock(const SConstantBufferBlockDesc& other) const {
        const bool hasSameIndex = !isIndirect || (indexRegister == other.indexRegister &&
                                                     indexSwizzle == other.indexSwizzle);
        return isIndirect == other.isIndirect && slot == other.slot && row == other.row &&
               hasSameIndex;
    }
};

} // namespace Dovr3D
