#include "driver/layers/forwarding_layer.h"

namespace D3d {

namespace {

template <auto kEntry, class... Arguments>
HRESULT Forward(HANDLE device, Arguments... arguments) {
    if (!device)
        return E_INVALIDARG;
    return (DeviceLayer9::Of(device).GetSavedFunctions().*kEntry)(device, arguments...);
}

template <auto kEntry, class... Arguments>
void Replace(DdiFunction<Arguments...>& entry) {
    if (entry)
        entry = Forward<kEntry, Arguments...>;
}

template <auto... kEntries>
void ReplaceAll(D3DDDI_DEVICEFUNCS& functions) {
    (Replace<kEntries>(functions.*kEntries), ...);
}

} // namespace

void DDIHookUlt9::Install(D3DDDI_DEVICEFUNCS& functions) {
    using F = D3DDDI_DEVICEFUNCS;
    ReplaceAll<&F::pfnSetRenderState, &F::pfnUpdateWInfo, &F::pfnValidateDevice,
        &F::pfnSetTextureStageState, &F::pfnSetTexture, &F::pfnSetPixelShader,
        &F::pfnSetPixelShaderConst, &F::pfnSetStreamSourceUm, &F::pfnSetIndices,
        &F::pfnSetIndicesUm, &F::pfnDrawPrimitive, &F::pfnDrawIndexedPrimitive,
        &F::pfnDrawRectPatch, &F::pfnDrawTriPatch, &F::pfnDrawPrimitive2,
        &F::pfnDrawIndexedPrimitive2, &F::pfnVolBlt, &F::pfnBufBlt, &F::pfnTexBlt, &F::pfnStateSet,
        &F::pfnSetPriority, &F::pfnClear, &F::pfnUpdatePalette, &F::pfnSetPalette,
        &F::pfnSetVertexShaderConst, &F::pfnMultiplyTransform, &F::pfnSetTransform,
        &F::pfnSetViewport, &F::pfnSetZRange, &F::pfnSetMaterial, &F::pfnSetLight,
        &F::pfnCreateLight, &F::pfnDestroyLight, &F::pfnSetClipPlane, &F::pfnGetInfo, &F::pfnLock,
        &F::pfnUnlock, &F::pfnCreateResource, &F::pfnDestroyResource, &F::pfnSetDisplayMode,
        &F::pfnPresent, &F::pfnFlush, &F::pfnCreateVertexShaderFunc, &F::pfnDeleteVertexShaderFunc,
        &F::pfnSetVertexShaderFunc, &F::pfnCreateVertexShaderDecl, &F::pfnDeleteVertexShaderDecl,
        &F::pfnSetVertexShaderDecl, &F::pfnSetVertexShaderConstI, &F::pfnSetVertexShaderConstB,
        &F::pfnSetScissorRect, &F::pfnSetStreamSource, &F::pfnSetStreamSourceFreq,
        &F::pfnSetConvolutionKernelMono, &F::pfnComposeRects, &F::pfnBlt, &F::pfnColorFill,
        &F::pfnDepthFill, &F::pfnCreateQuery, &F::pfnDestroyQuery, &F::pfnIssueQuery,
        &F::pfnGetQueryData, &F::pfnSetRenderTarget, &F::pfnSetDepthStencil,
        &F::pfnGenerateMipSubLevels, &F::pfnSetPixelShaderConstI, &F::pfnSetPixelShaderConstB,
        &F::pfnCreatePixelShader, &F::pfnDeletePixelShader, &F::pfnCreateDecodeDevice,
        &F::pfnDestroyDecodeDevice, &F::pfnSetDecodeRenderTarget, &F::pfnDecodeBeginFrame,
        &F::pfnDecodeEndFrame, &F::pfnDecodeExecute, &F::pfnDecodeExtensionExecute,
        &F::pfnCreateVideoProcessDevice, &F::pfnDestroyVideoProcessDevice,
        &F::pfnVideoProcessBeginFrame, &F::pfnVideoProcessEndFrame,
        &F::pfnSetVideoProcessRenderTarget, &F::pfnVideoProcessBlt, &F::pfnCreateExtensionDevice,
        &F::pfnDestroyExtensionDevice, &F::pfnExtensionExecute, &F::pfnCreateOverlay,
        &F::pfnUpdateOverlay, &F::pfnFlipOverlay, &F::pfnGetOverlayColorControls,
        &F::pfnSetOverlayColorControls, &F::pfnDestroyOverlay, &F::pfnQueryResourceResidency,
        &F::pfnOpenResource, &F::pfnGetCaptureAllocationHandle, &F::pfnCaptureToSysMem,
        &F::pfnLockAsync, &F::pfnUnlockAsync, &F::pfnRename, &F::pfnCreateVideoProcessor,
        &F::pfnSetVideoProcessBltState, &F::pfnGetVideoProcessBltStatePrivate,
        &F::pfnSetVideoProcessStreamState, &F::pfnGetVideoProcessStreamStatePrivate,
        &F::pfnVideoProcessBltHD, &F::pfnDestroyVideoProcessor>(functions);
}

} // namespace D3d
