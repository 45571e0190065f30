#include "platform/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <semaphore>
#include <thread>

namespace {

class ThreadPool : public testing::Test {
protected:
    ThreadPool() {
        environment.Pool = CreateThreadpool(nullptr);
        SetThreadpoolThreadMaximum(environment.Pool, 1);
        EXPECT_TRUE(SetThreadpoolThreadMinimum(environment.Pool, 1));
    }
    ~ThreadPool() override { CloseThreadpool(environment.Pool); }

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
    std::binary_semaphore gate(0);
    std::atomic<bool> hasRun = false;
    auto block = [&] { gate.acquire(); };
    auto work = [&] { hasRun = true; };
    TP_WORK* blocking = Submit(block);
    TP_WORK* waiting = Submit(work);

    WaitForThreadpoolWorkCallbacks(waiting, true);
    CloseThreadpoolWork(waiting);
    gate.release();
    WaitForThreadpoolWorkCallbacks(blocking, false);
    CloseThreadpoolWork(blocking);
    EXPECT_FALSE(hasRun);
}

TEST_F(ThreadPool, ClosingWaitsForNothingAndEndsNothing) {
    std::binary_semaphore begun(0), gate(0), done(0);
    auto work = [&] {
        begun.release();
        gate.acquire();
        done.release();
    };
    TP_WORK* item = Submit(work);
    begun.acquire();
    CloseThreadpoolWork(item);
    CloseThreadpool(std::exchange(environment.Pool, CreateThreadpool(nullptr)));
    gate.release();
    done.acquire();
}

} // namespace
