// The limits of the execution units, as every kernel program hands them to the compiler. The words
// without a name are read by nobody.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Dovr3D {

struct SKernelCaps {
    uint32_t distanceCount; // how many distances to clip and cull planes a vertex has
    uint32_t word1;
    uint32_t generalRegisterCount;
    // The number of registers by which the allocator's budget grows when a kernel does not fit.
    uint32_t registerStep;
    uint32_t messageRegisterCount;
    uint32_t flagRegisterCount;
    uint32_t word6;
    uint32_t executionUnitCount;
    // How many of the execution units may run the threads of one compute group.
    uint32_t executionUnitsPerGroup;
    // How many numbers of execution units a thread can be told, whether or not all units exist.
    uint32_t executionUnitNumbers;
    uint32_t threadsPerExecutionUnit;
    // The general register, and the doubleword in it, that the system routine works in.
    uint32_t routineOffsetRegister;
    uint32_t routineOffsetElement;
    uint32_t registerSize; // bytes
    uint32_t words14[14];
    int32_t smallestJump; // in units of 8 bytes
    int32_t largestJump;
    // Sizes in bytes: the least scratch memory that a thread can get, and all that a stage's
    // threads share.
    uint32_t smallestScratchSize;
    uint32_t scratchBudget;
    // The size up to which unrolled loops may make a function grow, in twelfths of an instruction.
    uint32_t unrollBudget;
    uint32_t kernelAlignment; // bytes
    uint32_t word34;
    // How many constants merged loads may read at a time, smallest number first.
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
