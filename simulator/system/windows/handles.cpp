#include "platform/handles.h"

#include <mutex>
#include <set>

#include "platform/errors.h"
#include "simulator/system/handle_table.h"
#include "simulator/system/machine.h"
#include "simulator/system/windows/open_handles.h"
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
    return handles.held.size() + Handles().Count();
}

// The system's own stay open, or it would give their numbers to others, which the driver might then
// close in their place.
void CloseHandles() {
    Handles().CloseAll();
    SOpenHandles& handles = OpenHandles();
    std::lock_guard lock(handles.mutex);
    handles.held.clear();
}

} // namespace sim

extern "C" BOOL HostCloseHandle(HANDLE handle) noexcept {
    if (sim::ForgetHandle(handle))
        return CloseHandle(handle);
    SetLastError(ERROR_INVALID_HANDLE);
    return FALSE;
}
TESK_REPLACES(CloseHandle);
