// Steadies a shaking picture, on generation 7: it shrinks the frame, measures its motion against
// the one before, smooths the camera's path over up to seven frames, and warps the frame onto it.
#pragma once

#include "media/hw/filters/filter_pass.h"
#include "media/hw/render_results.h"

namespace Media {

class MediaHwStabilizationRenderer {
public:
    MediaHwStabilizationRenderer(MediaHwInterface& hw, CComponentTable& kernels)
        : hw_(hw), kernels_(kernels) {}

    // Mode 1 keeps the picture's size, and 2 crops its border. Changes the layer into the result.
    HRESULT Render(VpLayer& layer, uint32_t mode, SRenderResults& results);

private:
    bool AllocateResources(const VpLayer& source);
    HRESULT Shrink(const VpLayer& source);
    HRESULT EstimatePath();
    HRESULT Warp(const VpLayer& source, bool crops);

    MediaHwInterface& hw_;
    CComponentTable& kernels_;
    std::array<COwnedSurface, 2> shrunk_;
    std::array<COwnedSurface, 3> motion_;
    COwnedSurface output_;
    uint32_t turn_ = 0;
    uint32_t history_ = 0; // how many frames before count, up to five
    FilterBatches batches_;
};

} // namespace Media
