// Storing render states, the rasterizer's own, and what is sent before each draw.
#include "d3d9/state/render/render_state.h"

#include <algorithm>

#include "d3d9/device/context/device_context.h"
#include "d3d9/shaders/pixel/pixel_shader.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/state/render/render_state_conversions.h"
#include "d3d9/state/render/viewport.h"
#include "d3d9/state/vertex/vertex_processor.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "platform/shader_tokens.h"

namespace D3d {
namespace {

using Dovr3D::EInterpolationMode;
using Dovr3D::EPositionMode;

// Applications ask for things that Direct3D has no state for by giving other states values that
// mean nothing otherwise.
constexpr uint32_t kResolveDepthMarker = 0x7FA05000;
constexpr uint32_t kAlphaToCoverageMarker = FourCc("ATOC");
constexpr uint32_t kAlphaToCoverageOnMarker = FourCc("A2M1");
constexpr uint32_t kAlphaToCoverageOffMarker = FourCc("A2M0");

constexpr Dovr3D::SRange<float> kPointSizeMinimums = {1.0f, 256.0f};
constexpr Dovr3D::SRange<float> kPointSizeMaximums = {0.125f, 255.875f};
constexpr float kAntialiasedLineWidth = 4.0f;

constexpr D3DDDIARG_RENDERSTATE kDefaults[] = {
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS},
    {D3DRS_ALPHAREF, 0},
    {D3DRS_ALPHATESTENABLE, FALSE},
    {D3DRS_ALPHABLENDENABLE, FALSE},
    {D3DRS_CULLMODE, D3DCULL_CCW},
    {D3DRS_DESTBLEND, D3DBLEND_ZERO},
    {D3DRS_DITHERENABLE, FALSE},
    {D3DRS_FILLMODE, D3DFILL_SOLID},
    {D3DRS_FOGCOLOR, 0},
    {D3DRS_SHADEMODE, D3DSHADE_GOURAUD},
    {D3DRS_SPECULARENABLE, FALSE},
    {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_STENCILENABLE, FALSE},
    {D3DRS_STENCILFAIL, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILZFAIL, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILFUNC, D3DCMP_ALWAYS},
    {D3DRS_STENCILREF, 0},
    {D3DRS_STENCILMASK, 0xFF},
    {D3DRS_STENCILWRITEMASK, 0xFF},
    {D3DRS_ZFUNC, D3DCMP_LESSEQUAL},
    {D3DRS_COLORWRITEENABLE, 0xF},
    {D3DRS_COLORWRITEENABLE1, 0xF},
    {D3DRS_COLORWRITEENABLE2, 0xF},
    {D3DRS_COLORWRITEENABLE3, 0xF},
};

} // namespace

CRenderState::CRenderState(LH_D3DCONTEXT& context)
    : context_(context), processor_(context.GetStateProcessor()) {
    values_[D3DRS_CLIPPING] = TRUE;
}

void CRenderState::SendDefaults() {
    for (const auto [state, value] : kDefaults)
        SetRenderState(state, value);
    // No render state changes these values.
    processor_.SetFrontWinding(Dovr3D::EWinding::Clockwise);
    processor_.SetLogicOpEnable(false);
    processor_.SetColorScale({1, 1, 1, 1});
    processor_.SetColorBias({0, 0, 0, 0});
    processor_.SetScissorEnable(true);
}

void CRenderState::SetRenderState(uint32_t state, uint32_t value) {
    if (state == 0 || state >= kCount)
        return;
    values_[state] = value;
    Process(state, value);
}

// A state that none of the groups knows is only stored.
void CRenderState::Process(uint32_t state, uint32_t value) {
    ProcessBlendState(state, value) || ProcessDepthStencilState(state, value) ||
        ProcessRasterizerState(state, value) || ProcessFogState(state, value) ||
        ProcessTextureState(state, value);
}

