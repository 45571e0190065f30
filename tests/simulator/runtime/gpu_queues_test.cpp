// Batches are letters; what has run is a word.
#include "simulator/runtime/gpu_queues.h"

#include <gmock/gmock.h>

#include <set>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class GpuQueues : public testing::Test {
protected:
    GpuQueues() {
        queues.onFault = [this](const std::string& fault) { faults.push_back(fault); };
    }
    // A test that provokes faults has to take them out with std::exchange; whatever is left here
    // fails it.
    ~GpuQueues() override { EXPECT_THAT(faults, ElementsAre()); }

    // The address of the int names the context. The number that comes back is what RunUpTo, HasRun
    // and the list of earlier batches take.
    uint64_t Submit(const int& context, char name) {
        return queues.Submit(&context, [this, name] { done += name; });
    }

    sim::CGpuQueues queues;
    const int draws = 0, video = 0;
    std::shared_ptr<sim::SSemaphore> turn = std::make_shared<sim::SSemaphore>(0, 1);
    std::string done;
    std::vector<std::string> faults;
};

TEST_F(GpuQueues, OnlySemaphoresOrderTwoContexts) {
    Submit(video, 'a');
    const uint64_t second = Submit(video, 'b');
    const uint64_t drawn = Submit(draws, 'x');
    // x was submitted last, yet neither a nor b runs before it: the numbers give no order between
    // contexts.
    queues.RunUpTo(drawn);
    EXPECT_EQ(done, "x");
    EXPECT_FALSE(queues.HasRun(second));

    queues.Signal(&video, {turn});
    Submit(video, 'c');
    queues.Wait(&draws, {turn});
    // y waits for the signal, which stands behind a and b in the other queue, so these two run
    // first. c stands behind the signal and is left for Finish.
    queues.RunUpTo(Submit(draws, 'y'));
    EXPECT_EQ(done, "xaby");
    queues.Finish();
    EXPECT_EQ(done, "xabyc");

    const uint64_t earlier = Submit(video, 'd');
    queues.Submit(&draws, [this] { done += 'z'; }, {earlier});
    queues.Finish(&draws);
    EXPECT_EQ(done, "xabycdz");
}

TEST_F(GpuQueues, TheSeedChoosesWhoGoesAhead) {
    std::set<std::string> orders;
    for (queues.seed = 0; queues.seed < 40; ++queues.seed) {
        done.clear();
        for (const char name : {'a', 'b', 'c'})
            Submit(name == 'b' ? draws : video, name);
        Submit(draws, 'd');
        // One of the four batches stays behind: with seed 1, b, d and a run and c is left.
        queues.RunAhead(1);
        EXPECT_EQ(done.size(), 3u);
        if (queues.seed < 2) {
            EXPECT_EQ(done, queues.seed ? "bda" : "abc");
        }
        queues.RunAhead(0);
        orders.insert(done);
    }
    // Two ordered pairs can be interleaved in 4! / (2! * 2!) = 6 ways.
    EXPECT_EQ(orders.size(), 6u) << "all that keep a before c and b before d";
}

TEST_F(GpuQueues, TellsOfSignalsThatCannotBe) {
    queues.Wait(&draws, {turn});
    Submit(draws, 'x');
    queues.RunAhead(0);
    EXPECT_EQ(done, "") << "the signal may still come";
    queues.Finish();
    EXPECT_EQ(done, "x");
    EXPECT_THAT(std::exchange(faults, {}), ElementsAre(HasSubstr("what nobody signals")));

    queues.Signal(&video, {turn});
    queues.Signal(&video, {turn});
    queues.Finish();
    EXPECT_THAT(std::exchange(faults, {}), ElementsAre(HasSubstr("more than its semaphore")));

    // Each waits for the other.
    const auto other = std::make_shared<sim::SSemaphore>(0, 1);
    // The first wait below must not be met by a count left over from the signals above.
    turn->count = 0;
    queues.Wait(&draws, {turn});
    queues.Signal(&draws, {other});
    queues.Wait(&video, {other});
    queues.Signal(&video, {turn});
    queues.Finish();
    EXPECT_FALSE(std::exchange(faults, {}).empty());
}

} // namespace
