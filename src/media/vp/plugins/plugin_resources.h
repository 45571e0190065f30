// The samplers and surfaces that a plug-in has asked for, and the surface that gets its result.
#pragma once

#include "media/hw/common/sampler_state.h"
#include "media/vp/plugins/client_data.h"
#include "media/vp/plugins/plugin_library.h"

namespace Media {

struct VpPluginResources {
    static constexpr uint32_t kMostResources = 64;

    struct SSurface {
        COwnedSurface surface;
        CHeapBlock initialData; // to be written before each use
    };

    // To be called once.
    HRESULT Create(CMediaDevice& device, const DpiResourceNeeds& needs, uint32_t mostSamplers,
        CPluginStatus& status);
    // UpdateIntermediateSurfaces and UpdateOutputSurface make new surfaces like the source, unless
    // the present ones are like it already.
    HRESULT UpdateIntermediateSurfaces(CMediaDevice& device, const MediaOsSurface& source);
    HRESULT UpdateOutputSurface(CMediaDevice& device, const MediaOsSurface& source);

    CObjectArray<SPlainSampler> samplers;
    CObjectArray<SSurface> surfaces;
    CObjectArray<COwnedSurface> intermediates;
    COwnedSurface output;
};

} // namespace Media
