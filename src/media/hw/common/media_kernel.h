// A media kernel as its owner keeps it, and what it needs to run.
#pragma once

#include <cstdint>
#include <span>

namespace Media {

// A heap that holds the kernel keeps a pointer to this record, and finds it again by id and tag.
struct SMediaKernel {
    std::span<const uint8_t> code;
    int32_t id = -1;  // its number in the file; -1 for one that was linked
    int32_t tag = -1; // tells linked kernels apart
    // Whether the kernel lies in a heap, which sets and clears this. The owner keeps the record of
    // a resident kernel alive.
    bool isResident = false;
};

struct SKernelParameters {
    uint32_t registerBlocks = 0;
    uint32_t bindingTableSize = 0;
    uint32_t samplerGroups = 0;
    uint32_t threadLimit = 0; // how many run at once; 0 for all
    uint32_t firstRegister = 0;
    uint32_t constantLength = 0; // in registers of 32 bytes
    uint32_t blockWidth = 16;
    uint32_t blockHeight = 16;
    uint32_t blocksAcross = 1; // for each media object
    uint32_t blocksDown = 1;
};

// A kernel that a kernel file brings whole.
struct SFilterKernel {
    uint32_t number = 0;
    uint32_t workloadId = 0; // what the batch is tagged with
    SKernelParameters parameters{};
    uint32_t inlineBytes = 4; // behind the header of each media object
};

// A kernel's code in a file of `count` + 1 offsets and the kernels behind them. Each kernel but
// `wholeKernel` loses its padding. Empty for a kernel that doesn't lie inside the file.
std::span<const uint8_t> GetKernelOfFile(
    std::span<const uint8_t> file, uint32_t count, uint32_t kernel, uint32_t wholeKernel);

} // namespace Media
