// The status that every operation of the hardware layer and of the compiler answers. Callers stop
// at the first operation that doesn't succeed and hand its result on.
#pragma once

#include <cstdint>

namespace Dovr3D {

// A set of bits: `Success` alone decides whether the operation did its work; the others say why it
// didn't, so that the caller knows what to make room for before it tries again.
enum class Result : uint32_t {
    Success = 0x1,
    // The request is invalid, or this hardware has no such thing.
    Unsupported = 0x2,
    // The command buffer is full or the batch took no more resources: flush and try again.
    OutOfBatchSpace = 0x4,
    OutOfMemory = 0x8,
    // What a factory answers for a render core that it has no class for.
    UnsupportedGeneration = Unsupported | OutOfMemory,
    OutOfTransientMemory = 0x10,
    // No room in a graphics heap or in a pool of indirect state.
    HeapFull = 0x10000,
    // An indirect-state heap was replaced: all that was written into it is gone.
    HeapReplaced = 0x80000,
};

constexpr Result operator|(Result a, Result b) {
    return static_cast<Result>(static_cast<uint32_t>(a) | static_cast<uint32_t>(b));
}

constexpr bool Has(Result result, Result bits) {
    return (static_cast<uint32_t>(result) & static_cast<uint32_t>(bits)) != 0;
}

constexpr bool Succeeded(Result result) {
    return Has(result, Result::Success);
}

// The result with a failure noted in it: what it already says stays, but for the success.
constexpr Result WithFailure(Result result, Result failure) {
    return static_cast<Result>(static_cast<uint32_t>(result) & ~1u) | failure;
}

// An object's own result after it called another operation. The call decides the bits that calls
// hand on; the object keeps the others.
constexpr Result MergeResult(Result own, Result called) {
    constexpr uint32_t kHandedOn = 0x7001F;
    return static_cast<Result>(
        (static_cast<uint32_t>(own) & ~kHandedOn) | (static_cast<uint32_t>(called) & kHandedOn));
}

} // namespace Dovr3D
