// The runtime's second thread. The program queues its calls and goes on while the worker makes
// them. Only what the driver must bear meanwhile comes from the program's own thread: LockAsync,
// UnlockAsync and GetQueryData.
#pragma once

#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

#include "simulator/runtime/device.h"

namespace sim {

// While a worker exists the program leaves the device alone, except in queued calls and after
// Finish.
class CWorker {
public:
    CWorker(CDevice& device, CKernelMode& kernel);
    CWorker(const CWorker&) = delete;
    // Makes the calls that are still queued.
    ~CWorker();

    // Waits while the queue is full, so that the program never gets far ahead.
    void Queue(std::function<void()> call);
    // Waits until all calls are made, and throws what one of them has thrown.
    void Finish();

    // Writes into a dynamic buffer, with LockFlags::Discard or NoOverwrite of D3DDDI_LOCKFLAGS. The
    // calls queued from now on see the bytes. Answers false when it had to wait for the worker.
    bool Write(SResource* buffer, UINT flags, UINT offset, SBytes bytes);

    // Queues the end of a query. Until that is made, the runtime knows by itself that the query has
    // no answer.
    void EndQuery(HANDLE query);
    template <class Value>
    std::optional<Value> PollQuery(HANDLE query) {
        Value value = {};
        return Poll(query, &value) ? std::optional(value) : std::nullopt;
    }

private:
    static constexpr size_t kCapacity = 32;

    void Run();
    void QueueRenames();
    void Push(std::function<void()> call);
    bool Poll(HANDLE query, void* value);

    CDevice& device_;
    CKernelMode& kernel_;

    // Only the program's thread uses the next two members. `renames_` has the buffers that were
    // discarded since the last queued call, each with its newest memory.
    std::map<SResource*, HANDLE> renames_;
    std::map<HANDLE, uint64_t> queryEnds_;

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::function<void()>> calls_;
    uint64_t queued_ = 0;
    uint64_t made_ = 0;
    std::exception_ptr failure_;
    bool mustEnd_ = false;
    std::thread thread_;
};

} // namespace sim
