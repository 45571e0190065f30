#include "platform/events.h"

#include <mutex>
#include <thread>
#include <utility>

#include "simulator/system/allocation_failure.h"
#include "simulator/system/handle_table.h"
#include "simulator/system/process_end.h"
#include "simulator/system/stand_in/event_signals.h"

namespace sim {

namespace {

struct SWait : CHandleObject {
    std::mutex mutex;
    // The function to call; null once it was called or is unregistered.
    WAITORTIMERCALLBACK callback = nullptr;
    void* context = nullptr;

    // Makes the callback on a thread of its own, and waits until it is over, so that a test need
    // not wait for it.
    bool Fire() {
        std::lock_guard lock(mutex);
        const WAITORTIMERCALLBACK call = std::exchange(callback, nullptr);
        if (call)
            std::thread(call, context, BYTE{0}).join();
        return call;
    }
};

struct SEvent : CKernelObject {
    std::mutex mutex;
    bool isSignalled = false;
    std::weak_ptr<SWait> wait;

    // Makes the callback that waits for the event, if the event is signalled. The caller holds the
    // mutex.
    void Deliver() {
        if (const auto waiter = wait.lock(); isSignalled && waiter && waiter->Fire())
            isSignalled = false;
    }
};

} // namespace

bool IsEvent(HANDLE handle) {
    return Handles().Find<SEvent>(handle) != nullptr;
}

void SignalEvent(HANDLE handle) {
    if (const auto event = Handles().Find<SEvent>(handle)) {
        std::lock_guard lock(event->mutex);
        event->isSignalled = true;
        event->Deliver();
    }
}

} // namespace sim

HANDLE CreateEventExA(const SECURITY_ATTRIBUTES*, const char* name, DWORD flags, DWORD) noexcept {
    if (name || flags || sim::MustAllocationFail())
        return nullptr;
    return sim::Handles().Add(std::make_shared<sim::SEvent>());
}

HANDLE RegisterWaitForSingleObjectEx(HANDLE handle, WAITORTIMERCALLBACK callback, void* context,
    DWORD milliseconds, DWORD flags) noexcept {
    const auto event = sim::Handles().Find<sim::SEvent>(handle);
    if (!event || !callback || milliseconds != INFINITE || flags != WT_EXECUTEONLYONCE)
        return nullptr;
    const auto wait = std::make_shared<sim::SWait>();
    wait->callback = callback;
    wait->context = context;
    std::lock_guard lock(event->mutex);
    event->wait = wait;
    event->Deliver();
    return sim::Handles().Add(wait);
}

BOOL UnregisterWaitEx(HANDLE handle, HANDLE) noexcept {
    sim::NoteWaitForThread("UnregisterWaitEx");
    const auto wait = sim::Handles().Find<sim::SWait>(handle);
    if (!wait)
        return FALSE;
    std::lock_guard lock(wait->mutex);
    wait->callback = nullptr;
    return sim::Handles().Close<sim::SWait>(handle);
}