bool CRenderState::ProcessRasterizerState(uint32_t state, uint32_t value) {
    const SAdapterFeatures& features = context_.GetFeatures();
    switch (state) {
    case D3DRS_FILLMODE:
        processor_.SetFillMode(ConvertFillMode(value));
        processor_.SetBackFaceFillMode(ConvertFillMode(value));
        return true;
    case D3DRS_SHADEMODE:
        // Nothing shades better than Gouraud, so Phong becomes that, too.
        processor_.SetShadeMode(value == D3DSHADE_FLAT ? EInterpolationMode::Constant
                                                       : EInterpolationMode::LinearCentroid);
        return true;
    case D3DRS_LASTPIXEL:
        processor_.SetLastPixelEnable(value);
        return true;
    case D3DRS_CULLMODE:
        processor_.SetCullMode(ConvertCullMode(value));
        return true;
    case D3DRS_SCISSORTESTENABLE:
        context_.GetViewport().UpdateClipRect();
        return true;
    case D3DRS_CLIPPLANEENABLE:
        if (!features.userClipPlanes)
            values_[state] = 0;
        return true;
    case D3DRS_POINTSIZE:
        Process_PointSize(value);
        return true;
    case D3DRS_POINTSIZE_MIN:
        pointSizeMin_ = kPointSizeMinimums.Clamp(GetFloat(state));
        SendPointSize();
        return true;
    case D3DRS_POINTSIZE_MAX:
        pointSizeMax_ = kPointSizeMaximums.Clamp(GetFloat(state));
        SendPointSize();
        return true;
    case D3DRS_POINTSPRITEENABLE:
        for (uint32_t coordinate = 0; coordinate < kTextureStageCount; ++coordinate)
            processor_.SetPointSpriteTexCoord(coordinate, value);
        return true;
    case D3DRS_MULTISAMPLEANTIALIAS:
        if (features.multisample4x)
            processor_.SetMultisampleEnable(value);
        return true;
    case D3DRS_MULTISAMPLEMASK:
        if (features.multisample4x)
            processor_.SetSampleMask(value);
        return true;
    case D3DRS_ADAPTIVETESS_Y:
        if (features.multisample4x && (value == kAlphaToCoverageMarker || value == 0))
            processor_.SetAlphaToCoverageEnable(value);
        return true;
    default:
        return false;
    }
}

void CRenderState::Process_PointSize(uint32_t value) {
    if (value == kResolveDepthMarker) {
        ResolveDepthIntoTexture();
    } else if (value == kAlphaToCoverageOnMarker || value == kAlphaToCoverageOffMarker) {
        processor_.SetAlphaToCoverageEnable(value == kAlphaToCoverageOnMarker);
    } else {
        pointSize_ = std::bit_cast<float>(value);
        SendPointSize();
    }
}

// Where the limits contradict each other, the maximum wins over the minimum.
void CRenderState::SendPointSize() {
    const float least = std::min(pointSizeMin_, pointSizeMax_);
    processor_.SetPointSize(Dovr3D::SRange<float>{least, pointSizeMax_}.Clamp(pointSize_));
    processor_.SetPointSizeMinimum(least);
    processor_.SetPointSizeMaximum(pointSizeMax_);
}

void CRenderState::SetClipPlane(uint32_t index, const float* coefficients) {
    if (context_.GetFeatures().userClipPlanes && index < kClipPlaneCount)
        context_.GetShaders().GetVertexConstants().SetClipPlane(index, coefficients);
}

uint32_t CRenderState::GetEnabledClipPlanes() const {
    return values_[D3DRS_CLIPPLANEENABLE] & ((1u << kClipPlaneCount) - 1);
}

void CRenderState::ProcessStates() {
    const bool isFogOn = values_[D3DRS_FOGENABLE];
    if (isFogOn && std::exchange(isFogChanged_, false))
        ProcessFogTables();
    // From shader model 3 on, fog is the shader's own business.
    processor_.SetFogEnable(isFogOn && context_.GetShaders().GetCurrentPixelShader()->GetVersion() <
                                           D3DPS_VERSION(3, 0));
    processor_.SetDepthBiasEnable(
        values_[D3DRS_SLOPESCALEDEPTHBIAS] || values_[D3DRS_DEPTHBIAS] || values_[D3DRS_ZBIAS]);
    ProcessClipping();
    // Lines cannot be smoothed on targets with several samples.
    const bool smoothsLines =
        values_[D3DRS_ANTIALIASEDLINEENABLE] && processor_.GetSampleCount() == 1;
    if (std::exchange(smoothsLines_, smoothsLines) != smoothsLines) {
        processor_.SetAntialiasedLineEnable(smoothsLines);
        processor_.SetLineWidth(smoothsLines ? kAntialiasedLineWidth : 0.0f);
    }
    processor_.SetRenderTargetWriteEnable(AnyRenderTargetWritesColor());
}

void CRenderState::ProcessClipping() {
    const CShaderBinding& vertices = context_.GetVertexProcessor().GetShaderBinding();
    const bool clips = values_[D3DRS_CLIPPING];
    EPositionMode mode = EPositionMode::Screen;
    bool testsGuardBand = true;
    if (!context_.GetFeatures().hwVertexPipe)
        testsGuardBand = false;
    else if (!vertices.IsPreTransformed())
        mode = EPositionMode::Clip;
    else if (vertices.IsPassingThrough())
        mode = EPositionMode::ScreenClipped;
    else
        testsGuardBand = clips;

    const bool testsViewport = clips && mode == EPositionMode::Clip;
    processor_.SetPositionTransformMode(mode);
    processor_.SetGuardBandClipTest(testsGuardBand);
    // With several samples a pixel, some samples of the first column and row lie before the
    // viewport's edges. The clip test would cut them off.
    processor_.SetViewportXYClipTest(testsViewport && !processor_.RasterizesSeveralSamples());
    processor_.SetViewportZClipTest(testsViewport);
}

} // namespace D3d
