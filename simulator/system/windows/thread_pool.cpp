#include "platform/thread_pool.h"

#include <mutex>
#include <unordered_map>

#include "simulator/system/allocation_failure.h"
#include "simulator/system/process_end.h"
#include "simulator/system/windows/owned_blocks.h"
#include "simulator/system/windows/replacement.h"

using namespace sim;

namespace {

struct SCallback {
    PTP_WORK_CALLBACK function;
    DWORD process;
};

// The driver's callback for each work item. They are never removed, because a closed item may still
// have a call to come.
struct SCallbacks {
    std::mutex mutex;
    std::unordered_map<TP_WORK*, SCallback> ofItems;
};

SCallbacks& Callbacks() {
    static auto& callbacks = *new SCallbacks;
    return callbacks;
}

// The system calls this on one of its threads. Once the process has ended there are no such threads
// any more, so the driver isn't called.
void CallBack(TP_CALLBACK_INSTANCE* instance, void* context, TP_WORK* work) {
    SCallbacks& callbacks = Callbacks();
    std::unique_lock lock(callbacks.mutex);
    const SCallback callback = callbacks.ofItems[work];
    lock.unlock();
    if (const CThreadCall call(callback.process); call)
        callback.function(instance, context, work);
}

} // namespace

extern "C" {

TP_POOL* HostCreateThreadpool(void* reserved) noexcept {
    return MustAllocationFail() ? nullptr : KeepBlock(CreateThreadpool(reserved), 0);
}
TESK_REPLACES(CreateThreadpool);

void HostCloseThreadpool(TP_POOL* pool) noexcept {
    NoteWaitForThread("CloseThreadpool");
    ForgetBlock(pool);
    CloseThreadpool(pool);
}
TESK_REPLACES(CloseThreadpool);

TP_WORK* HostCreateThreadpoolWork(
    PTP_WORK_CALLBACK function, void* context, TP_CALLBACK_ENVIRON* environment) noexcept {
    if (MustAllocationFail())
        return nullptr;
    TP_WORK* work = CreateThreadpoolWork(CallBack, context, environment);
    SCallbacks& callbacks = Callbacks();
    std::lock_guard lock(callbacks.mutex);
    callbacks.ofItems[work] = {function, ProcessNumber()};
    return KeepBlock(work, 0);
}
TESK_REPLACES(CreateThreadpoolWork);

void HostWaitForThreadpoolWorkCallbacks(TP_WORK* work, BOOL cancelPending) noexcept {
    NoteWaitForThread("WaitForThreadpoolWorkCallbacks");
    WaitForThreadpoolWorkCallbacks(work, cancelPending);
}
TESK_REPLACES(WaitForThreadpoolWorkCallbacks);

void HostCloseThreadpoolWork(TP_WORK* work) noexcept {
    ForgetBlock(work);
    CloseThreadpoolWork(work);
}
TESK_REPLACES(CloseThreadpoolWork);
}
