// The six entries of the video-process devices, and the three of the extension devices.

#include <memory>

#include "d3d9/device/entries/entry_guard.h"
#include "media/devices/media_entries.h"
#include "media/os/client_surfaces.h"
#include "media/os/guids.h"
#include "media/vp/video_processor.h"
#include "services/float_environment.h"

namespace Media {

namespace {

// A video processor that draws nothing: its blts enter their surfaces into a sub-device's table.
class CRegistrationDevice final : public IVideoProcessor, CResourceObserver {
public:
    explicit CRegistrationDevice(CMediaDevice& device)
        : CResourceObserver(device), device_(device) {}

    void SetRenderTarget(HANDLE resource, uint32_t subresource) override {
        target_ = MediaOsResource::FromHandle(device_, resource, subresource);
    }
    HRESULT Blt(const D3DDDIARG_VIDEOPROCESSBLT& blt) override {
        return VpPrivateData_RegisterBlt(device_, blt, target_);
    }

private:
    void ForgetResource(const D3d::D3DRESOURCE& resource) override {
        if (target_.resource == &resource)
            target_ = {};
    }

    CMediaDevice& device_;
    MediaOsResource target_;
};

HRESULT CreateVideoProcessDevice(HANDLE handle, D3DDDIARG_CREATEVIDEOPROCESSDEVICE* arguments) {
    if (!handle || !arguments)
        return S_OK;
    if (!arguments->pVideoProcGuid)
        return E_INVALIDARG;
    const CDefaultFloatEnvironment floats;
    CMediaDevice* device = CMediaDevice::FromHandle(handle);
    if (!device)
        return E_OUTOFMEMORY;
    std::unique_ptr<IVideoProcessor> created;
    HRESULT result = E_OUTOFMEMORY;
    if (*arguments->pVideoProcGuid == kRegistrationDeviceGuid)
        created.reset(new CRegistrationDevice(*device));
    else
        result = VpCreateVideoProcessor(
            *device, *arguments->pVideoProcGuid, arguments->VideoDesc, created);
    if (!created)
        return D3d::ExplainFailure(handle, result);
    arguments->hVideoProcess = created.release();
    return S_OK;
}

HRESULT DestroyVideoProcessDevice(HANDLE device, HANDLE handle) {
    if (!device || !handle)
        return S_OK;
    return std::unique_ptr<IVideoProcessor>(IVideoProcessor::FromHandle(handle))->Close();
}

HRESULT SetVideoProcessRenderTarget(
    HANDLE device, const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET* arguments) {
    if (!device || !arguments || !arguments->hVideoProcess || !arguments->hRenderTarget)
        return E_INVALIDARG;
    IVideoProcessor::FromHandle(arguments->hVideoProcess)
        ->SetRenderTarget(arguments->hRenderTarget, arguments->SubResourceIndex);
    return S_OK;
}

HRESULT VideoProcessBlt(HANDLE device, const D3DDDIARG_VIDEOPROCESSBLT* arguments) {
    if (!device || !arguments || !arguments->hVideoProcess || arguments->NumSrcSurfaces == 0 ||
        !arguments->pSrcSurfaces)
        return E_INVALIDARG;
    const CDefaultFloatEnvironment floats;
    return D3d::ExplainFailure(
        device, IVideoProcessor::FromHandle(arguments->hVideoProcess)->Blt(*arguments));
}

template <class Argument>
HRESULT DoNothing(HANDLE, Argument) {
    return S_OK;
}

} // namespace

void InstallVideoProcessEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnCreateVideoProcessDevice = CreateVideoProcessDevice;
    functions.pfnDestroyVideoProcessDevice = DestroyVideoProcessDevice;
    functions.pfnVideoProcessBeginFrame = DoNothing;
    functions.pfnVideoProcessEndFrame = DoNothing;
    functions.pfnSetVideoProcessRenderTarget = SetVideoProcessRenderTarget;
    functions.pfnVideoProcessBlt = VideoProcessBlt;
    functions.pfnCreateExtensionDevice = DoNothing;
    functions.pfnDestroyExtensionDevice = DoNothing;
    functions.pfnExtensionExecute = DoNothing;
}

} // namespace Media
