// The render states that concern textures. The oldest interfaces have render states that are states
// of texture stage 0.
#include "d3d9/device/context/device_context.h"
#include "d3d9/shaders/pixel/fixed_function_shader.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/textures/texture_stages.h"

namespace D3d {
namespace {

constexpr uint32_t kKept = ~0u;

// The texture-stage states of an old D3DTBLEND mode. The first argument is the texture, the second
// the diffuse colour, as far as they are set at all.
struct SMapBlend {
    uint32_t colorOperation;
    uint32_t colorArgument2;
    uint32_t alphaOperation;
    uint32_t alphaArgument1;
    uint32_t alphaArgument2;
};

const SMapBlend* FindMapBlend(uint32_t blend) {
    static constexpr SMapBlend kDecal = {
        D3DTOP_SELECTARG1, kKept, D3DTOP_SELECTARG1, D3DTA_TEXTURE, kKept};
    static constexpr SMapBlend kModulate = {D3DTOP_MODULATE, D3DTA_DIFFUSE,
        kTextureAlphaOrSecondArgument, D3DTA_TEXTURE, D3DTA_DIFFUSE};
    static constexpr SMapBlend kDecalAlpha = {
        D3DTOP_BLENDTEXTUREALPHA, D3DTA_DIFFUSE, D3DTOP_SELECTARG2, kKept, D3DTA_DIFFUSE};
    static constexpr SMapBlend kModulateAlpha = {
        D3DTOP_MODULATE, D3DTA_DIFFUSE, D3DTOP_MODULATE, D3DTA_TEXTURE, D3DTA_DIFFUSE};
    static constexpr SMapBlend kAdd = {
        D3DTOP_ADD, D3DTA_DIFFUSE, D3DTOP_SELECTARG2, kKept, D3DTA_DIFFUSE};
    switch (blend) {
    case D3DTBLEND_DECAL:
    case D3DTBLEND_COPY:
        return &kDecal;
    case D3DTBLEND_MODULATE:
        return &kModulate;
    case D3DTBLEND_DECALALPHA:
        return &kDecalAlpha;
    case D3DTBLEND_MODULATEALPHA:
        return &kModulateAlpha;
    case D3DTBLEND_ADD:
        return &kAdd;
    default:
        return nullptr;
    }
}

} // namespace

bool CRenderState::ProcessTextureState(uint32_t state, uint32_t value) {
    CTextureStages& stages = context_.GetTextureStages();
    STextureChanges& changes = stages.GetChanges();
    DX7PIXELSHADER& fixedFunction = *context_.GetShaders().GetFixedFunctionShader();
    switch (state) {
    case D3DRS_SPECULARENABLE:
        fixedFunction.SetSpecularEnable(value);
        changes.fixedFunction = kAllSamplers;
        return true;
    case D3DRS_TEXTUREFACTOR:
        fixedFunction.UpdateTextureFactor(value);
        return true;
    case D3DRS_COLORKEYENABLE:
    case D3DRS_COLORKEYBLENDENABLE:
        changes.binding = kAllSamplers;
        return true;

    case D3DRS_TEXTUREHANDLE:
        stages.SetTextureStageState(0, D3DTSS_TEXTUREMAP, value);
        return true;
    case D3DRS_TEXTUREADDRESS:
        values_[D3DRS_TEXTUREADDRESSU] = values_[D3DRS_TEXTUREADDRESSV] = value;
        stages.SetTextureStageState(0, D3DTSS_ADDRESS, value);
        return true;
    case D3DRS_TEXTUREADDRESSU:
        stages.SetTextureStageState(0, D3DTSS_ADDRESSU, value);
        return true;
    case D3DRS_TEXTUREADDRESSV:
        stages.SetTextureStageState(0, D3DTSS_ADDRESSV, value);
        return true;
    case D3DRS_BORDERCOLOR:
        stages.SetTextureStageState(0, D3DTSS_BORDERCOLOR, value);
        return true;
    case D3DRS_MIPMAPLODBIAS:
        stages.SetTextureStageState(0, D3DTSS_MIPMAPLODBIAS, value);
        return true;
    case D3DRS_TEXTUREMAG:
        stages.SetTextureStageState(
            0, D3DTSS_MAGFILTER, value == D3DFILTER_NEAREST ? D3DDDITEXF_POINT : D3DDDITEXF_LINEAR);
        return true;
    case D3DRS_TEXTUREMIN:
        Process_TextureMin(value);
        return true;
    case D3DRS_TEXTUREMAPBLEND:
        Process_TextureMapBlend(value);
        return true;
    default:
        if (state < D3DRS_WRAP0 || state > D3DRS_WRAP7)
            return false;
        changes.wrap = kAllSamplers;
        return true;
    }
}

// The six old filters are point and linear in pairs: without mip levels, with the nearest level,
// and with two levels.
void CRenderState::Process_TextureMin(uint32_t value) {
    if (value < D3DFILTER_NEAREST || value > D3DFILTER_LINEARMIPLINEAR)
        value = D3DFILTER_LINEAR;
    const uint32_t pair = value - D3DFILTER_NEAREST;
    CTextureStages& stages = context_.GetTextureStages();
    stages.SetTextureStageState(0, D3DTSS_MINFILTER, D3DDDITEXF_POINT + pair % 2);
    stages.SetTextureStageState(0, D3DTSS_MIPFILTER, D3DDDITEXF_NONE + pair / 2);
}

void CRenderState::Process_TextureMapBlend(uint32_t value) {
    const SMapBlend* blend = FindMapBlend(value);
    if (!blend)
        return;
    const std::pair<uint32_t, uint32_t> states[] = {{D3DTSS_COLOROP, blend->colorOperation},
        {D3DTSS_COLORARG1, D3DTA_TEXTURE}, {D3DTSS_COLORARG2, blend->colorArgument2},
        {D3DTSS_ALPHAOP, blend->alphaOperation}, {D3DTSS_ALPHAARG1, blend->alphaArgument1},
        {D3DTSS_ALPHAARG2, blend->alphaArgument2}};
    for (const auto& [state, argument] : states) {
        if (argument != kKept)
            context_.GetTextureStages().SetTextureStageState(0, state, argument);
    }
}

} // namespace D3d
