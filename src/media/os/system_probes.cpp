#include "media/os/system_probes.h"

#include <utility>

#include "platform/modules.h"
#include "platform/results.h"
#include "platform/system.h"

namespace Media {

namespace {

bool IsVersionAtLeast(DWORD major, DWORD minor) {
    OSVERSIONINFOA version{};
    version.dwOSVersionInfoSize = sizeof version;
    return GetVersionExA(&version) &&
           std::pair(version.dwMajorVersion, version.dwMinorVersion) >= std::pair(major, minor);
}

} // namespace

bool MediaOs_IsWindows7OrLater() {
    return IsVersionAtLeast(6, 1);
}

bool MediaOs_IsWindows8OrLater() {
    return IsVersionAtLeast(6, 2);
}

HRESULT MediaOs_IsCompositionEnabled(BOOL& isEnabled) {
    const HMODULE library = GetModuleHandleA("dwmapi.dll");
    const FARPROC function = library ? GetProcAddress(library, "DwmIsCompositionEnabled") : nullptr;
    return function ? reinterpret_cast<HRESULT (*)(BOOL*)>(function)(&isEnabled) : S_OK;
}

} // namespace Media
