// Which constants a load reads. Buffers are cut into blocks of equal size, as constant_place.h
// explains; loads that read the same block can be served together.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

struct SConstantBufferBlockDesc {
    // The most constants that a block can have: one for each bit of `mask`.
    static constexpr uint32_t kMostElements = 32;

    uint32_t slot = 0; // the constant buffer
    // The offset of the first constant that is read, and the block in which it lies.
    int32_t offset = 0;
    int32_t row = 0;
    // The constants of the block that are read, a bit for each.
    uint32_t mask = 0;

    // For loads with an index: `indexRegister` tells blocks apart, and is followed back through
    // copies as far as possible. `loadIndexRegister` holds the same index where a load in this
    // one's place could read it.
    bool isIndirect = false;
    uint32_t indexRegister = 0;
    uint32_t loadIndexRegister = 0;
    uint8_t indexSwizzle = kIdentitySwizzle;

    // A load with an index never reads the same block as one without, wherever the index points.
    bool IsSameBlock(const SConstantBufferBlockDesc& other) const {
        const bool hasSameIndex = !isIndirect || (indexRegister == other.indexRegister &&
                                                     indexSwizzle == other.indexSwizzle);
        return isIndirect == other.isIndirect && slot == other.slot && row == other.row &&
               hasSameIndex;
    }
};

} // namespace Dovr3D
