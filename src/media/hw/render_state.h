// Renders a frame: takes the primary video through the filter stages, then has all layers composed,
// once for each view of the target. It owns the kernel library, the stages and the compositor.
#pragma once

#include <memory>
#include <optional>

#include "media/hw/compositor/compositor.h"
#include "media/hw/filters/denoise_stage.h"
#include "media/hw/filters/dndi_stage.h"
#include "media/hw/filters/frame_rate_stage.h"
#include "media/hw/filters/plugin_stage.h"
#include "media/hw/filters/stabilization_stage.h"

namespace Media {

class MediaRenderState : public CMediaObject {
public:
    // Null without a sound kernel file, and when memory ran out.
    static std::unique_ptr<MediaRenderState> Create(
        MediaHwInterface& hw, const MediaHwInitParams& params);

    // The half of a split screen that has fewer features takes a denoiser and deinterlacer of its
    // own, so that neither loses its history.
    HRESULT RenderFrame(const VpRenderParams& request, bool usesSecondStage = false);

    const SRenderResults& GetResults() const { return results_; }
    uint32_t GetRenderCount() const { return renderCount_; }
    MediaHwDndiRenderer& GetDndiStage() const { return *dndi_[0]; }
    MediaCompositor& GetCompositor() { return compositor_; }

private:
    MediaRenderState(
        MediaHwInterface& hw, std::unique_ptr<MediaKernelLibrary> library, bool disablesDndi)
        : hw_(hw), library_(std::move(library)), disablesDndi_(disablesDndi),
          compositor_(hw, *library_) {}

    bool CreateStages(const MediaHwInitParams& params);
    HRESULT RenderView(VpRenderParams request, uint32_t view, MediaHwDndiRenderer& dndi);
    void ApplyPluginOverrides(VpLayer& layer, const VpLayer& target);
    void Filter(VpLayer& layer, const VpRenderParams& request, MediaHwDndiRenderer& dndi);
    void ConvertFrameRate(VpLayer& layer, const VpRenderParams& request, MediaHwDndiRenderer& dndi);

    MediaHwInterface& hw_;
    std::unique_ptr<MediaKernelLibrary> library_;
    const bool disablesDndi_;
    MediaCompositor compositor_;
    std::optional<MediaHwDenoiseRenderer> denoise_;
    std::array<std::unique_ptr<MediaHwDndiRenderer>, 2> dndi_;
    std::unique_ptr<IPluginStage> plugins_;
    std::optional<MediaHwStabilizationRenderer> stabilization_;
    std::optional<MediaHwFrameRateRenderer> frameRate_;
    const SExternalAvsTables* externalTables_ = nullptr;
    SRenderResults results_;
    uint32_t renderCount_ = 0;
};

} // namespace Media
