// The state that a device begins with, before the runtime sends its own.
#include "d3d9/device/context/device_context.h"
#include "d3d9/device/context/hardware_work.h"
#include "d3d9/shaders/pixel/fixed_function_shader.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/state/draw/draw_validation.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/textures/texture_stages.h"
#include "dovr3d/runtime/resources/surface_format.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {
namespace {

struct SStageBlend {
    uint32_t colorOperation;
    uint32_t alphaOperation;
    uint32_t firstArgument;
    uint32_t otherArguments;
};
constexpr SStageBlend kModulate = {
    D3DTOP_MODULATE, D3DTOP_SELECTARG1, D3DTA_TEXTURE, D3DTA_CURRENT};
constexpr SStageBlend kDisabled = {D3DTOP_DISABLE, D3DTOP_DISABLE, D3DTA_TEXTURE, D3DTA_CURRENT};
constexpr SStageBlend kDiffuseAlone = {
    D3DTOP_DISABLE, D3DTOP_DISABLE, D3DTA_DIFFUSE, D3DTA_DIFFUSE};

void SetBlend(CTextureStages& stages, uint32_t stage, const SStageBlend& blend) {
    stages.SetTextureStageState(stage, D3DTSS_COLOROP, blend.colorOperation);
    stages.SetTextureStageState(stage, D3DTSS_ALPHAOP, blend.alphaOperation);
    for (const uint32_t state : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1})
        stages.SetTextureStageState(stage, state, blend.firstArgument);
    for (const uint32_t state :
        {D3DTSS_COLORARG0, D3DTSS_COLORARG2, D3DTSS_ALPHAARG0, D3DTSS_ALPHAARG2})
        stages.SetTextureStageState(stage, state, blend.otherArguments);
    stages.SetTextureStageState(stage, D3DTSS_RESULTARG, D3DTA_CURRENT);
}

// The commonest vertex of the fixed functions: position, two colours, one coordinate.
void SetTypicalVertexFormat(Dovr3D::CPublicStateProcessor& processor) {
    using enum Dovr3D::EShaderUsage;
    using Format = Dovr3D::ESurfaceFormat;
    processor.SetVertexElement(
        kPositionRegister, {Position, 0, Format::R32G32B32A32Float, 0, 0, true});
    processor.SetVertexElement(
        kFirstColorRegister, {PrimaryColor, 0, Format::B8G8R8A8Unorm, 0, 16, true});
    processor.SetVertexElement(
        kFirstColorRegister + 1, {SecondaryColor, 0, Format::B8G8R8A8Unorm, 0, 20, true});
    processor.SetVertexElement(
        kFirstTexCoordRegister, {TextureCoordinate, 0, Format::R32G32Float, 0, 24, true});
}

} // namespace

void LH_D3DCONTEXT::InitializeDefaultStates() {
    renderState_->SendDefaults();
    for (uint32_t stage = 1; stage < kTextureStageCount; ++stage)
        SetBlend(*textureStages_, stage, kDisabled);

    Dovr3D::CPublicStateProcessor& processor = *stateProcessor_;
    processor.SetTexCoordInterpolation(Dovr3D::EInterpolationMode::Linear);
    processor.SetShadeMode(Dovr3D::EInterpolationMode::Linear);
    processor.SetOtherInterpolation(Dovr3D::EInterpolationMode::Linear);
    processor.SetDepthRange(0, 0.0f, 1.0f);
    processor.SetGuardBand(GetGuardBand(features_));
    processor.SetLineStippleEnable(false);
    processor.SetPolygonStippleEnable(false);
    processor.SetPositionTransformMode(Dovr3D::EPositionMode::Screen);
    processor.SetShaderLinkSwitchA(true);
    processor.SetSemanticBindingEnable(false);

    PrecompileFixedFunction();
    SetBlend(*textureStages_, 0, kDiffuseAlone);
    shaders_->CreateAsyncShaderManager();
}

// Makes the first textured draw cheap. What fails here is tried again by that draw.
void LH_D3DCONTEXT::PrecompileFixedFunction() {
    D3DRESOURCE* texture = GetDummyTexture();
    if (!texture)
        return;
    SetBlend(*textureStages_, 0, kModulate);
    textureStages_->SetTexture(0, texture);
    SetTypicalVertexFormat(*stateProcessor_);
    if (ValidateDrawState(*this))
        RunHardwareWork(*this, [&] { return stateProcessor_->ValidateState(); });
    textureStages_->SetTexture(0, nullptr);
}

} // namespace D3d
