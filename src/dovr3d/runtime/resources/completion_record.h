// The few bytes of graphics memory in which the GPU tells how far it has come.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Dovr3D {

struct SCompletionRecord {
    // The marker of a valid record. The GPU never writes it: a record without it shows no progress.
    static constexpr uint64_t kMarker = 0x0123456789ABCDEF;

    uint64_t completedSequence;
    uint64_t marker;
    // Written by flushes that must write something and have nothing to say.
    uint64_t secondarySequence;
    uint64_t reserved;
};
static_assert(sizeof(SCompletionRecord) == 32);
static_assert(offsetof(SCompletionRecord, secondarySequence) == 16);

} // namespace Dovr3D
