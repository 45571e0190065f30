// Makes the frames between those of a film, on generation 7. It keeps three frames, each in four
// sizes, searches their motion from the smallest size up, and blends two of them along it.
#pragma once

#include "media/hw/filters/filter_pass.h"
#include "media/hw/render_results.h"

namespace Media {

class MediaHwFrameRateRenderer {
public:
    MediaHwFrameRateRenderer(MediaHwInterface& hw, CComponentTable& kernels)
        : hw_(hw), kernels_(kernels) {}

    // Whether the stage can render this source.
    static bool Accepts(const VpLayer& source);
    // How many frames ahead in the source's chain of references the frame lies that this request
    // brings into the stage; 0 when it brings none.
    static uint32_t GetInputDepth(const SFrameRateRequest& request);
    // Whether the frames that the stage has kept belong to this source. After a seek it begins anew
    // with the first of the frames that are made of one source.
    bool Continues(const VpLayer& source, const SFrameRateRequest& request) const;
    // `input` is the frame that the request takes in, or null. `output` stays empty for a request
    // that only takes a frame in.
    HRESULT Render(const VpLayer& source, const VpLayer* input, const SFrameRateRequest& request,
        std::optional<VpLayer>& output);

private:
    static constexpr uint32_t kLevelCount = 4;

    struct SFrame {
        // Level 0 is the frame in its full size. Of a planar frame that is the copy, which has the
        // luma.
        const COwnedSurface& GetLevel(uint32_t level) const {
            return level > 0 || IsPackedYuv(copy.format) ? levels[level] : copy;
        }

        SFrameName name;
        COwnedSurface copy;
        std::array<COwnedSurface, kLevelCount> levels;
    };

    bool AllocateResources(const VpLayer& source);
    HRESULT Copy(const VpLayer& source);
    HRESULT Shrink(const VpLayer& source);
    HRESULT TakeIn(const VpLayer& source);
    HRESULT Search(const VpLayer& source, uint32_t level, bool smooths);
    HRESULT Blend(const VpLayer& source, const SFrameRateRequest& request);
    HRESULT Convert(const VpLayer& source, const VpLayer& input, const SFrameRateRequest& request);

    MediaHwInterface& hw_;
    CComponentTable& kernels_;
    std::array<SFrame, 3> frames_;
    // Which of the frames are the two that are blended, and which is the newest.
    std::array<uint32_t, 3> slots_ = {1, 1, 2};
    std::array<COwnedSurface, 2> motion_;
    COwnedSurface globalMotion_;
    std::array<COwnedSurface, 2> outputs_;
    bool hasOutputs_ = false;
    SFrameName source_; // the source of the last request for a first frame
    FilterBatches batches_;
};

} // namespace Media
