/*
 * Passes the runtime's state calls on to the member of the context that keeps the state: render
 * state, texture stages, viewport, targets or state sets. Render states and texture stage states
 * are special, as they go to a state block while one is being recorded and take effect on the
 * context otherwise. GetInfo changes nothing and answers a question about the vertex cache.
 * RunEntry wraps each entry, and the refusal given to it decides what the runtime hears when the
 * context or an argument is missing.
 */
#include <cstring>

#include "d3d9/device/caps/caps_templates.h"
#include "d3d9/device/context/device_context.h"
#include "d3d9/device/entries/device_entries.h"
#include "d3d9/device/entries/entry_guard.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/resource.h"
#include "d3d9/state/blocks/state_block.h"
#include "d3d9/state/blocks/state_sets.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/render/viewport.h"
#include "d3d9/state/textures/texture_stages.h"

namespace D3d {
namespace {

using Event = ETraceEvent;

HRESULT SetRenderState(HANDLE device, const D3DDDIARG_RENDERSTATE* state) {
    return RunEntry(Event::SetRenderState, kIgnored, device, state, [&](LH_D3DCONTEXT& context) {
        // While a block is recording, the value is stored there alone and the context's current
        // render state stays as it is.
        if (CStateBlock* block = context.GetStateSets().GetRecordingBlock())
            block->RecordRenderState(state->State, state->Value);
        else
            context.GetRenderState().SetRenderState(state->State, state->Value);
    });
}

HRESULT SetTextureStageState(HANDLE device, const D3DDDIARG_TEXTURESTAGESTATE* state) {
    return RunEntry(
        Event::SetTextureStageState, kFailed, device, state, [&](LH_D3DCONTEXT& context) {
            CTextureStages& stages = context.GetTextureStages();
            // The runtime's stage number is translated into a sampler index first, and not every
            // stage has one. Both checks come before the choice below, so a state block can't
            // record a pair that direct setting would refuse. A state equal to kStateCount is
            // already out of range.
            const uint32_t sampler = stages.FindSampler(state->Stage);
            if (sampler == CTextureStages::kNoSampler || state->State >= stages.kStateCount)
                return E_FAIL;
            if (CStateBlock* block = context.GetStateSets().GetRecordingBlock())
                block->RecordTextureStageState(sampler, state->State, state->Value);
            else
                stages.SetTextureStageState(sampler, state->State, state->Value);
            return S_OK;
        });
}

HRESULT SetTexture(HANDLE device, UINT stage, HANDLE texture) {
    return RunEntry(Event::SetTexture, kFailed, device, true, [&](LH_D3DCONTEXT& context) {
        CTextureStages& stages = context.GetTextureStages();
        const uint32_t sampler = stages.FindSampler(stage);
        // A stage without sampler is refused before the texture handle is used, and the textures
        // set so far stay.
        if (sampler == CTextureStages::kNoSampler)
            return E_FAIL;
        stages.SetTexture(sampler, D3DRESOURCE::FromHandle(texture));
        return S_OK;
    });
}

HRESULT ValidateDevice(HANDLE device, D3DDDIARG_VALIDATETEXTURESTAGESTATE* answer) {
    // No named refusal joins E_FAIL with an end event, hence the one built here. Its flag also
    // keeps the end event when the validation itself fails.
    return RunEntry(Event::ValidateDevice, {E_FAIL, true}, device, answer,
        [&](LH_D3DCONTEXT& context) { return context.ValidateDevice(answer->NumPasses); });
}

HRESULT StateSet(HANDLE device, D3DDDIARG_STATESET* request) {
    // StateSet's own result is the answer, after ExplainFailure; the request is not const, so the
    // state sets may write into it.
    return RunEntry(Event::StateSet, kIgnored, device, request,
        [&](LH_D3DCONTEXT& context) { return context.GetStateSets().StateSet(*request); });
}

HRESULT UpdateWInfo(HANDLE device, const D3DDDIARG_WINFO* range) {
    return RunEntry(Event::UpdateWInfo, kIgnored, device, range,
        [&](LH_D3DCONTEXT& context) { context.GetViewport().WInfo(*range); });
}

HRESULT SetViewport(HANDLE device, const D3DDDIARG_VIEWPORTINFO* viewport) {
    return RunEntry(Event::SetViewport, kIgnored, device, viewport,
        [&](LH_D3DCONTEXT& context) { context.GetViewport().ViewportInfo(*viewport); });
}

HRESULT SetZRange(HANDLE device, const D3DDDIARG_ZRANGE* range) {
    // Z range, W range, viewport and scissor rectangle all end up in the same viewport object. Of
    // these four entries, this one alone answers E_FAIL for a missing argument; the others ignore
    // the call with S_OK.
    return RunEntry(Event::SetZRange, kFailed, device, range,
        [&](LH_D3DCONTEXT& context) { context.GetViewport().SetZRange(*range); });
}

HRESULT SetScissorRect(HANDLE device, const RECT* rectangle) {
    return RunEntry(Event::SetScissorRect, kIgnored, device, rectangle,
        [&](LH_D3DCONTEXT& context) { context.GetViewport().SetScissorRect(*rectangle); });
}

HRESULT SetClipPlane(HANDLE device, const D3DDDIARG_SETCLIPPLANE* plane) {
    return RunEntry(Event::SetClipPlane, kFailed, device, plane, [&](LH_D3DCONTEXT& context) {
        // Clip planes belong to the render state, not to the viewport. The index is passed on
        // without a check here.
        context.GetRenderState().SetClipPlane(plane->Index, plane->Plane);
    });
}

HRESULT SetRenderTarget(HANDLE device, const D3DDDIARG_SETRENDERTARGET* target) {
    return RunEntry(Event::SetRenderTarget, kIgnored, device, target, [&](LH_D3DCONTEXT& context) {
        // SubResourceIndex picks the part of the resource to draw into, RenderTargetIndex the slot
        // it is bound to. A depth buffer has neither, so SetDepthStencil passes the resource
        // alone.
        context.GetTargets().BindRenderTarget(D3DRESOURCE::FromHandle(target->hRenderTarget),
            target->SubResourceIndex, target->RenderTargetIndex);
    });
}

HRESULT SetDepthStencil(HANDLE device, const D3DDDIARG_SETDEPTHSTENCIL* target) {
    return RunEntry(Event::SetDepthStencil, kIgnored, device, target, [&](LH_D3DCONTEXT& context) {
        context.GetTargets().BindDepthStencil(D3DRESOURCE::FromHandle(target->hZBuffer));
    });
}

// Direct3D 9 asks for the size of the vertex cache with a query.
HRESULT GetInfo(HANDLE device, UINT kind, void* answer, UINT size) {
    return RunEntry(
        Event::GetInfo, {E_INVALIDARG, true}, device, true, [&](LH_D3DCONTEXT& context) {
            // The kind of question is judged before the buffer, so an unsupported one gets
            // E_NOTIMPL even with a null `answer`. Only interface 8 on hardware with vertex
            // shaders gets past this.
            if (kind != D3DDEVINFOID_VCACHE || context.GetInterface() != 8 ||
                !context.GetFeatures().vertexShaders)
                return E_NOTIMPL;
            // A buffer one byte too short is refused and stays untouched. A longer one is
            // accepted, and the bytes behind the structure are left as they were.
            if (!answer || size < sizeof kVertexCacheInfo)
                return E_INVALIDARG;
            std::memcpy(answer, &kVertexCacheInfo, sizeof kVertexCacheInfo);
            return S_OK;
        });
}

} // namespace

void FillStateEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnSetRenderState = SetRenderState;
    functions.pfnSetTextureStageState = SetTextureStageState;
    functions.pfnSetTexture = SetTexture;
    functions.pfnValidateDevice = ValidateDevice;
    functions.pfnStateSet = StateSet;
    functions.pfnUpdateWInfo = UpdateWInfo;
    functions.pfnSetViewport = SetViewport;
    functions.pfnSetZRange = SetZRange;
    functions.pfnSetScissorRect = SetScissorRect;
    functions.pfnSetClipPlane = SetClipPlane;
    functions.pfnSetRenderTarget = SetRenderTarget;
    functions.pfnSetDepthStencil = SetDepthStencil;
    functions.pfnGetInfo = GetInfo;
}

} // namespace D3d
