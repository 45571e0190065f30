#include "platform/thread_pool.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "simulator/system/stand_in/allocation_failure.h"
#include "simulator/system/stand_in/process_end.h"

struct TP_WORK {
    TP_POOL& pool;
    PTP_WORK_CALLBACK callback;
    void* context;
    // Calls that wait or run; the pool's mutex guards it.
    size_t unfinished = 0;
};

struct TP_POOL {
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<TP_WORK*> waiting;
    std::vector<std::thread> threads;
    size_t maximum = 512;
    size_t running = 0;
    bool isClosing = false;
    const DWORD process = sim::ProcessNumber();

    bool HasThreads() const { return process == sim::ProcessNumber(); }

    // With the mutex held.
    bool AddThread() {
        try {
            threads.emplace_back([this] { Serve(); });
            return true;
        } catch (const std::system_error&) {
            return false;
        }
    }

    void Serve() {
        std::unique_lock lock(mutex);
        for (;;) {
            changed.wait(lock, [&] { return isClosing || (!waiting.empty() && HasThreads()); });
            if (waiting.empty())
                return;
            TP_WORK* work = waiting.front();
            waiting.pop_front();
            ++running;
            lock.unlock();
            work->callback(nullptr, work->context, work);
            lock.lock();
            --running;
            --work->unfinished;
            changed.notify_all();
        }
    }
};

TP_POOL* CreateThreadpool(void*) noexcept {
    return sim::MustAllocationFail() ? nullptr : new (std::nothrow) TP_POOL;
}

void SetThreadpoolThreadMaximum(TP_POOL* pool, DWORD count) noexcept {
    std::lock_guard lock(pool->mutex);
    pool->maximum = std::max(count, 1u);
}

BOOL SetThreadpoolThreadMinimum(TP_POOL* pool, DWORD count) noexcept {
    std::lock_guard lock(pool->mutex);
    while (pool->threads.size() < count) {
        if (!pool->AddThread())
            return FALSE;
    }
    return TRUE;
}

void CloseThreadpool(TP_POOL* pool) noexcept {
    sim::NoteWaitForThread("CloseThreadpool");
    {
        std::lock_guard lock(pool->mutex);
        pool->isClosing = true;
    }
    pool->changed.notify_all();
    for (std::thread& thread : pool->threads)
        thread.join();
    delete pool;
}

TP_WORK* CreateThreadpoolWork(
    PTP_WORK_CALLBACK callback, void* context, TP_CALLBACK_ENVIRON* environment) noexcept {
    if (!environment || !environment->Pool || sim::MustAllocationFail())
        return nullptr;
    return new (std::nothrow) TP_WORK{*environment->Pool, callback, context};
}

void SubmitThreadpoolWork(TP_WORK* work) noexcept {
    TP_POOL& pool = work->pool;
    std::lock_guard lock(pool.mutex);
    ++work->unfinished;
    pool.waiting.push_back(work);
    if (pool.threads.size() < std::min(pool.maximum, pool.running + pool.waiting.size()))
        pool.AddThread();
    pool.changed.notify_all();
}

void WaitForThreadpoolWorkCallbacks(TP_WORK* work, BOOL cancelPending) noexcept {
    sim::NoteWaitForThread("WaitForThreadpoolWorkCallbacks");
    std::unique_lock lock(work->pool.mutex);
    if (cancelPending)
        work->unfinished -= std::erase(work->pool.waiting, work);
    work->pool.changed.wait(lock, [&] { return work->unfinished == 0; });
}

void CloseThreadpoolWork(TP_WORK* work) noexcept {
    WaitForThreadpoolWorkCallbacks(work, FALSE);
    delete work;
}

void GetSystemInfo(SYSTEM_INFO* info) noexcept {
    *info = {};
    info->dwNumberOfProcessors = std::max(std::thread::hardware_concurrency(), 1u);
}
