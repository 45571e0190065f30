// The filter plug-in of one hardware context.
#pragma once

#include <memory>

#include "media/hw/filters/plugin_stage.h"

namespace Media {

class MediaHwInterface;

inline constexpr char kPluginListPath[] = "Software\\Tavrik\\VPPDPI";
inline constexpr char kPluginListName[] = "ZunoDefault3PPlugins";

// Loads the first usable plug-in of the registry's list; null when there is none. The plug-in is
// unloaded when the answer is destroyed, which must be before the interface is.
std::unique_ptr<IPluginStage> VpPlugin_LoadPlugins(MediaHwInterface& hw);

} // namespace Media
