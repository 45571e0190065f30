/*
 * Two threads at once, round after round, set up the platform for one of two generations and
 * compare the shared context with what a single thread got beforehand.
 */
#include <barrier>
#include <thread>

#include "surface_layout/layout_fixture.h"

namespace {

// As two threads of a program do that open their first adapters at once.
TEST_F(LayoutTest, EachOfTwoThreadsGoesOnWithAWholePlatform) {
    constexpr uint32_t kRounds = 4000;
    constexpr uint32_t kTwoGenerations[] = {Dovr3D::kGeneration6, Dovr3D::kGeneration7_5};
    SarqTexFill fills[2];
    for (uint32_t i = 0; i < 2; ++i) {
        SetUpPlatform(kTwoGenerations[i]);
        fills[i] = SarqGetGlobalContext().fill2D;
    }

    std::barrier meeting(2);
    const auto openAdapters = [&](uint32_t& halfMade) {
        for (uint32_t round = 0; round < kRounds; ++round) {
            // Both threads meet before each switch, so neither changes the generation while the
            // other still reads the context.
            meeting.arrive_and_wait();
            SetUpPlatform(kTwoGenerations[round % 2]);
            const SarqGlobalContext& platform = SarqGetGlobalContext();
            halfMade += platform.fill2D != fills[round % 2] || !platform.formats[53].bitsPerPixel;
            meeting.arrive_and_wait();
        }
    };
    // Each thread counts for itself, and the jthread joins at the end of the scope, before the sum
    // is read.
    uint32_t halfMade[2] = {};
    {
        const std::jthread other([&] { openAdapters(halfMade[1]); });
        openAdapters(halfMade[0]);
    }
    EXPECT_EQ(halfMade[0] + halfMade[1], 0u);
}

} // namespace
