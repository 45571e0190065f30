// Turns the layers of one blt into surface states, samplers and constants, and then, once their
// kernel is known, puts all that into the next media state.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "media/hw/common/compositing_kernel.h"
#include "media/hw/common/sampler_state.h"
#include "media/hw/kernels/kernel_cache.h"
#include "media/vp/composition/block_grid.h"
#include "media/vp/composition/filter_list.h"

namespace Media {

// Generation 6 can be told to cache what the composition reads, and what it writes.
struct SBufferPlacement {
    bool cachesSources = false;
    bool cachesTarget = false;
};

class CLayerSetup {
public:
    // To be made in a pass that has begun. The target's rectangle lies in its surface, and is not
    // empty.
    CLayerSetup(const VpRenderTable& table, MediaPipelineRecord& pipeline, const VpBltParams& blt,
        SBufferPlacement placement);

    // To be called for the layers from the bottom up; each must outlive this object. A layer that
    // can't be seen is left out. False on failure.
    bool SetupLayer(VpSurface& layer);
    bool SetupRenderTarget();
    std::span<const MediaKernelLayer> BuildFilterList() { return filters_.Finish(blt_.target); }
    // The layer that is drawn through the adaptive scaler, or null.
    const VpSurface* GetScaledLayer() const { return scaled_; }
    // `scaler` is the table for the scaled layer.
    bool SetupKernelState(MediaKernelEntry& kernel, const AvsState* scaler);

    const SCompositionGrid& GetGrid() const { return grid_; }

private:
    bool Bind(VpSurface& layer);
    uint32_t GetMemoryControl(bool isCached) const;
    void SetSamplers(const VpSurface& layer);
    void Place(const VpSurface& layer);
    bool SetColours(const SPreparedLayers& prepared);
    void FinishSteps();

    const VpRenderTable& table_;
    MediaPipelineRecord& pipeline_;
    const VpBltParams& blt_;
    const SBufferPlacement placement_;
    const int32_t bindingTable_;

    CFilterList filters_;
    std::array<const VpSurface*, kRoleCount> drawn_{};
    uint32_t drawnCount_ = 0;
    const VpSurface* scaled_ = nullptr;
    MediaCompositorConstants constants_{};
    std::array<SamplerState, 16> samplers_;
    SCompositionGrid grid_;
};

} // namespace Media
