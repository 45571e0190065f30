// A video processor's hardware context, set up as the registry wants it for that kind of processor.
// To each request it adds what is the same for all of them.
#pragma once

#include <memory>

#include "media/hw/hw_context.h"
#include "media/vp/processor_state.h"

namespace Media {

class CContextRenderer {
public:
    // Whether the adapter has contexts and the user hasn't switched them off.
    static bool IsWanted(const SAdapterInfo& adapter);

    CContextRenderer(VpProcessorState& state, ERenderClient client)
        : state_(state), client_(client) {}

    bool Create();
    explicit operator bool() const { return bool(context_); }
    MediaHwContext& GetContext() const { return *context_; }

    HRESULT Render(VpRenderParams& request);
    // The modes in which the last blt was rendered.
    SUsedModes GetUsedModes() const { return VpReadRenderStatus(context_->GetResults()); }

private:
    SSplitScreen VpReadSplitScreenSettings();

    VpProcessorState& state_;
    const ERenderClient client_;
    std::unique_ptr<MediaHwContext> context_;
    bool isSplitScreenOff_ = false;
};

} // namespace Media
