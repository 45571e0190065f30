#include "media/vp/plugins/settings_key.h"

#include <cstring>

namespace Media {

bool CSettingsKey::Renew() {
    return !HasChanged() || (isArmed_ = watch_.Arm(path_));
}

bool CSettingsKey::Watch(const DpiFilterSetup& setup) {
    if (!setup.settingsKey[0])
        return true;
    if (!path_.root) {
        std::memcpy(text_, setup.settingsKey, sizeof text_ - 1);
        SRegistryPath path;
        if (RegSplitPath(text_, path) < 0)
            return false;
        path_ = path;
    }
    // A watch that is armed stays so: arming it anew would lose a change that came while the
    // plug-in was reading.
    isArmed_ = isArmed_ || watch_.Arm(path_);
    return true;
}

} // namespace Media
