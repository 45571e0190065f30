// Does what the kernels of the AVC encoder's rate control would do, as far as others read it.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "kernel_runs.h"
#include "media/encode/avc/kernels/kernel_plan.h"

// The update writes each picture's QP here among the constants of the macroblock kernel, or on
// generation 7.5 the costs that follow it. This one adds 1.
inline constexpr uint32_t kChangedByte = 44;

// They know nothing but what is bound to them, and copy that and no more.
inline void RunRateKernels(const sim::SMediaBatch& batch) {
    if (batch.dispatches.size() != 2 ||
        WordsOf(batch.dispatches[0].kernel)[1] != Media::AvcKernel::kCopyHeap)
        return;
    const auto& heaps = batch.dispatches[0].surfaces;
    const auto& buffers = batch.dispatches[1].surfaces;
    const auto copy = [&](uint32_t from, uint32_t to) {
        const sim::SBoundSurface& source = buffers.at(from);
        std::ranges::copy(
            source.memory.first(source.width * source.pitch), buffers.at(to).memory.begin());
    };
    copy(2, 3); // the image states
    if (buffers.at(7).isWritten)
        copy(6, 7); // generation 6: the constants of the motion search
    copy(4, 5);
    ++buffers.at(5).memory[kChangedByte];

    // The threads that copy the heap run at the same time, and may be the last.
    const uint32_t pitch = heaps.at(0).pitch;
    for (const std::vector<uint32_t>& rows : batch.dispatches[0].objects) {
        const uint32_t first = rows[0] >> 16, count = rows[0] & 0xFFFF;
        ASSERT_LE(first + count, heaps.at(1).height);
        std::ranges::copy(heaps.at(0).memory.subspan(first * pitch, count * pitch),
            heaps.at(1).memory.begin() + first * pitch);
    }
}
