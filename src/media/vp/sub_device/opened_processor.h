// A processor that a client has opened through the hub. This class takes the client's calls apart
// and owns what both kinds have; each kind renders in its own way.
#pragma once

#include <span>

#include "media/os/decode_device.h"
#include "media/vp/context_renderer.h"
#include "media/vp/sub_device/client_blt.h"

namespace Media {

class CCompositionRenderer;

class COpenedProcessor : public IDecodeDevice {
public:
    HRESULT ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) final;

    virtual HRESULT Open(const DXVADDI_VIDEODESC& video) = 0;
    const VpSurfaceTable* GetSurfaceTable() const { return surfaces_.GetTable(); }
    // The processor's composition renderer; null where it has none.
    virtual CCompositionRenderer* GetCompositionRenderer() { return nullptr; }
    virtual bool TakesStandaloneRequests() const { return false; }

protected:
    COpenedProcessor(CMediaDevice& device, const VpCaps& caps, VpModeReport::EClient report,
        ERenderClient client)
        : state_(device, report), context_(state_, client), caps_(caps),
          surfaces_(device, kSurfaceCount) {}

    // The blt's target rectangle is not empty. `bytes` are all that the client has sent.
    virtual HRESULT Blt(SClientBlt& blt, std::span<uint8_t> bytes) = 0;
    virtual HRESULT QueryNoiseLevel(VpNoiseQuery&) { return E_FAIL; }
    virtual HRESULT QueryRenderStatus(std::span<SRenderStatus>) { return E_FAIL; }

    // Lets the GPU wait until the target and the video's surfaces are free. False when that fails.
    [[nodiscard]] bool Synchronize(const SClientBlt& blt);

    VpProcessorState state_;
    CContextRenderer context_;
    const VpCaps caps_;

private:
    static constexpr uint32_t kSurfaceCount = 64;

    HRESULT ExecuteBlt(std::span<uint8_t> input);

    CClientSurfaces surfaces_;
};

} // namespace Media
