// A program that runs ahead of the GPU.
#include <malloc.h>

#include "sample_test.h"

// The sanitizer keeps a heap of its own.
extern "C" [[gnu::weak]] size_t __sanitizer_get_current_allocated_bytes();

namespace {

class Lagging : public DeviceTest {
protected:
    // Each frame is kept by the GPU itself: nobody waits before the last has been submitted.
    std::vector<sim::SImage> Film(sim::EExecution execution) {
        kernel.execution = execution;
        Reopen();
        CSampleProgram program(*device);
        const sim::SResourceDescription size = program.BackBuffer()->description;
        std::vector<sim::SResource*> copies;
        for (UINT frame = 0; frame < 24; ++frame) {
            program.Draw(frame);
            copies.push_back(device->CreateRenderTarget(size.width, size.height));
            device->Blt(program.BackBuffer(), copies.back());
        }
        std::vector<sim::SImage> film;
        for (sim::SResource* copy : copies)
            film.push_back(device->ReadPixels(copy));
        return film;
    }
};
ON_EACH_GENERATION(Lagging);

TEST_P(Lagging, GivesThePicturesOfAGpuThatKeepsUp) {
    const std::vector<sim::SImage> expected = Film(sim::EExecution::AtOnce);
    const std::vector<sim::SImage> film = Film(sim::EExecution::Lagging);
    for (size_t frame = 0; frame < film.size(); ++frame) {
        EXPECT_TRUE(film[frame] == expected[frame]) << "frame " << frame;
        EXPECT_TRUE(!frame || film[frame] != film[frame - 1]) << "frame " << frame;
    }
}

#ifndef _WIN32 // no heap there tells how much it has given out
size_t GetHeapBytes() {
    return __sanitizer_get_current_allocated_bytes ? __sanitizer_get_current_allocated_bytes()
                                                   : mallinfo2().uordblks;
}

TEST_P(Lagging, MemoryStaysFlatOverAThousandFrames) {
    kernel.execution = sim::EExecution::Lagging;
    CSampleProgram program(*device);
    const auto drawAndMeasure = [&](UINT frames) {
        for (UINT frame = 0; frame < frames; ++frame)
            program.Draw(frame);
        program.Show();
        const size_t gpuBytes = kernel.CountAllocatedBytes();
        return std::tuple(kernel.CountAllocations(), gpuBytes, GetHeapBytes() - gpuBytes);
    };
    const auto [allocations, gpuBytes, ownBytes] = drawAndMeasure(200);
    const auto [laterAllocations, laterGpuBytes, laterOwnBytes] = drawAndMeasure(800);
    EXPECT_LE(laterAllocations, allocations);
    // The heap of dynamic state grows to this size before it begins anew.
    EXPECT_LT(laterGpuBytes, gpuBytes + (4 << 20));
    // Less than one small allocation for each frame.
    EXPECT_LT(laterOwnBytes, ownBytes + 800 * 8);
}
#endif

} // namespace
