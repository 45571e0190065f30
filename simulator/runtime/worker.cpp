#include "simulator/runtime/worker.h"

#include <algorithm>
#include <utility>

namespace sim {

using Funcs = D3DDDI_DEVICEFUNCS;

CWorker::CWorker(CDevice& device, CKernelMode& kernel)
    : device_(device), kernel_(kernel), thread_([this] { Run(); }) {}

CWorker::~CWorker() {
    {
        const std::lock_guard lock(mutex_);
        mustEnd_ = true;
    }
    changed_.notify_all();
    thread_.join();
}

void CWorker::Run() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [this] { return mustEnd_ || !calls_.empty(); });
        if (calls_.empty())
            return;
        const std::function<void()> call = std::move(calls_.front());
        calls_.pop_front();
        lock.unlock();
        std::exception_ptr failure;
        try {
            call();
        } catch (...) {
            failure = std::current_exception();
        }
        kernel_.NoteMadeCall();
        lock.lock();
        ++made_;
        if (!failure_)
            failure_ = failure;
        changed_.notify_all();
    }
}

void CWorker::Push(std::function<void()> call) {
    kernel_.NoteQueuedCall();
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return calls_.size() < kCapacity; });
    calls_.push_back(std::move(call));
    ++queued_;
    changed_.notify_all();
}

void CWorker::QueueRenames() {
    for (const auto& [buffer, cookie] : std::exchange(renames_, {})) {
        Push([this, rename = D3DDDIARG_RENAME{buffer->handle, 0, cookie}] {
            Check(device_.Call(&Funcs::pfnRename, &rename), "Rename");
        });
    }
}

void CWorker::Queue(std::function<void()> call) {
    QueueRenames();
    Push(std::move(call));
}

void CWorker::Finish() {
    QueueRenames();
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return made_ == queued_; });
    if (failure_)
        std::rethrow_exception(std::exchange(failure_, nullptr));
}

bool CWorker::Write(SResource* buffer, UINT flags, UINT offset, SBytes bytes) {
    using Async = D3DDDI_LOCKASYNCFLAGS;
    const bool discards = flags & D3DDDI_LOCKFLAGS::Discard;
    D3DDDIARG_LOCKASYNC lock = {};
    lock.hResource = buffer->handle;
    lock.Range = {offset, static_cast<UINT>(bytes.size())};
    lock.Flags.Value = Async::RangeValid | (discards ? Async::Discard : Async::NoOverwrite);
    if (const HRESULT answer = device_.Call(&Funcs::pfnLockAsync, &lock); answer != S_OK) {
        if (answer == D3DERR_WASSTILLDRAWING && !discards)
            throw std::logic_error("only a discard may be refused because the GPU is busy");
        Finish();
        std::ranges::copy(bytes, device_.Lock(buffer, 0, flags).bytes + offset);
        device_.Unlock(buffer);
        return false;
    }
    std::ranges::copy(bytes, static_cast<BYTE*>(lock.pSurfData));
    D3DDDIARG_UNLOCKASYNC unlock = {};
    unlock.hResource = buffer->handle;
    Check(device_.Call(&Funcs::pfnUnlockAsync, &unlock), "UnlockAsync");
    if (discards)
        renames_[buffer] = lock.hCookie;
    return true;
}

void CWorker::EndQuery(HANDLE query) {
    Queue([this, query] { device_.EndQuery(query); });
    queryEnds_[query] = queued_;
}

bool CWorker::Poll(HANDLE query, void* value) {
    {
        const std::lock_guard lock(mutex_);
        if (made_ < queryEnds_.at(query))
            return false;
    }
    const D3DDDIARG_GETQUERYDATA arguments = {query, value};
    const HRESULT result = device_.Call(&Funcs::pfnGetQueryData, &arguments);
    Check(result, "GetQueryData");
    return result == S_OK;
}

} // namespace sim
