#include "media/vp/context_renderer.h"

#include <algorithm>

#include "media/hw/common/large_frame.h"
#include "media/os/dxva_registry.h"
#include "media/vp/plugins/plugin_context.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

uint32_t ReadSwitch(const char* name) {
    return MediaOs_ReadRegistryDword(name, 0, kUserKey);
}

MediaHwInitParams GetInitParams(ERenderClient client) {
    using enum ERenderClient;
    const uint32_t veboxKernels = ReadSwitch("VEBOX Kernel Update");
    // An encoder keeps more frames on their way, so its processor has more media states.
    if (client == Variant)
        return {.mediaStateCount = 20, .veboxKernels = veboxKernels};
    return {.timeTolerance = client == HighDefinition ? kNumberTolerance : kTimeTolerance,
        .disablesDndi = ReadSwitch("RERED DNDI Disable") != 0,
        .disablesChromaDenoise = ReadSwitch("RERED DNUV Disable") != 0,
        .disablesStabilization = client == VideoProcess && ReadSwitch("RERED ISTAB Disable"),
        .disablesFrameRate = client == HighDefinition && ReadSwitch("RERED FRC Disable"),
        .veboxKernels = veboxKernels,
        .loadPlugins = VpPlugin_LoadPlugins};
}

} // namespace

bool CContextRenderer::IsWanted(const SAdapterInfo& adapter) {
    return adapter.IsSet(EAdapterFlag::MediaHardwareContext) && !ReadSwitch("RERED Disable");
}

bool CContextRenderer::Create() {
    context_ = MediaHwContext::Create(state_.device, GetInitParams(client_));
    return bool(context_);
}

HRESULT CContextRenderer::Render(VpRenderParams& request) {
    request.client = client_;
    request.splitScreen = VpReadSplitScreenSettings();
    request.isLargeFrame = std::ranges::any_of(request.layers, [](const auto& layer) {
        return layer && layer->kind == ELayerKind::Primary &&
               IsLargeFrame(layer->width, layer->height);
    });
    return context_->Render(request);
}

// The settings of a split screen, which is for demonstrations, are read for each frame until they
// say that there is none.
SSplitScreen CContextRenderer::VpReadSplitScreenSettings() {
    using EPosition = SSplitScreen::EPosition;
    if (isSplitScreenOff_)
        return {};
    const EPosition position{ReadSwitch("Split-Screen Demo Position")};
    isSplitScreenOff_ = position == EPosition::None || position > EPosition::Bottom;
    if (isSplitScreenOff_)
        return {};
    return {position, ReadSwitch("Split-Screen Demo Parameters") & 0xFF};
}

} // namespace Media
