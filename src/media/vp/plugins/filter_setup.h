// Asks a plug-in which of its filters run on frames of one size, in which order and with which
// arguments, and tells it what came of each answer.
#pragma once

#include "media/vp/plugins/filter_description.h"
#include "media/vp/plugins/plugin_resources.h"

namespace Media {

class CFilterSetup {
public:
    CFilterSetup(const CPluginLibrary& library, VpPluginFilterDesc& description,
        const VpPluginResources& resources, const DpiFrameInfo& frame)
        : library_(library), description_(description), resources_(resources), frame_(frame) {}

    // Sets up each filter that the plug-in orders. After a failure the chain is empty.
    HRESULT SetupFilterOrder(uint32_t chain) const;
    HRESULT SetupFilter(VpPluginFilter& filter) const;
    // Asks again about the features from `firstId` on whose keys have changed, or about all of
    // them.
    HRESULT RefreshFeatures(uint32_t firstId, bool isForced) const;

private:
    HRESULT OrderFilters(uint32_t chain, CPluginStatus& status) const;
    HRESULT SetupFeature(uint32_t id) const;
    template <class Take>
    HRESULT Ask(uint32_t id, CSettingsKey& key, bool& isEnabled, Take take) const;

    const CPluginLibrary& library_;
    VpPluginFilterDesc& description_;
    const VpPluginResources& resources_;
    const DpiFrameInfo frame_;
};

} // namespace Media
