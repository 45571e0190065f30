#include "platform/thread_pool.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <system_error>
#include <thread>

#include "simulator/system/allocation_failure.h"
#include "simulator/system/process_end.h"

struct TP_WORK {
    TP_POOL& pool;
    PTP_WORK_CALLBACK callback;
    void* context;
    // The pool's mutex guards the members from here on.
    size_t unfinished = 0; // calls of this item that wait or run
    bool isClosed = false;
};

// A pool of threads. It lives until its owner, all work items and all threads have left it. Nobody
// waits for that: a work item that is closed leaves after its last call.
struct TP_POOL {
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<TP_WORK*> waiting;
    size_t maximum = 512;
    size_t running = 0;
    size_t threads = 0;
    size_t users = 1; // all of them

    const DWORD process = sim::ProcessNumber();

    bool HasThreads() const { return process == sim::ProcessNumber(); }

    using Lock = std::unique_lock<std::mutex>;

    // Starts one more thread. The caller holds the mutex.
    bool AddThread() {
        try {
            std::thread([this] { Serve(); }).detach();
        } catch (const std::system_error&) {
            return false;
        }
        ++threads;
        ++users;
        return true;
    }

    // One user leaves the pool. The last one destroys it, so the caller must not touch it
    // afterwards.
    void Leave(Lock lock) {
        const bool isLast = --users == 0;
        changed.notify_all();
        lock.unlock();
        if (isLast)
            delete this;
    }

    void Serve() {
        Lock lock(mutex);
        for (;;) {
            changed.wait(
                lock, [&] { return (!waiting.empty() && HasThreads()) || users == threads; });
            if (waiting.empty())
                break;
            TP_WORK* work = waiting.front();
            waiting.pop_front();
            ++running;
            lock.unlock();
            if (const sim::CThreadCall call(process); call)
                work->callback(nullptr, work->context, work);
            lock.lock();
            --running;
            if (--work->unfinished == 0 && work->isClosed) {
                delete work;
                --users;
            }
            changed.notify_all();
        }
        --threads;
        Leave(std::move(lock));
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
    while (pool->threads < count) {
        if (!pool->AddThread())
            return FALSE;
    }
    return TRUE;
}

void CloseThreadpool(TP_POOL* pool) noexcept {
    sim::NoteWaitForThread("CloseThreadpool");
    pool->Leave(TP_POOL::Lock(pool->mutex));
}

TP_WORK* CreateThreadpoolWork(
    PTP_WORK_CALLBACK callback, void* context, TP_CALLBACK_ENVIRON* environment) noexcept {
    if (!environment || !environment->Pool || sim::MustAllocationFail())
        return nullptr;
    TP_POOL& pool = *environment->Pool;
    auto* work = new (std::nothrow) TP_WORK{pool, callback, context};
    std::lock_guard lock(pool.mutex);
    pool.users += work != nullptr;
    return work;
}

void SubmitThreadpoolWork(TP_WORK* work) noexcept {
    TP_POOL& pool = work->pool;
    std::lock_guard lock(pool.mutex);
    ++work->unfinished;
    pool.waiting.push_back(work);
    if (pool.threads < std::min(pool.maximum, pool.running + pool.waiting.size()))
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
    TP_POOL& pool = work->pool;
    TP_POOL::Lock lock(pool.mutex);
    work->isClosed = true;
    if (work->unfinished)
        return;
    delete work;
    pool.Leave(std::move(lock));
}

void GetSystemInfo(SYSTEM_INFO* info) noexcept {
    *info = {};
    info->dwNumberOfProcessors = std::max(std::thread::hardware_concurrency(), 1u);
}
