// The limits of the execution units, as every kernel program hands them to the compiler.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Dovr3D {

struct SKernelCaps {
    uint32_t words0[2];
    uint32_t generalRegisterCount;
    uint32_t registerFileWord;
    uint32_t messageRegisterCount;
    uint32_t words5[8];
    uint32_t registerSize; // bytes
    uint32_t words14[14];
    int32_t smallestJump; // in units of 8 bytes
    int32_t largestJump;
    uint32_t words30[5];
    // Into how many constants at a time loads may be merged, smallest first.
    uint32_t directBlockSizeCount;
    uint32_t directBlockSizes[3];
    uint32_t indexedBlockSizeCount;
    uint32_t indexedBlockSizes[2];
};

static_assert(sizeof(SKernelCaps) == 168);
static_assert(offsetof(SKernelCaps, generalRegisterCount) == 2 * 4);
static_assert(offsetof(SKernelCaps, registerSize) == 13 * 4);
static_assert(offsetof(SKernelCaps, smallestJump) == 28 * 4);
static_assert(offsetof(SKernelCaps, directBlockSizeCount) == 35 * 4);

} // namespace Dovr3D
