#include "platform/handles.h"

#include <mutex>
#include <set>
#include <utility>

#include "platform/errors.h"
#include "platform/events.h"
#include "simulator/system/handle_table.h"
#include "simulator/system/machine.h"
#include "simulator/system/windows/open_handles.h"
#include "simulator/system/windows/registry_watches.h"
#include "simulator/system/windows/replacement.h"

namespace sim {

namespace {

struct SOpenHandles {
    std::mutex mutex;
    std::set<HANDLE> held;
};

SOpenHandles& OpenHandles() {
    static auto& handles = *new SOpenHandles;
    return handles;
}

} // namespace

HANDLE KeepHandle(HANDLE handle) {
    SOpenHandles& handles = OpenHandles();
    std::lock_guard lock(handles.mutex);
    if (handle && handle != INVALID_HANDLE_VALUE)
        handles.held.insert(handle);
    return handle;
}

bool ForgetHandle(HANDLE handle) {
    SOpenHandles& handles = OpenHandles();
    std::lock_guard lock(handles.mutex);
    return handles.held.erase(handle);
}

size_t CountOpenHandles() {
    SOpenHandles& handles = OpenHandles();
    std::lock_guard lock(handles.mutex);
    return handles.held.size() + CountWaits() + Handles().Count();
}

// Closes all handles that the driver holds. The driver may close them once more later, when their
// numbers must not belong to new handles. The system first gives out the number that became free
// last.
void CloseHandles() {
    Handles().CloseAll();
    EndWaits();
    SOpenHandles& handles = OpenHandles();
    std::lock_guard lock(handles.mutex);
    for (const HANDLE handle : std::exchange(handles.held, {})) {
        CloseHandle(handle);
        CreateEventExA(nullptr, nullptr, 0, EVENT_WAIT_AND_MODIFY);
    }
}

} // namespace sim

extern "C" BOOL HostCloseHandle(HANDLE handle) noexcept {
    if (sim::ForgetHandle(handle))
        return CloseHandle(handle);
    SetLastError(ERROR_INVALID_HANDLE);
    return FALSE;
}
TESK_REPLACES(CloseHandle);
