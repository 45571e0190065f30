/*
 * Tests work items on a pool with a single thread, which makes their order certain: while one item
 * blocks, the next can't begin. Gates made of an atomic flag let the test and the callbacks wait
 * for each other. The tests cover waiting, cancelling, and closing an item and its pool while the
 * callback still runs.
 */
#include "platform/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <utility>

namespace {

// Without the library's semaphores, which can miss a wake-up on Windows.
class CGate {
public:
    void Open() { isOpen_ = true; }
    void Pass() const {
        while (!isOpen_)
            std::this_thread::yield();
    }

private:
    std::atomic<bool> isOpen_ = false;
};

class ThreadPool : public testing::Test {
protected:
    ThreadPool() {
        environment.Pool = CreateThreadpool(nullptr);
        SetThreadpoolThreadMaximum(environment.Pool, 1);
        EXPECT_TRUE(SetThreadpoolThreadMinimum(environment.Pool, 1));
    }
    ~ThreadPool() override { CloseThreadpool(environment.Pool); }

    // Only the address of `work` goes to the pool, so the object must live until its callback has
    // ended or been cancelled. The caller closes the item.
    template <class Work>
    TP_WORK* Submit(Work& work) {
        TP_WORK* item = CreateThreadpoolWork([](TP_CALLBACK_INSTANCE*, void* context,
                                                 TP_WORK*) { (*static_cast<Work*>(context))(); },
            &work, &environment);
        SubmitThreadpoolWork(item);
        return item;
    }

    TP_CALLBACK_ENVIRON environment;
};

TEST_F(ThreadPool, WorkRunsOnAnotherThreadAndIsDoneAfterTheWait) {
    std::thread::id ranOn = std::this_thread::get_id();
    auto work = [&] { ranOn = std::this_thread::get_id(); };
    TP_WORK* item = Submit(work);
    WaitForThreadpoolWorkCallbacks(item, false);
    EXPECT_NE(ranOn, std::this_thread::get_id());
    CloseThreadpoolWork(item);
}

TEST_F(ThreadPool, WorkThatHasNotBegunCanBeCancelled) {
    CGate gate;
    std::atomic<bool> hasRun = false;
    auto block = [&] { gate.Pass(); };
    auto work = [&] { hasRun = true; };
    TP_WORK* blocking = Submit(block);
    TP_WORK* waiting = Submit(work);

    // Cancels before the gate opens. The other way round, the freed thread could begin this item
    // first.
    WaitForThreadpoolWorkCallbacks(waiting, true);
    CloseThreadpoolWork(waiting);
    gate.Open();
    WaitForThreadpoolWorkCallbacks(blocking, false);
    CloseThreadpoolWork(blocking);
    EXPECT_FALSE(hasRun);
}

TEST_F(ThreadPool, ClosingWaitsForNothingAndEndsNothing) {
    CGate begun, gate, done;
    auto work = [&] {
        begun.Open();
        gate.Pass();
        done.Open();
    };
    TP_WORK* item = Submit(work);
    begun.Pass();
    CloseThreadpoolWork(item);
    // A new pool takes the old one's place, so that the destructor doesn't close the same pool
    // twice.
    CloseThreadpool(std::exchange(environment.Pool, CreateThreadpool(nullptr)));
    // Opens only after both have been closed: if either call waited for the callback, the test
    // would hang.
    gate.Open();
    // The callback uses the gates on this stack, so the test must not return before it has opened
    // the last one.
    done.Pass();
}

} // namespace
