#include "platform/system.h"

#include <atomic>

#include "simulator/system/host.h"

namespace sim {

namespace {

std::atomic<DWORD> majorVersion = 6;
std::atomic<DWORD> minorVersion = 1;

} // namespace

void SetSystemVersion(DWORD major, DWORD minor) {
    majorVersion = major;
    minorVersion = minor;
}

} // namespace sim

BOOL GetVersionExA(OSVERSIONINFOA* version) noexcept {
    if (!version || version->dwOSVersionInfoSize != sizeof *version || sim::majorVersion == 0)
        return FALSE;
    *version = {sizeof *version, sim::majorVersion, sim::minorVersion, 0, 0, ""};
    return TRUE;
}
