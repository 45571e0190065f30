// Denoises luma and chroma against the frame before, on generation 7. It measures the noise of each
// block itself.
#pragma once

#include "media/hw/filters/filter_pass.h"
#include "media/hw/render_results.h"

namespace Media {

class MediaHwDenoiseRenderer {
public:
    MediaHwDenoiseRenderer(MediaHwInterface& hw, CComponentTable& kernels, uint32_t timeTolerance)
        : hw_(hw), kernels_(kernels), timeTolerance_(timeTolerance) {}

    // Changes the layer into the result, which holds until the next call.
    HRESULT Render(VpLayer& layer, SRenderResults& results);

private:
    bool AllocateResources(const VpLayer& source);
    HRESULT Run(const VpLayer& source);
    HRESULT MeasureNoise();

    MediaHwInterface& hw_;
    CComponentTable& kernels_;
    const uint32_t timeTolerance_;
    std::array<COwnedSurface, 2> outputs_;
    std::array<COwnedSurface, 2> histories_;
    COwnedSurface statistics_;
    CHeapBlock statisticsRow_;
    FilterBatches batches_;
    CLastFrame last_;
    uint32_t side_ = 0; // which surface of each pair the last frame was written to
    bool hasPrevious_ = false;
    std::array<uint32_t, 2> levels_{}; // the noise levels of luma and chroma
};

} // namespace Media
