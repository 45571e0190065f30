#include "simulator/system/windows/registry_watches.h"

#include <algorithm>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "platform/errors.h"
#include "platform/events.h"
#include "simulator/system/allocation_failure.h"
#include "simulator/system/process_end.h"
#include "simulator/system/windows/open_handles.h"
#include "simulator/system/windows/replacement.h"
#include "simulator/system/windows/system_functions.h"

namespace sim {

namespace {

struct SWatch {
    std::u16string key;
    HANDLE event;
};

// A callback that the system makes once its event is signalled.
struct SWait {
    HANDLE event;
    WAITORTIMERCALLBACK callback;
    void* context;
    HANDLE handle = nullptr;
    bool isOver = false;
};

struct SWatches {
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<SWatch> watches;
    std::vector<std::unique_ptr<SWait>> waits;

    // Whether a callback still waits for the event. The caller holds the mutex.
    bool IsAwaited(HANDLE event) const {
        return std::ranges::any_of(
            waits, [&](const auto& wait) { return wait->event == event && !wait->isOver; });
    }
};

SWatches& Watches() {
    static auto& watches = *new SWatches;
    return watches;
}

// Answers the full name of a registry key, which is the same for all handles of that key.
std::u16string FullName(HKEY key) {
    struct {
        ULONG size;
        char16_t text[1024];
    } name{};
    ULONG needed;
    NtQueryKey(key, KeyNameInformation, &name, sizeof name, &needed);
    return {name.text, name.size / sizeof(char16_t)};
}

void CallBack(void* context, BYTE hasTimedOut) {
    auto* wait = static_cast<SWait*>(context);
    wait->callback(wait->context, hasTimedOut);
    SWatches& watches = Watches();
    std::lock_guard lock(watches.mutex);
    wait->isOver = true;
    watches.changed.notify_all();
}

} // namespace

CWatchedChange::CWatchedChange(HKEY key) {
    SWatches& watches = Watches();
    std::lock_guard lock(watches.mutex);
    if (watches.watches.empty())
        return;
    const std::u16string name = FullName(key);
    std::erase_if(watches.watches, [&](const SWatch& watch) {
        if (watch.key == name)
            events_.push_back(watch.event);
        return watch.key == name;
    });
}

CWatchedChange::~CWatchedChange() {
    SWatches& watches = Watches();
    std::unique_lock lock(watches.mutex);
    for (const HANDLE event : events_)
        watches.changed.wait(lock, [&] { return !watches.IsAwaited(event); });
}

size_t CountWaits() {
    SWatches& watches = Watches();
    std::lock_guard lock(watches.mutex);
    return watches.waits.size();
}

void EndWaits() {
    SWatches& watches = Watches();
    std::unique_lock lock(watches.mutex);
    watches.watches.clear();
    const auto waits = std::exchange(watches.waits, {});
    lock.unlock();
    for (const auto& wait : waits)
        UnregisterWaitEx(wait->handle, INVALID_HANDLE_VALUE);
}

} // namespace sim

extern "C" {

LSTATUS HostRegNotifyChangeKeyValue(
    HKEY key, BOOL watchesSubtree, DWORD filter, HANDLE event, BOOL isAsynchronous) noexcept {
    const LSTATUS status =
        RegNotifyChangeKeyValue(key, watchesSubtree, filter, event, isAsynchronous);
    sim::SWatches& watches = sim::Watches();
    std::lock_guard lock(watches.mutex);
    if (status == ERROR_SUCCESS)
        watches.watches.push_back({sim::FullName(key), event});
    return status;
}
TESK_REPLACES(RegNotifyChangeKeyValue);

HANDLE HostCreateEventExA(
    const SECURITY_ATTRIBUTES* security, const char* name, DWORD flags, DWORD access) noexcept {
    return sim::MustAllocationFail()
               ? nullptr
               : sim::KeepHandle(CreateEventExA(security, name, flags, access));
}
TESK_REPLACES(CreateEventExA);

HANDLE HostRegisterWaitForSingleObjectEx(HANDLE event, WAITORTIMERCALLBACK callback, void* context,
    DWORD milliseconds, DWORD flags) noexcept {
    auto wait = std::make_unique<sim::SWait>(event, callback, context);
    sim::SWatches& watches = sim::Watches();
    std::lock_guard lock(watches.mutex);
    wait->handle =
        RegisterWaitForSingleObjectEx(event, sim::CallBack, wait.get(), milliseconds, flags);
    if (!wait->handle)
        return nullptr;
    return watches.waits.emplace_back(std::move(wait))->handle;
}
TESK_REPLACES(RegisterWaitForSingleObjectEx);

BOOL HostUnregisterWaitEx(HANDLE handle, HANDLE completion) noexcept {
    sim::NoteWaitForThread("UnregisterWaitEx");
    sim::SWatches& watches = sim::Watches();
    std::unique_lock lock(watches.mutex);
    const auto found = std::ranges::find(watches.waits, handle, &sim::SWait::handle);
    if (found == watches.waits.end())
        return FALSE;
    // Lives until its callback, which may run, is over.
    const std::unique_ptr<sim::SWait> wait = std::move(*found);
    watches.waits.erase(found);
    std::erase_if(
        watches.watches, [&](const sim::SWatch& watch) { return watch.event == wait->event; });
    lock.unlock();
    return UnregisterWaitEx(handle, completion);
}
TESK_REPLACES(UnregisterWaitEx);
}
