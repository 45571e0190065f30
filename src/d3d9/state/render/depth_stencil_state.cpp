// The render states of the depth and stencil tests.
#include <algorithm>

#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/blit/clear_processor_work.h"
#include "d3d9/resources/resource.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/render/render_state_conversions.h"
#include "d3d9/state/textures/texture_stages.h"
#include "dovr3d/runtime/resources/resource.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {
namespace {

constexpr uint32_t kLargestZBias = 16;
constexpr float kSlopePerZBias = 0.1f;

bool IsPlainDepthSurface(const D3DRESOURCE& resource) {
    return resource.GetKind() == EResourceKind::Surface && resource.GetFormat().IsDepth() &&
           !resource.IsInSystemMemory();
}

} // namespace

bool CRenderState::ProcessDepthStencilState(uint32_t state, uint32_t value) {
    const uint32_t byte = value & 0xFF;
    switch (state) {
    case D3DRS_ZENABLE:
        Process_ZEnable(value);
        return true;
    case D3DRS_ZWRITEENABLE:
        Process_ZWriteEnable(value);
        return true;
    case D3DRS_ZFUNC:
        processor_.SetDepthFunction(ConvertCompareFunction(value));
        [[fallthrough]];
    case D3DRS_ZBIAS:
    case D3DRS_DEPTHBIAS:
    case D3DRS_SLOPESCALEDEPTHBIAS:
        SendDepthBias();
        return true;
    case D3DRS_STENCILENABLE:
        Process_StencilEnable(value);
        return true;
    case D3DRS_STENCILFAIL:
        processor_.SetStencilFailOp(ConvertStencilOperation(value));
        return true;
    case D3DRS_STENCILZFAIL:
        processor_.SetStencilDepthFailOp(ConvertStencilOperation(value));
        return true;
    case D3DRS_STENCILPASS:
        processor_.SetStencilPassOp(ConvertStencilOperation(value));
        return true;
    case D3DRS_STENCILFUNC:
        processor_.SetStencilFunction(ConvertCompareFunction(value));
        return true;
    case D3DRS_STENCILREF:
        processor_.SetStencilReference(byte);
        processor_.SetBackStencilReference(byte);
        return true;
    case D3DRS_STENCILMASK:
        processor_.SetStencilTestMask(byte);
        processor_.SetBackStencilTestMask(byte);
        return true;
    case D3DRS_STENCILWRITEMASK:
        processor_.SetStencilWriteMask(byte);
        processor_.SetBackStencilWriteMask(byte);
        return true;
    case D3DRS_TWOSIDEDSTENCILMODE:
        processor_.SetTwoSidedStencilEnable(value);
        return true;
    case D3DRS_CCW_STENCILFAIL:
        processor_.SetBackStencilFailOp(ConvertStencilOperation(value));
        return true;
    case D3DRS_CCW_STENCILZFAIL:
        processor_.SetBackStencilDepthFailOp(ConvertStencilOperation(value));
        return true;
    case D3DRS_CCW_STENCILPASS:
        processor_.SetBackStencilPassOp(ConvertStencilOperation(value));
        return true;
    case D3DRS_CCW_STENCILFUNC:
        processor_.SetBackStencilFunction(ConvertCompareFunction(value));
        return true;
    default:
        return false;
    }
}

// There is no W buffer: an application that asks for one gets Z.
void CRenderState::Process_ZEnable(uint32_t value) {
    const bool isOn =
        (value == D3DZB_TRUE || value == D3DZB_USEW) && context_.GetTargets().IsDepthEnabled();
    processor_.SetDepthTestEnable(isOn);
    Process_ZWriteEnable(isOn && values_[D3DRS_ZWRITEENABLE]);
}

void CRenderState::Process_ZWriteEnable(uint32_t value) {
    processor_.SetDepthWriteEnable(
        value && values_[D3DRS_ZENABLE] && context_.GetTargets().IsDepthEnabled());
}

void CRenderState::Process_StencilEnable(uint32_t value) {
    const CTargetBindings& targets = context_.GetTargets();
    const bool isOn =
        value && targets.IsDepthEnabled() && targets.GetDepthStencil()->GetFormat().HasStencil();
    processor_.SetStencilTestEnable(isOn);
    processor_.SetStencilWriteEnable(isOn);
}

uint32_t CRenderState::GetDepthBits() const {
    const CTargetBindings& targets = context_.GetTargets();
    const D3DSUBRESOURCE* surface =
        targets.GetDepthStencil() ? targets.GetDepthStencil() : targets.GetRenderTarget(0);
    return surface ? surface->GetFormat().bitsPerPixel : 0;
}

// D3DRS_ZBIAS, the bias of the older interfaces in steps towards the viewer, replaces the two of
// Direct3D 9. The depth function tells on which side the viewer is.
void CRenderState::SendDepthBias() {
    float slope = GetFloat(D3DRS_SLOPESCALEDEPTHBIAS);
    float bias = GetFloat(D3DRS_DEPTHBIAS);
    if (const uint32_t steps = std::min(values_[D3DRS_ZBIAS], kLargestZBias)) {
        const uint32_t function = values_[D3DRS_ZFUNC];
        const bool isNearGreater = function == D3DCMP_GREATER || function == D3DCMP_GREATEREQUAL;
        const float signedSteps = isNearGreater ? float(steps) : -float(steps);
        slope = signedSteps * kSlopePerZBias;
        bias = signedSteps * (GetDepthBits() == 32 ? 0x1p-24f : 0x1p-16f);
    }
    processor_.SetDepthBiasSlopeScale(slope);
    processor_.SetDepthBiasConstant(bias);
}

// Copies the depth buffer into the texture of stage 0.
void CRenderState::ResolveDepthIntoTexture() {
    D3DSUBRESOURCE* source = context_.GetTargets().GetDepthStencil();
    const D3DRESOURCE* texture = context_.GetTextureStages().GetTexture(0);
    if (!source || !texture || !source->GetSamplingView() ||
        !IsPlainDepthSurface(source->GetResource()) || !IsPlainDepthSurface(*texture))
        return;
    D3DSUBRESOURCE& destination = texture->GetFirstSubresource();
    if (&destination == source || !destination.GetSamplingView())
        return;

    // A render state has nobody to tell of a failure.
    (void)RunClearProcessor(destination, [&](Dovr3D::CPublicClearProcessor& processor) {
        return processor.CopyTextureToDepth(*destination.GetDovr3DResource(),
            destination.GetFormat().surfaceFormat, *source->GetDovr3DResource(),
            source->GetFormat().surfaceFormat);
    });
    source->MarkUsed(EGpuUse::Read);
    destination.InvalidateClearMemory();
}

} // namespace D3d
