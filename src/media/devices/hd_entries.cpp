// The seven entries of the DXVA-HD video processors.

#include <memory>

#include "d3d9/device/entries/entry_guard.h"
#include "media/devices/media_entries.h"
#include "media/vp/hd/hd_processor.h"
#include "platform/results.h"
#include "services/float_environment.h"

namespace Media {

namespace {

template <class Arguments>
std::span<const uint8_t> GetData(const Arguments& arguments) {
    return {static_cast<const uint8_t*>(arguments.pData), arguments.pData ? arguments.DataSize : 0};
}

HRESULT CreateVideoProcessor(HANDLE handle, D3DDDIARG_CREATEVIDEOPROCESSOR* arguments) {
    if (!handle || !arguments)
        return S_OK;
    if (!arguments->pVPGuid || !IsHdProcessorGuid(*arguments->pVPGuid))
        return E_INVALIDARG;
    const CDefaultFloatEnvironment floats;
    CMediaDevice* device = CMediaDevice::FromHandle(handle);
    std::unique_ptr<CHdProcessor> processor(device ? new CHdProcessor(*device) : nullptr);
    const HRESULT result = processor ? processor->Create() : E_OUTOFMEMORY;
    if (result >= 0)
        arguments->hVideoProcessor = processor.release();
    return D3d::ExplainFailure(handle, result);
}

HRESULT DestroyVideoProcessor(HANDLE device, HANDLE handle) {
    if (device)
        delete CHdProcessor::FromHandle(handle);
    return S_OK;
}

HRESULT SetBltState(CHdProcessor& processor, const D3DDDIARG_SETVIDEOPROCESSBLTSTATE& arguments) {
    return processor.SetBltState(arguments.State, GetData(arguments));
}

HRESULT GetBltStatePrivate(
    CHdProcessor& processor, const D3DDDIARG_GETVIDEOPROCESSBLTSTATEPRIVATE& arguments) {
    if (!arguments.pData)
        return E_INVALIDARG;
    *arguments.pData = processor.GetBltState().privateState;
    return S_OK;
}

HRESULT SetStreamState(
    CHdProcessor& processor, const D3DDDIARG_SETVIDEOPROCESSSTREAMSTATE& arguments) {
    return processor.SetStreamState(arguments.StreamNumber, arguments.State, GetData(arguments));
}

HRESULT GetStreamStatePrivate(
    CHdProcessor& processor, const D3DDDIARG_GETVIDEOPROCESSSTREAMSTATEPRIVATE& arguments) {
    if (!arguments.pData || arguments.StreamNumber >= kHdInputStreamCount)
        return E_INVALIDARG;
    *arguments.pData = processor.GetStreamState(arguments.StreamNumber).privateState;
    return S_OK;
}

HRESULT Blt(CHdProcessor& processor, const D3DDDIARG_VIDEOPROCESSBLTHD& arguments) {
    const CDefaultFloatEnvironment floats;
    return processor.Blt(arguments);
}

template <auto operation, class Arguments>
HRESULT Forward(HANDLE device, Arguments* arguments) {
    if (!device || !arguments)
        return S_OK;
    CHdProcessor* processor = CHdProcessor::FromHandle(arguments->hVideoProcessor);
    return processor ? D3d::ExplainFailure(device, operation(*processor, *arguments))
                     : E_INVALIDARG;
}

} // namespace

void InstallHighDefinitionEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnCreateVideoProcessor = CreateVideoProcessor;
    functions.pfnSetVideoProcessBltState = Forward<SetBltState>;
    functions.pfnGetVideoProcessBltStatePrivate = Forward<GetBltStatePrivate>;
    functions.pfnSetVideoProcessStreamState = Forward<SetStreamState>;
    functions.pfnGetVideoProcessStreamStatePrivate = Forward<GetStreamStatePrivate>;
    functions.pfnVideoProcessBltHD = Forward<Blt>;
    functions.pfnDestroyVideoProcessor = DestroyVideoProcessor;
}

} // namespace Media
