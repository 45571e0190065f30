// What the tests' filter plug-in answers, and what it has heard. The plug-in is a library of its
// own that knows nothing of the driver but its interface.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "media/vp/plugins/plugin_interface.h"

struct SPluginScript {
    struct SFilter {
        bool isEnabled = true;
        std::vector<DpiArg> arguments{};
        std::string key{};
    };

    // One for each load; the last serves again.
    std::vector<uint32_t> versions = {kDpiInterfaceVersion};
    std::vector<std::vector<uint8_t>> packages;
    uint32_t intermediateCount = 0;
    std::vector<DpiSurfaceDesc> surfaces;
    std::vector<DpiSamplerDesc> samplers;
    std::vector<uint32_t> positions = {1};
    std::map<uint32_t, SFilter> filters; // by id; the set-up of any other fails

    std::string pluginList;
    std::vector<DpiStatus> statuses;
    std::vector<std::vector<uint32_t>> parameters; // a name and its values
    std::vector<DpiFrameInfo> orderedFrames;
    int lent = 0; // and not given back
};

extern "C" SPluginScript* GetPluginScript();
