// Draws the layers of a request into its target, with one linked kernel for each phase. Where the
// layers need several phases, or are constricted, they go through an intermediate surface.
#pragma once

#include <span>

#include "media/hw/common/batch_cache.h"
#include "media/hw/common/scaler_tables.h"
#include "media/hw/compositor/phase.h"
#include "media/hw/compositor/status_ring.h"
#include "media/hw/kernels/kernel_library.h"

namespace Media {

class MediaCompositor {
public:
    MediaCompositor(MediaHwInterface& hw, MediaKernelLibrary& library);
    HRESULT Initialize() { return status_.Create(hw_.GetDevice()); }

    // The layers are changed into what the hardware can do, and some are dropped.
    HRESULT Render(
        VpRenderParams& request, const SExternalAvsTables* externalTables, SRenderResults& results);
    void QueryStatus(std::span<SRenderStatus> entries) { status_.Query(entries); }

private:
    using Layers = std::span<const VpLayer* const>;

    void AdaptLayer(VpLayer& layer, bool isConstricted) const;
    HRESULT RenderLayers(const VpRenderParams& request, Layers layers, MediaCompositorPhase first);
    HRESULT PrepareIntermediate(
        const VpRenderParams& request, Layers layers, VpLayer& intermediate);
    // `written` becomes the colour space in which the phase has written.
    HRESULT RenderPhase(
        const MediaCompositorPhase& phase, ERenderClient client, EColourSpace& written);

    MediaHwInterface& hw_;
    MediaKernelLibrary& library_;
    MediaProcAmpParams procAmp_;
    CScalerTables scalerTables_;
    const SExternalAvsTables* externalTables_ = nullptr;
    COwnedSurface intermediate_;
    CBatchCache<SBlockObjects, 32> batches_;
    CRenderStatusRing status_;
};

} // namespace Media
