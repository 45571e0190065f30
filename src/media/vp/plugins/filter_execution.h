// Runs one kernel of a plug-in over a frame. It owns the batches of media objects.
#pragma once

#include <array>

#include "media/hw/interface/hw_interface.h"
#include "media/vp/plugins/filter_description.h"
#include "media/vp/plugins/plugin_resources.h"

namespace Media {

class CFilterExecution {
public:
    CFilterExecution(MediaHwInterface& hw, const VpPluginResources& resources)
        : hw_(hw), resources_(resources) {}

    // The filter must have all its arguments.
    HRESULT Run(const VpPluginFilter& filter, SMediaKernel& kernel, const SMediaSurface& source);

private:
    // Answers a locked batch, or null on failure.
    CBatchBuffer* AcquireBatch(uint64_t bytes);

    MediaHwInterface& hw_;
    const VpPluginResources& resources_;
    std::array<CBatchBuffer, 4> batches_;
};

} // namespace Media
