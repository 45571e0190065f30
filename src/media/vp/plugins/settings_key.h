// The registry key in which a plug-in keeps the settings of one filter.
#pragma once

#include "media/os/registry_watch.h"
#include "media/vp/plugins/plugin_interface.h"

namespace Media {

class CSettingsKey {
public:
    bool HasChanged() const { return watch_.IsSignalled(); }
    // To be called before the plug-in reads the key again. False when the key has changed and can't
    // be watched any more.
    bool Renew();
    // Watches the first path that the plug-in names, and keeps to it. False for a path that has no
    // known root.
    bool Watch(const DpiFilterSetup& setup);

private:
    char text_[sizeof(DpiFilterSetup::settingsKey)] = {};
    SRegistryPath path_;
    CRegistryWatch watch_;
    bool isArmed_ = false;
};

} // namespace Media
