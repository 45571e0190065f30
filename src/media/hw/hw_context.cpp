#include "media/hw/hw_context.h"

#include "media/hw/render_state.h"
#include "media/hw/split_screen.h"
#include "services/adapter_flag.h"

namespace Media {

MediaHwContext::MediaHwContext(CMediaDevice& device) : os_(device), hw_(os_) {}
MediaHwContext::~MediaHwContext() = default;

std::unique_ptr<MediaHwContext> MediaHwContext::Create(
    CMediaDevice& device, const MediaHwInitParams& params) {
    SMediaHwSettings settings;
    settings.heap.mediaStateCount = params.mediaStateCount;
    // Eight layers, a second field and the target may have three planes each, so every entry may
    // need a slot.
    settings.surfaces.slots = settings.surfaces.entries;
    std::unique_ptr<MediaHwContext> context(new MediaHwContext(device));
    if (!context || context->os_.Initialize() < 0 || context->hw_.Initialize(settings) < 0 ||
        !(context->renderState_ = MediaRenderState::Create(context->hw_, params)))
        return nullptr;
    return context;
}

HRESULT MediaHwContext::Render(const VpRenderParams& request) {
    return RenderSplitScreen(*renderState_, request);
}

const SRenderResults& MediaHwContext::GetResults() const {
    return renderState_->GetResults();
}

uint32_t MediaHwContext::GetRenderCount() const {
    return renderState_->GetRenderCount();
}

HRESULT MediaHwContext::GetFilmModeResult(SFilmModeResult& result) const {
    if (!os_.GetDevice().IsSet(EAdapterFlag::FilmModeDetection))
        return E_FAIL;
    result = renderState_->GetDndiStage().GetFilmModeResult();
    return S_OK;
}

HRESULT MediaHwContext::GetFrameStatistics(uint32_t frame, SFrameStatistics& statistics) {
    return renderState_->GetDndiStage().GetFrameStatistics(frame, statistics);
}

uint32_t MediaHwContext::GetLastStatisticsId() const {
    return renderState_->GetDndiStage().GetLastStatisticsId();
}

void MediaHwContext::QueryRenderStatus(std::span<SRenderStatus> entries) {
    renderState_->GetCompositor().QueryStatus(entries);
}

HRESULT MediaHwContext::GetScratchSurface(
    uint32_t width, uint32_t height, MediaOsSurface& surface) {
    const HRESULT result =
        scratch_.Reallocate(os_.GetDevice(), EMediaFormat::NV12, width, height, kVideoTargetFlags);
    surface = scratch_;
    return result;
}

} // namespace Media
