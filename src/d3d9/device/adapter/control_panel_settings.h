// The 3D settings that the user has chosen in the control panel, for this application or for all.
// There is one record in the process, and every new device reads it again.
#pragma once

#include <cstdint>

namespace D3d {

class CRuntimeCallbacks;

// The user's settings as they lie in the registry.
struct SPnxSettings {
    enum EMode : uint32_t { Performance = 0, ApplicationDecides = 1, Quality = 2, Custom = 3 };

    uint32_t mode = ApplicationDecides;
    uint32_t spare[2] = {0xDEADBEEF, 0xDEADBEEF};
    uint32_t anisotropy = 0;    // takes the place of every sampler's anisotropy unless it is 0
    uint32_t driverSetting = 0; // a setting that only the kernel-mode driver understands
    uint32_t disablesApplicationFixes = 0;
};
static_assert(sizeof(SPnxSettings) == 24);

// Reads the settings anew, and tells the kernel-mode driver its part.
void ReadPnxSettings(const CRuntimeCallbacks& device);

// Both functions may be called from any thread.
uint32_t GetAnisotropyOverride();
bool AreApplicationFixesDisabled();

} // namespace D3d
