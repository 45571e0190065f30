// The render states that say what a pixel does to the targets.
#include "d3d9/device/context/device_context.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/render/render_state_conversions.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {
namespace {

using Dovr3D::CPublicStateProcessor;
using Dovr3D::EBlendFactor;

constexpr D3DRENDERSTATETYPE kWriteMaskStates[] = {D3DRS_COLORWRITEENABLE, D3DRS_COLORWRITEENABLE1,
    D3DRS_COLORWRITEENABLE2, D3DRS_COLORWRITEENABLE3};

Dovr3D::SChannelMask ConvertWriteMask(uint32_t mask) {
    return {.red = (mask & D3DCOLORWRITEENABLE_RED) != 0,
        .green = (mask & D3DCOLORWRITEENABLE_GREEN) != 0,
        .blue = (mask & D3DCOLORWRITEENABLE_BLUE) != 0,
        .alpha = (mask & D3DCOLORWRITEENABLE_ALPHA) != 0};
}

} // namespace

// Colour and alpha are blended in the same way, each by three states of its own.
struct CRenderState::SBlendChannel {
    D3DRENDERSTATETYPE operationState;
    D3DRENDERSTATETYPE sourceState;
    D3DRENDERSTATETYPE destinationState;
    void (CPublicStateProcessor::*setOperation)(uint32_t, Dovr3D::EBlendOperation);
    void (CPublicStateProcessor::*setSource)(uint32_t, EBlendFactor);
    void (CPublicStateProcessor::*setDestination)(uint32_t, EBlendFactor);
};

const CRenderState::SBlendChannel CRenderState::kColorChannel = {D3DRS_BLENDOP, D3DRS_SRCBLEND,
    D3DRS_DESTBLEND, &CPublicStateProcessor::SetColorBlendOp,
    &CPublicStateProcessor::SetSrcColorBlend, &CPublicStateProcessor::SetDestColorBlend};
const CRenderState::SBlendChannel CRenderState::kAlphaChannel = {D3DRS_BLENDOPALPHA,
    D3DRS_SRCBLENDALPHA, D3DRS_DESTBLENDALPHA, &CPublicStateProcessor::SetAlphaBlendOp,
    &CPublicStateProcessor::SetSrcAlphaBlend, &CPublicStateProcessor::SetDestAlphaBlend};

bool CRenderState::ProcessBlendState(uint32_t state, uint32_t value) {
    switch (state) {
    case D3DRS_ALPHATESTENABLE:
        processor_.SetAlphaTestEnable(value);
        return true;
    case D3DRS_ALPHAREF:
        processor_.SetAlphaTestReference(ConvertAlphaReference(value));
        return true;
    case D3DRS_ALPHAFUNC:
        processor_.SetAlphaTestFunction(ConvertCompareFunction(value));
        return true;
    case D3DRS_DITHERENABLE:
        processor_.SetDitherEnable(value);
        return true;
    case D3DRS_ALPHABLENDENABLE:
        Process_BlendEnable(value);
        return true;
    case D3DRS_SEPARATEALPHABLENDENABLE:
        for (uint32_t target = 0; target < Dovr3D::kRenderTargetCount; ++target)
            processor_.SetSeparateAlphaBlendEnable(target, value);
        return true;
    case D3DRS_BLENDOP:
    case D3DRS_SRCBLEND:
    case D3DRS_DESTBLEND:
        SendBlendFunction(kColorChannel);
        return true;
    case D3DRS_BLENDOPALPHA:
    case D3DRS_SRCBLENDALPHA:
    case D3DRS_DESTBLENDALPHA:
        SendBlendFunction(kAlphaChannel);
        return true;
    case D3DRS_BLENDFACTOR:
        processor_.SetBlendFactor(ConvertColor(value));
        return true;
    case D3DRS_COLORWRITEENABLE:
        Process_ColorWriteEnable(0, value);
        return true;
    case D3DRS_COLORWRITEENABLE1:
    case D3DRS_COLORWRITEENABLE2:
    case D3DRS_COLORWRITEENABLE3:
        Process_ColorWriteEnable(state - D3DRS_COLORWRITEENABLE1 + 1, value);
        return true;
    case D3DRS_SRGBWRITEENABLE:
        if (context_.GetFeatures().srgb)
            context_.GetTargets().RebindFirstTargetView();
        return true;
    default:
        return false;
    }
}

void CRenderState::Process_BlendEnable(uint32_t value) {
    for (uint32_t target = 0; target < context_.GetFeatures().renderTargetLimit; ++target) {
        processor_.SetBlendEnable(target, value);
        processor_.SetPostBlendClamp(target, true);
        processor_.SetPreBlendClamp(target, true);
    }
    processor_.SetColorClampRange(Dovr3D::EColorClampRange::OfTargetFormat);
}

void CRenderState::SendBlendFunction(const SBlendChannel& channel) {
    const uint32_t operation = values_[channel.operationState];
    uint32_t source = values_[channel.sourceState];
    uint32_t destination = values_[channel.destinationState];
    // Direct3D's minimum and maximum ignore the blend factors. The hardware's don't, so it gets
    // factors of one.
    if (operation == D3DBLENDOP_MIN || operation == D3DBLENDOP_MAX)
        source = destination = D3DBLEND_ONE;
    else if (source == D3DBLEND_BOTHSRCALPHA)
        destination = D3DBLEND_INVSRCALPHA;
    else if (source == D3DBLEND_BOTHINVSRCALPHA)
        destination = D3DBLEND_SRCALPHA;

    const Dovr3D::EBlendOperation converted = ConvertBlendOperation(operation);
    const EBlendFactor sourceFactor = ConvertBlendFactor(source);
    const EBlendFactor destinationFactor = ConvertBlendFactor(destination);
    for (uint32_t target = 0; target < context_.GetFeatures().renderTargetLimit; ++target) {
        (processor_.*channel.setOperation)(target, converted);
        (processor_.*channel.setSource)(target, sourceFactor);
        (processor_.*channel.setDestination)(target, destinationFactor);
    }
}

void CRenderState::Process_ColorWriteEnable(uint32_t target, uint32_t mask) {
    if (target < context_.GetFeatures().renderTargetLimit)
        processor_.SetColorWriteMask(target, ConvertWriteMask(mask));
}

bool CRenderState::AnyRenderTargetWritesColor() const {
    for (uint32_t target = 0; target < std::size(kWriteMaskStates); ++target) {
        if (context_.GetTargets().GetRenderTarget(target) &&
            ConvertWriteMask(values_[kWriteMaskStates[target]]).HasAny())
            return true;
    }
    return false;
}

} // namespace D3d
