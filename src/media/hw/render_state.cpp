#include "media/hw/render_state.h"

#include "media/hw/common/rectangles.h"
#include "media/hw/interface/kernel_files.h"
#include "media/hw/layer_views.h"
#include "services/adapter_flag.h"

namespace Media {

std::unique_ptr<MediaRenderState> MediaRenderState::Create(
    MediaHwInterface& hw, const MediaHwInitParams& params) {
    const uint32_t generation = hw.GetGeneration();
    auto library = MediaKernelLibrary::Load(
        LoadKernelFile(generation, GetKernelFileName(generation)), generation);
    if (!library)
        return nullptr;
    std::unique_ptr<MediaRenderState> state(
        new MediaRenderState(hw, std::move(library), params.disablesDndi));
    if (!state || state->compositor_.Initialize() < 0 || !state->CreateStages(params))
        return nullptr;
    return state;
}

bool MediaRenderState::CreateStages(const MediaHwInitParams& params) {
    const CMediaDevice& device = hw_.GetDevice();
    CComponentTable& kernels = library_->GetComponents();
    for (std::unique_ptr<MediaHwDndiRenderer>& stage : dndi_) {
        if (!(stage = (hw_.GetVebox() ? NewVeboxDndiStage : NewKernelDndiStage)(
                  hw_, kernels, params)))
            return false;
    }
    if (params.loadPlugins && device.IsSet(EAdapterFlag::FilterPlugins))
        plugins_ = params.loadPlugins(hw_);
    if (device.GetGeneration() != Dovr3D::kGeneration7)
        return true;
    if (!params.disablesChromaDenoise && device.IsSet(EAdapterFlag::ChromaDenoise))
        denoise_.emplace(hw_, kernels, params.timeTolerance);
    if (!params.disablesStabilization && device.IsSet(EAdapterFlag::ImageStabilization))
        stabilization_.emplace(hw_, kernels);
    if (!params.disablesFrameRate && device.IsSet(EAdapterFlag::FrameRateConversion))
        frameRate_.emplace(hw_, kernels);
    return true;
}

HRESULT MediaRenderState::RenderFrame(const VpRenderParams& request, bool usesSecondStage) {
    ++renderCount_;
    if (!request.target.IsLive())
        return E_FAIL;
    hw_.GetOsInterface().SetStatusWord(uint32_t(request.client), 0);
    hw_.GetDevice().workloadTag.BeginPicture();
    hw_.SetLargeFrame(
        request.isLargeFrame && hw_.GetDevice().IsSet(EAdapterFlag::LargeVideoHandling));
    results_ = {};
    const HRESULT result = RenderView(request, 0, *dndi_[usesSecondStage]);
    return result >= 0 && request.hasTwoViews ? RenderView(request, 1, *dndi_[usesSecondStage])
                                              : result;
}

HRESULT MediaRenderState::RenderView(
    VpRenderParams request, uint32_t view, MediaHwDndiRenderer& dndi) {
    if (request.hasTwoViews)
        request.target.SelectSlice(0, view + 1);
    externalTables_ = nullptr;
    // The filter stages have one output each, and one history, so two views can't both be filtered.
    bool mayFilter = !request.hasTwoViews;
    for (std::optional<VpLayer>& layer : request.layers) {
        if (!layer || !layer->IsLive() || !SelectView(*layer, request.hasTwoViews, view) ||
            IsEmpty(layer->sourceRect) || IsEmpty(layer->destinationRect)) {
            layer.reset();
            continue;
        }
        ApplyPluginOverrides(*layer, request.target);
        if (layer->kind != ELayerKind::Primary || !std::exchange(mayFilter, false))
            continue;
        if (frameRate_ && request.frameRate && frameRate_->Accepts(*layer))
            ConvertFrameRate(*layer, request, dndi);
        else
            Filter(*layer, request, dndi);
    }
    return compositor_.Render(request, externalTables_, results_);
}

void MediaRenderState::ApplyPluginOverrides(VpLayer& layer, const VpLayer& target) {
    if (!plugins_ || (!layer.procAmp && !layer.denoise && !layer.enhancement))
        return;
    const SFeatureOverrides overrides = plugins_->QueryFeatureOverrides(layer, target);
    if (layer.enhancement) {
        layer.enhancement->adaptsContrast &= !overrides.adaptiveContrast;
        layer.enhancement->enhancesSkinTones &= !overrides.skinTones;
    }
    if (overrides.denoise)
        layer.denoise.reset();
    if (overrides.procAmp)
        layer.procAmp.reset();
}

// After a stage has failed, the layer is composed as it came.
void MediaRenderState::Filter(
    VpLayer& layer, const VpRenderParams& request, MediaHwDndiRenderer& dndi) {
    VpLayer filtered = layer;
    SRenderResults results = results_;
    if ((denoise_ && denoise_->Render(filtered, results) < 0) ||
        (!disablesDndi_ && dndi.Render(filtered, results) < 0))
        return;
    if (plugins_) {
        std::optional<VpLayer> output;
        if (plugins_->Execute(filtered, request.target, output) < 0)
            return;
        filtered = output.value_or(filtered);
        externalTables_ = plugins_->GetAvsState();
    }
    if (stabilization_ && request.stabilizationMode &&
        stabilization_->Render(filtered, request.stabilizationMode, results) < 0)
        return;
    layer = filtered;
    results_ = results;
}

// The frame that the converter takes in lies ahead of the one that is shown. It is the frame ahead
// that goes through the other filters.
void MediaRenderState::ConvertFrameRate(
    VpLayer& layer, const VpRenderParams& request, MediaHwDndiRenderer& dndi) {
    SFrameRateRequest frameRate = *request.frameRate;
    if (!frameRate_->Continues(layer, frameRate)) {
        if (frameRate.outputIndex)
            return Filter(layer, request, dndi);
        frameRate.inputFrame = 0;
    }
    const uint32_t depth = MediaHwFrameRateRenderer::GetInputDepth(frameRate);
    const VpLayer* ahead = depth ? &layer : nullptr;
    for (uint32_t step = 0; ahead && step < depth; ++step)
        ahead = ahead->reference;
    std::optional<VpLayer> input;
    if (ahead && ahead->IsLive())
        Filter(input.emplace(*ahead), request, dndi);

    std::optional<VpLayer> output;
    if (frameRate_->Render(layer, input ? &*input : nullptr, frameRate, output) >= 0 && output) {
        layer = *output;
        results_.wasRateConverted = true;
    } else if (depth && !input) {
        Filter(layer, request, dndi);
    }
}

} // namespace Media
