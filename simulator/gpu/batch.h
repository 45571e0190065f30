// A command buffer as it was submitted, with the memory that it may touch.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace sim {

struct SListedMemory {
    uint32_t address = 0; // the address that the GPU sees; 0 for an empty entry
    std::span<uint8_t> bytes;
    bool isWritten = false;
};

struct SBatch {
    std::vector<uint32_t> words;
    std::vector<SListedMemory> allocations;
};

// The first words of batches for the 3D pipeline, and of those for the media engines.
inline constexpr uint32_t kBatchHeader = 0x00020AEB;
inline constexpr uint32_t kMediaHeader = 0x00010AEB;
// Some adapters get it in the header of media batches.
inline constexpr uint32_t kRepeatsTail = 1 << 20;

// Allocations lie from this address on; what is below belongs to the kernel-mode driver.
inline constexpr uint32_t kFirstAllocationAddress = 0x01000000;

} // namespace sim
