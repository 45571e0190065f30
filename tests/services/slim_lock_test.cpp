/*
 * Checks that CSlimLock keeps threads apart, by a plain counter that they all raise, and that a
 * lock whose holder has ended can be taken after sim::EndProcess.
 */
#include "services/slim_lock.h"

#include <thread>
#include <vector>

#include "support/machine.h"

namespace {

class SlimLock : public MachineTest {};

TEST_F(SlimLock, LetsOneThreadInAtATime) {
    constexpr uint32_t kThreads = 4;
    constexpr uint32_t kRounds = 20'000;
    CSlimLock lock;
    uint32_t count = 0;
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < kThreads; ++i)
        threads.emplace_back([&] {
            for (uint32_t round = 0; round < kRounds; ++round) {
                const std::lock_guard turn(lock);
                count = count + 1;
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(count, kThreads * kRounds);
}

TEST_F(SlimLock, WhatAThreadHeldThatEndedWithTheProcessHoldsNobodyUp) {
    CSlimLock lock;
    std::thread([&] { lock.lock(); }).join();
    sim::EndProcess();
    // The second round shows that the lock can be released and taken again; one still held would
    // hang the test here.
    for (int round = 0; round < 2; ++round)
        const std::lock_guard turn(lock);
}

} // namespace
