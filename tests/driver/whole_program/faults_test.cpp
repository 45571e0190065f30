// The life of a device in which one thing goes wrong. A draw that fails is dropped without a word,
// so that frame may be anything; whatever else fails must say so, or the next frame shows it. The
// sanitizers and the fixture see to it that nothing is left.
#include "sample_test.h"
#include "support/seeds.h"

namespace {

class Faults : public SampleTest {
protected:
    static constexpr uint32_t kForGood = 1 << 30;

    // Something has been set to fail; `stop` ends that. Answers whether it came to the failure.
    bool LiveThrough(auto stop) {
        std::optional<sim::CAdapter> adapter;
        std::optional<sim::CDevice> device;
        std::optional<CSampleProgram> program;
        const size_t refusedBefore = CountRefusedBatches();
        try {
            adapter.emplace(kernel);
            device.emplace(*adapter);
            program.emplace(*device);
            program->Draw(0);
            program->Show();
        } catch (const sim::CCallFailed&) {
        }
        const bool hasFailed = stop();
        if (!device)
            return hasFailed;

        // The uploads of a refused batch are lost with it.
        if (!program || CountRefusedBatches() != refusedBefore)
            program.emplace(*device);
        program->Draw(0);
        EXPECT_EQ(program->Show(), expected);
        return hasFailed;
    }

    size_t CountRefusedBatches() {
        kernel.keepsSubmissions = true;
        return kernel.Calls(sim::ECallback::Render) - kernel.Submissions().size();
    }
};
ON_EACH_GENERATION(Faults);

TEST_P(Faults, EachCallbackFailsInTurn) {
    uint32_t number = 0;
    do {
        SCOPED_TRACE(++number);
        kernel.FailCallback(number);
        if (!LiveThrough([&] { return kernel.StopFailingCallbacks(); }))
            break;
    } while (!HasFailure());
    EXPECT_GT(number, 100u);
}

TEST_P(Faults, OneCallbackFailsFromSomeCallOn) {
    for (const auto kind : {sim::ECallback::Allocate, sim::ECallback::Lock, sim::ECallback::Render,
             sim::ECallback::CreateContext, sim::ECallback::Escape}) {
        uint32_t number = 1;
        for (bool hasFailed = true; hasFailed && !HasFailure(); number += 1 + number / 8) {
            SCOPED_TRACE(testing::Message() << "callback " << int(kind) << " from call " << number);
            kernel.FailCallback(number, kind, E_OUTOFMEMORY, kForGood);
            hasFailed = LiveThrough([&] { return kernel.StopFailingCallbacks(); });
        }
        EXPECT_GT(number, 1u);
    }
}

TEST_P(Faults, AProgramThatHasAllItNeedsGoesOnWithoutNewMemory) {
    sim::CAdapter adapter(kernel);
    sim::CDevice device(adapter);
    CSampleProgram program(device);
    for (uint32_t frame = 0; frame < 50 && !HasFailure(); ++frame) {
        SCOPED_TRACE(frame);
        if (frame == 3)
            kernel.FailCallback(1, sim::ECallback::Allocate, E_OUTOFMEMORY, kForGood);
        program.Draw(0);
        EXPECT_EQ(program.Show(), expected);
    }
    EXPECT_TRUE(kernel.StopFailingCallbacks());
}

// The device's own come first and are all tried; of the compiler's thousands each seed takes
// others.
TEST_P(Faults, AllocationsFailInTurn) {
    for (const uint32_t seed : GetSeeds(1)) {
        uint32_t number = 1 + seed;
        for (bool hasFailed = true; hasFailed && !HasFailure(); number += 1 + number / 100) {
            SCOPED_TRACE(number);
            sim::FailAllocation(number);
            hasFailed = LiveThrough(sim::StopFailingAllocations);
        }
        EXPECT_GT(number, 1000u);
    }
}

TEST_P(Faults, NoneKeepsADeviceFromGoing) {
    for (uint32_t number = 1;; ++number) {
        sim::CAdapter adapter(kernel);
        std::optional<sim::CDevice> device(adapter);
        CSampleProgram(*device).Draw(0);
        kernel.FailCallback(number);
        device.reset();
        if (!kernel.StopFailingCallbacks())
            break;
        // At most what that one call should have given back: a resource counts with its allocation.
        mayLeaveObjects = true;
        ASSERT_LE(kernel.CountOpenObjects(), 2 * number);
    }
}

} // namespace
