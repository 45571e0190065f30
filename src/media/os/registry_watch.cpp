#include "media/os/registry_watch.h"

#include "platform/events.h"
#include "services/process_end.h"

namespace Media {

bool CRegistryWatch::Arm(const SRegistryPath& path) {
    Stop();
    key_ = CRegistryKey(path.root, path.subkey, KEY_READ);
    if (key_)
        event_ = CreateEventExA(nullptr, nullptr, 0, EVENT_WAIT_AND_MODIFY);
    if (!event_ || RegNotifyChangeKeyValue(key_.Get(), FALSE, REG_NOTIFY_CHANGE_LAST_SET, event_,
                       TRUE) != ERROR_SUCCESS)
        return false;
    wait_ = RegisterWaitForSingleObjectEx(
        event_, [](void* watch, BYTE) { static_cast<CRegistryWatch*>(watch)->Signal(); }, this,
        INFINITE, WT_EXECUTEONLYONCE);
    return wait_;
}

void CRegistryWatch::Stop() {
    const HANDLE wait = std::exchange(wait_, nullptr);
    if (wait && !IsProcessEnding())
        UnregisterWaitEx(wait, INVALID_HANDLE_VALUE); // also waits for a callback that is running
    if (event_)
        CloseHandle(std::exchange(event_, nullptr));
    key_ = {};
    isSignalled_ = false;
}

} // namespace Media
