#include "platform/displays.h"

#include <algorithm>
#include <mutex>
#include <string_view>
#include <vector>

#include "platform/errors.h"
#include "simulator/system/display_devices.h"
#include "simulator/system/handle_table.h"
#include "simulator/system/machine.h"
#include "simulator/system/text.h"

namespace sim {

namespace {

using DisplayReference = std::shared_ptr<const SDisplay>;

struct SDisplays {
    std::mutex mutex;
    std::vector<DisplayReference> displays;
};

SDisplays& Displays() {
    static auto& displays = *new SDisplays;
    return displays;
}

struct SDeviceContext : CHandleObject {
    explicit SDeviceContext(DisplayReference display) : display(std::move(display)) {}

    const DisplayReference display;
};

template <size_t size>
void CopyText(char (&field)[size], std::string_view text) {
    const size_t length = std::min(text.size(), size - 1);
    std::copy_n(text.begin(), length, field);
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

} // namespace sim

BOOL EnumDisplayDevicesA(
    const char* device, DWORD index, DISPLAY_DEVICEA* display, DWORD) noexcept {
    sim::SDisplays& displays = sim::Displays();
    std::lock_guard lock(displays.mutex);
    if (device || !display || display->cb != sizeof *display || index >= displays.displays.size())
        return FALSE;
    const sim::SDisplay& found = *displays.displays[index];
    sim::CopyText(display->DeviceName, found.name);
    sim::CopyText(display->DeviceString, found.description);
    display->StateFlags = found.stateFlags;
    sim::CopyText(display->DeviceID, {});
    sim::CopyText(display->DeviceKey, {});
    return TRUE;
}

HDC CreateDCA(const char* driver, const char* device, const char*, const DEVMODEA*) noexcept {
    const std::string_view name = device ? device : driver ? driver : "";
    const bool wantsPrimary = sim::EqualWithoutCase(name, "DISPLAY");
    sim::SDisplays& displays = sim::Displays();
    std::lock_guard lock(displays.mutex);
    for (const sim::DisplayReference& display : displays.displays)
        if (wantsPrimary ? (display->stateFlags & DISPLAY_DEVICE_PRIMARY_DEVICE) != 0
                         : sim::EqualWithoutCase(display->name, name))
            return static_cast<HDC>(
                sim::Handles().Add(std::make_shared<sim::SDeviceContext>(display)));
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
}

BOOL DeleteDC(HDC context) noexcept {
    return sim::Handles().Close<sim::SDeviceContext>(context);
}
