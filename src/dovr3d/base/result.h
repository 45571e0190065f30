// The rest of the result word: the reasons that only the recording of commands has, and how an
// object takes the result of a call into its own.
#pragma once

#include "services/result.h"

namespace Dovr3D {

// The command buffer is full or the batch took no more resources: flush and try again.
inline constexpr uint32_t kOutOfBatchSpace = 0x4;
inline constexpr uint32_t kOutOfTransientMemory = 0x10;
// No room in a graphics heap or in a pool of indirect state.
inline constexpr uint32_t kHeapFull = 0x10000;
// An indirect-state heap was replaced: what had been written into it is gone.
inline constexpr uint32_t kHeapReplaced = 0x80000;

// Takes the result of a call into the word that an object keeps: success and the reasons of failure
// are then those of the call, all other bits stay.
constexpr uint32_t MergeResult(uint32_t own, uint32_t called) {
    constexpr uint32_t kHandedOn = 0x7001F;
    return (own & ~kHandedOn) | (called & kHandedOn);
}

// Replaces success by a failure and keeps the other bits of the result.
constexpr uint32_t WithFailure(uint32_t result, uint32_t failure) {
    return (result & ~kSuccess) | failure;
}

} // namespace Dovr3D
