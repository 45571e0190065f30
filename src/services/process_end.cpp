#include "services/process_end.h"

#include <atomic>

#include "platform/modules.h"

// The function that tells has no import library, so it is looked up by name, and only once: looking
// it up may wait for a library that is being loaded, and whoever asks may hold a lock.
bool IsProcessEnding() {
    static constinit std::atomic<FARPROC> function = nullptr;
    FARPROC known = function.load(std::memory_order_relaxed);
    if (!known) {
        known = GetProcAddress(GetModuleHandleA("ntdll.dll"), "RtlDllShutdownInProgress");
        function = known;
    }
    return known && reinterpret_cast<BYTE (*)()>(known)();
}
