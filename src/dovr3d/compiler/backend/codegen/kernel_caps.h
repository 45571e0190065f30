// The limits of the execution units, as every kernel program hands them to the compiler. The words
// without a name are read by nobody.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Dovr3D {

struct SKernelCaps {
    uint32_t distanceCount; // to clip and cull planes, of one vertex
    uint32_t word1;
    uint32_t generalRegisterCount;
    // By so many registers the allocator's budget grows when a kernel does not fit.
    uint32_t registerStep;
    uint32_t messageRegisterCount;
    uint32_t flagRegisterCount;
    uint32_t word6;
    uint32_t executionUnitCount;
    // Those on which the threads of one compute group may run.
    uint32_t executionUnitsPerGroup;
    // How many a thread can be told that it runs on, whether or not all exist.
    uint32_t executionUnitNumbers;
    uint32_t threadsPerExecutionUnit;
    // The doubleword of a general register that the system routine works in.
    uint32_t routineOffsetRegister;
    uint32_t routineOffsetElement;
    uint32_t registerSize; // bytes
    uint32_t words14[14];
    int32_t smallestJump; // in units of 8 bytes
    int32_t largestJump;
    // In bytes: the least scratch memory that a thread can get, and all that a stage's threads
    // share.
    uint32_t smallestScratchSize;
    uint32_t scratchBudget;
    // What unrolled loops may make of a function, in twelfths of an instruction.
    uint32_t unrollBudget;
    uint32_t kernelAlignment; // bytes
    uint32_t word34;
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
