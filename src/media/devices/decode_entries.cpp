// The seven entries behind which the decoders and the hub stand.

#include <memory>

#include "d3d9/device/entries/entry_guard.h"
#include "media/decode/decoder_creation.h"
#include "media/decode/jpeg/jpeg_decoder.h"
#include "media/devices/media_entries.h"
#include "media/devices/sub_devices/hub.h"
#include "media/os/guids.h"
#include "media/os/media_device.h"

namespace Media {

namespace {

// Functions that the runtime's client calls. It asks for the handle that the driver gave the
// decoder; the function with the number before that is refused.
constexpr UINT kRefusedFunction = 1828;
constexpr UINT kGetHandleFunction = 1829;

HRESULT CreateByGuid(CMediaDevice& device, const D3DDDIARG_CREATEDECODEDEVICE& arguments,
    std::unique_ptr<IDecodeDevice>& created) {
    if (*arguments.pGuid == kSubDeviceHubGuid) {
        created.reset(new SubDeviceHub(device));
        return created ? S_OK : E_OUTOFMEMORY;
    }
    if (*arguments.pGuid == kJpegGuid) {
        auto* decoder = new JpegDecodeDevice(device);
        created.reset(decoder);
        return decoder ? decoder->Open() : E_OUTOFMEMORY;
    }
    return CodecHal_CreateDecoder(device, arguments, created);
}

HRESULT CreateDecodeDevice(HANDLE handle, D3DDDIARG_CREATEDECODEDEVICE* arguments) {
    if (!handle || !arguments || !arguments->pGuid)
        return E_INVALIDARG;
    CMediaDevice* device = CMediaDevice::FromHandle(handle);
    std::unique_ptr<IDecodeDevice> created;
    const HRESULT result = device ? CreateByGuid(*device, *arguments, created) : E_OUTOFMEMORY;
    if (result >= 0)
        arguments->hDecode = created.release();
    return D3d::ExplainFailure(handle, result);
}

HRESULT DestroyDecodeDevice(HANDLE device, HANDLE handle) {
    if (!device || !handle)
        return E_INVALIDARG;
    return std::unique_ptr<IDecodeDevice>(IDecodeDevice::FromHandle(handle))->Close();
}

template <auto operation, class Arguments>
HRESULT Forward(HANDLE device, Arguments* arguments) {
    if (!device || !arguments || !arguments->hDecode)
        return E_INVALIDARG;
    return D3d::ExplainFailure(
        device, (IDecodeDevice::FromHandle(arguments->hDecode)->*operation)(*arguments));
}

HRESULT SetDecodeRenderTarget(HANDLE device, const D3DDDIARG_SETDECODERENDERTARGET* arguments) {
    if (arguments && !arguments->hRenderTarget)
        return E_INVALIDARG;
    return Forward<&IDecodeDevice::SetRenderTarget>(device, arguments);
}

HRESULT DecodeExtensionExecute(HANDLE device, const D3DDDIARG_DECODEEXTENSIONEXECUTE* arguments) {
    if (!device || !arguments || !arguments->hDecode || arguments->Function == kRefusedFunction)
        return E_INVALIDARG;
    if (arguments->Function != kGetHandleFunction)
        return Forward<&IDecodeDevice::ExtensionExecute>(device, arguments);
    const std::span<uint8_t> output = GetBytes(arguments->pPrivateOutput);
    return output.size() == sizeof(HANDLE) && WriteRecord(output, arguments->hDecode)
               ? S_OK
               : E_INVALIDARG;
}

} // namespace

void InstallDecodeEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnCreateDecodeDevice = CreateDecodeDevice;
    functions.pfnDestroyDecodeDevice = DestroyDecodeDevice;
    functions.pfnSetDecodeRenderTarget = SetDecodeRenderTarget;
    functions.pfnDecodeBeginFrame = Forward<&IDecodeDevice::BeginFrame>;
    functions.pfnDecodeEndFrame = Forward<&IDecodeDevice::EndFrame>;
    functions.pfnDecodeExecute = Forward<&IDecodeDevice::Execute>;
    functions.pfnDecodeExtensionExecute = DecodeExtensionExecute;
}

} // namespace Media
