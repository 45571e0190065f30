// Checks the arguments that a plug-in gives a filter, and keeps them. The first wrong argument ends
// this, with a message; the arguments before it have been taken.
#pragma once

#include <span>

#include "media/vp/plugins/filter_description.h"
#include "media/vp/plugins/plugin_resources.h"

namespace Media {

// S_OK when each of the filter's slots has an argument, from now or from before.
HRESULT VpPlugin_SetFilterArguments(VpPluginFilter& filter, std::span<const DpiArg> arguments,
    const VpPluginResources& resources, CPluginStatus& status);
HRESULT VpPlugin_SetAvsArguments(
    SExternalAvsTables& scaler, std::span<const DpiArg> arguments, CPluginStatus& status);

} // namespace Media
