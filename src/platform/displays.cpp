/*
 * Keeps one list of displays for the whole process, behind a mutex, and answers enumeration and
 * device context requests from it. AddDisplay appends, so an enumeration index is the order of
 * adding. CreateDCA wraps a shared reference to the display it finds into a handle object,
 * FindDisplay gets it back from the handle, and DeleteDC closes the handle. Displays are immutable
 * and shared, so a context keeps its display alive even after RemoveDisplays has emptied the list.
 */
#include "platform/displays.h"

#include <algorithm>
#include <mutex>
#include <string_view>
#include <vector>

#include "platform/code_page.h"
#include "platform/display_devices.h"
#include "platform/errors.h"
#include "platform/handle_table.h"
#include "platform/machine.h"

namespace platform {

namespace {

using DisplayReference = std::shared_ptr<const SDisplay>;

struct SDisplays {
    std::mutex mutex;
    std::vector<DisplayReference> displays;
};

SDisplays& Displays() {
    // Allocated once and not destroyed, so that calls made while static objects are torn down at
    // exit still find a live mutex and list.
    static auto& displays = *new SDisplays;
    return displays;
}

struct SDeviceContext : CHandleObject {
    explicit SDeviceContext(DisplayReference display) : display(std::move(display)) {}

    const DisplayReference display;
};

template <size_t size>
void CopyText(char (&field)[size], std::string_view text) {
    // One char stays free for the terminator: DeviceName takes at most 31 characters, and longer
    // text is cut.
    const size_t length = std::min(text.size(), size - 1);
    std::copy_n(text.begin(), length, field);
    // Clears the whole rest of the field, so nothing of the caller's earlier contents stays behind
    // a short or empty text.
    std::fill(field + length, field + size, '\0');
}

} // namespace

std::shared_ptr<const SDisplay> FindDisplay(HDC context) {
    const auto found = Handles().Find<SDeviceContext>(context);
    return found ? found->display : nullptr;
}

void AddDisplay(SDisplay display) {
    SDisplays& displays = Displays();
    std::lock_guard lock(displays.mutex);
    displays.displays.push_back(std::make_shared<const SDisplay>(std::move(display)));
}

void RemoveDisplays() {
    SDisplays& displays = Displays();
    std::lock_guard lock(displays.mutex);
    displays.displays.clear();
}

} // namespace platform

BOOL EnumDisplayDevicesA(
    const char* device, DWORD index, DISPLAY_DEVICEA* display, DWORD) noexcept {
    platform::SDisplays& displays = platform::Displays();
    std::lock_guard lock(displays.mutex);
    // The null test must come before cb is read, and the index is compared under the lock because
    // the list can change between two calls.
    if (device || !display || display->cb != sizeof *display || index >= displays.displays.size())
        return FALSE;
    const platform::SDisplay& found = *displays.displays[index];
    platform::CopyText(display->DeviceName, found.name);
    platform::CopyText(display->DeviceString, found.description);
    display->StateFlags = found.stateFlags;
    platform::CopyText(display->DeviceID, {});
    platform::CopyText(display->DeviceKey, {});
    return TRUE;
}

HDC CreateDCA(const char* driver, const char* device, const char*, const DEVMODEA*) noexcept {
    // The device wins when both are given, so the driver "DISPLAY" means the primary display only
    // if device is null.
    const std::string_view name = device ? device : driver ? driver : "";
    const bool wantsPrimary = platform::EqualWithoutCase(name, "DISPLAY");
    platform::SDisplays& displays = platform::Displays();
    std::lock_guard lock(displays.mutex);
    for (const platform::DisplayReference& display : displays.displays)
        if (wantsPrimary ? (display->stateFlags & DISPLAY_DEVICE_PRIMARY_DEVICE) != 0
                         : platform::EqualWithoutCase(display->name, name))
            return static_cast<HDC>(
                platform::Handles().Add(std::make_shared<platform::SDeviceContext>(display)));
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
}

BOOL DeleteDC(HDC context) noexcept {
    return platform::Handles().Close<platform::SDeviceContext>(context);
}
