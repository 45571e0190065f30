#include "d3d9/device/adapter/control_panel_settings.h"

#include <atomic>
#include <bit>

#include "d3d9/device/adapter/registry_settings.h"
#include "d3d9/device/submission/runtime_callbacks.h"
#include "services/kernel_thunks.h"

namespace D3d {
namespace {

constexpr uint32_t kDisplayEscapeCode = 6;
constexpr uint32_t kApplySettingCommand = 9;
constexpr uint32_t kLargestAnisotropy = 16;
constexpr uint32_t kLastDriverSetting = 2;

struct SSettingEscape {
    SEscapeHeader header;
    uint32_t command;
    uint8_t reserved20[48];
    uint32_t driverSetting;
    uint8_t reserved72[112];
};
TESK_LAYOUT(SSettingEscape, 184, (command, 16), (driverSetting, 68));

// The settings that are kept after they were read from the registry.
std::atomic<uint32_t> anisotropyOverride = 0;
std::atomic<uint32_t> disablesApplicationFixes = 0;

void ValidatePnxSettings(SPnxSettings& settings) {
    if (settings.mode != SPnxSettings::Custom) {
        settings.driverSetting = 0;
        settings.anisotropy = settings.mode == SPnxSettings::Performance ? 2
                              : settings.mode == SPnxSettings::Quality   ? kLargestAnisotropy
                                                                         : 0;
        return;
    }
    const uint32_t anisotropy = settings.anisotropy;
    if (!std::has_single_bit(anisotropy) || anisotropy < 2 || anisotropy > kLargestAnisotropy)
        settings.anisotropy = 0;
    if (settings.driverSetting > kLastDriverSetting)
        settings.driverSetting = 0;
}

// Tells the kernel-mode driver the setting that is meant for it. If that fails, the device works
// all the same.
void SendPnxSetting(const CRuntimeCallbacks& device, uint32_t driverSetting) {
    SSettingEscape data{};
    data.header.payloadSize = sizeof data - sizeof data.header;
    data.header.code = kDisplayEscapeCode;
    data.command = kApplySettingCommand;
    data.driverSetting = driverSetting;
    D3DDDICB_ESCAPE escape{};
    escape.pPrivateDriverData = &data;
    escape.PrivateDriverDataSize = sizeof data;
    (void)device.EscapeCb(escape);
}

} // namespace

void ReadPnxSettings(const CRuntimeCallbacks& device) {
    SPnxSettings settings;
    settings.disablesApplicationFixes = disablesApplicationFixes;
    const CRegistryKey key(HKEY_CURRENT_USER, R"(Software\Tavrik\Display\zunopnx\3D)", KEY_READ);
    if (key && key.Query(GetProcessFileName().Terminated(), settings) != ERROR_SUCCESS)
        key.Query("default", settings);
    ValidatePnxSettings(settings);
    anisotropyOverride = settings.anisotropy;
    disablesApplicationFixes = settings.disablesApplicationFixes;
    SendPnxSetting(device, settings.driverSetting);
}

uint32_t GetAnisotropyOverride() {
    return anisotropyOverride.load(std::memory_order_relaxed);
}

bool AreApplicationFixesDisabled() {
    return disablesApplicationFixes != 0;
}

} // namespace D3d
