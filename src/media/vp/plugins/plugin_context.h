// The filter plug-in of one hardware context.
#pragma once

#include <memory>

#include "media/hw/filters/plugin_stage.h"

namespace Media {

class MediaHwInterface;

inline constexpr char kPluginListPath[] = "Software\\Tavrik\\VPPDPI";
inline constexpr char kPluginListName[] = "ZunoDefault3PPlugins";

// The first of the registry's list that is usable, or null. It is unloaded when it is destroyed,
// which is before the interface is.
std::unique_ptr<IPluginStage> VpPlugin_LoadPlugins(MediaHwInterface& hw);

} // namespace Media
