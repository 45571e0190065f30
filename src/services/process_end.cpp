#include "services/process_end.h"

#include <atomic>

#include "platform/modules.h"

// The function has no import library. It is looked for once: that may wait for a library that is
// being loaded, and whoever asks may have a lock.
bool IsProcessEnding() {
    static constinit std::atomic<FARPROC> function = nullptr;
    FARPROC known = function.load(std::memory_order_relaxed);
    if (!known) {
        known = GetProcAddress(GetModuleHandleA("ntdll.dll"), "RtlDllShutdownInProgress");
        function = known;
    }
    return known && reinterpret_cast<BYTE (*)()>(known)();
}
