// What stands behind the runtime's handle of a video-process device.
#pragma once

#include <memory>

#include "media/os/media_heap.h"
#include "platform/d3dddi_video.h"
#include "platform/results.h"

namespace Media {

class CMediaDevice;

// The entries have tested handles and argument records for null, and that a blt has samples.
class IVideoProcessor : public CMediaObject {
public:
    static IVideoProcessor* FromHandle(HANDLE handle) {
        return static_cast<IVideoProcessor*>(handle);
    }

    virtual ~IVideoProcessor() = default;

    // Called once, before the object is deleted. Its result is that of DestroyVideoProcessDevice.
    virtual HRESULT Close() { return S_OK; }
    virtual void SetRenderTarget(HANDLE resource, uint32_t subresource) = 0;
    virtual HRESULT Blt(const D3DDDIARG_VIDEOPROCESSBLT& blt) = 0;
};

// The processor renders through a hardware context where one is wanted, and in passes of its own
// otherwise.
HRESULT VpCreateVideoProcessor(CMediaDevice& device, const GUID& guid,
    const DXVADDI_VIDEODESC& video, std::unique_ptr<IVideoProcessor>& created);

} // namespace Media
