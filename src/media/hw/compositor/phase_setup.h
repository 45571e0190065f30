// Turns a phase into surface states, samplers, constants and the description of its kernel, in the
// hardware interface's current media state.
#pragma once

#include <array>
#include <span>

#include "media/hw/common/scaler_tables.h"
#include "media/hw/compositor/phase.h"
#include "media/hw/interface/hw_interface.h"
#include "media/hw/kernels/kernel_cache.h"

namespace Media {

// Where a layer is drawn in the phase's target. It may be empty.
RECT GetDrawnRect(const MediaCompositorPhase& phase, const VpLayer& layer);

class CPhaseSetup {
public:
    CPhaseSetup(MediaHwInterface& hw, const MediaCompositorPhase& phase,
        CScalerTables& scalerTables, const SExternalAvsTables* externalTables)
        : hw_(hw), phase_(phase), scalerTables_(scalerTables), externalTables_(externalTables) {}

    // To be called in this order: BindSurfaces, GetKernelLayers, LoadKernelState.
    HRESULT BindSurfaces();
    std::span<const MediaKernelLayer> GetKernelLayers() const {
        return {kernelLayers_.data(), objects_.layerCount + 1};
    }
    HRESULT LoadKernelState(MediaKernelEntry& kernel);

    const SBlockObjects& GetObjects() const { return objects_; }

private:
    HRESULT AddLayer(const VpLayer& layer);
    HRESULT BindLayer(const VpLayer& layer, SSurfacePlanes& planes);
    bool IsExact(const VpLayer& layer) const;
    void SetSamplers(const VpLayer& layer, const SSurfacePlanes& planes);
    ELayerSampler GetPlainSampler(const VpLayer& layer, EPlaneKind plane) const;
    void PlaceLayer(const VpLayer& layer, const SSurfacePlanes& planes);
    EKernelSampling GetSampling(const VpLayer& layer) const;
    MediaKernelLayer DescribeLayer(const VpLayer& layer) const;
    MediaKernelLayer DescribeTarget() const;
    bool SetColours(const SPreparedLayers& prepared);
    void FinishSteps();
    // By how much the layer is shrunk in width: its source's width over that at which it is drawn.
    float GetReductionX(const VpLayer& layer) const;
    float GetReductionY(const VpLayer& layer) const;

    MediaHwInterface& hw_;
    const MediaCompositorPhase& phase_;
    CScalerTables& scalerTables_;
    const SExternalAvsTables* externalTables_;

    int32_t table_ = -1;
    ELayerSampler plainSampler_ = ELayerSampler::Nearest; // all plain layers share it
    EColourSpace mainSpace_ = EColourSpace::None;
    MediaCompositorConstants constants_{};
    std::array<SamplerParameters, 16> samplers_;
    std::optional<AvsState> avsState_;
    std::array<int32_t, kLayersInPhase> palettes_{};
    std::array<MediaKernelLayer, kLayersInPhase + 1> kernelLayers_;
    SBlockObjects objects_;
};

} // namespace Media
