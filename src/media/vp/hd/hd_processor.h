// What stands behind the runtime's handle of a DXVA-HD video processor. It owns the state that the
// runtime has set, and a hardware context or, where it gets none, a composition renderer.
#pragma once

#include <array>
#include <memory>
#include <span>

#include "media/vp/composition/renderer.h"
#include "media/vp/context_renderer.h"
#include "media/vp/hd/hd_blt.h"

namespace Media {

class CHdProcessor : public CMediaObject {
public:
    static CHdProcessor* FromHandle(HANDLE handle) { return static_cast<CHdProcessor*>(handle); }

    explicit CHdProcessor(CMediaDevice& device)
        : state_(device, VpModeReport::EClient::HighDefinition) {}
    ~CHdProcessor();

    HRESULT Create();

    HRESULT SetBltState(DXVAHD_BLT_STATE state, std::span<const uint8_t> data);
    HRESULT SetStreamState(
        uint32_t stream, DXVAHD_STREAM_STATE state, std::span<const uint8_t> data);
    const SHdBltState& GetBltState() const { return blt_; }
    const SHdStreamState& GetStreamState(uint32_t stream) const { return streams_[stream]; }

    // After a failure, passes that were composed before it stay in the target.
    HRESULT Blt(const D3DDDIARG_VIDEOPROCESSBLTHD& arguments);

private:
    bool WaitForSurfaces(const CHdBlt& blt);
    HRESULT Compose(const CHdBlt& blt, SUsedModes& used);
    void PrepareVideo(VpBltParams& pass, const SHdStream& video);

    VpProcessorState state_;
    CContextRenderer context_{state_, ERenderClient::HighDefinition};
    std::unique_ptr<CCompositionRenderer> renderer_;
    bool hasDisplayGamut_ = false;
    SHdBltState blt_;
    std::array<SHdStreamState, kHdStreamStateCount> streams_;
};

} // namespace Media
