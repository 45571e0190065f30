#include "d3d9/resources/blit/pixel_shader_blitter.h"

#include <algorithm>

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/context/hardware_work.h"
#include "d3d9/resources/color_conversion.h"
#include "d3d9/state/draw/draw_emission.h"
#include "dovr3d/il/il_builder.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/primitive_processor.h"
#include "dovr3d/runtime/resources/vertex_fetch_stream.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace D3d {

using namespace Dovr3D;

namespace {

constexpr uint32_t kInputRegister = 1;
constexpr uint32_t kAllComponents = 0xF;
constexpr uint32_t kCornerCount = 3;

struct SVertex {
    float position[4];
    std::array<float, 4> input;
};

} // namespace

CBlitPipeline::~CBlitPipeline() {
    if (record_)
        GetProcessor().DestroyRecord(record_);
}

CPublicStateProcessor& CBlitPipeline::GetProcessor() const {
    return context_.GetStateProcessor();
}

bool CBlitPipeline::Initialize() {
    CPublicStateProcessor& processor = GetProcessor();
    record_ = processor.CreateRecord();
    if (!processor.SetCurrentRecord(record_))
        return false;
    SetDefaultState();
    return processor.SetCurrentRecord(processor.GetOwnRecord());
}

// Sets what the blitters' record keeps, because no blit changes it.
void CBlitPipeline::SetDefaultState() {
    CPublicStateProcessor& processor = GetProcessor();
    processor.SetVertexElement(0, {EShaderUsage::Position, 0, ESurfaceFormat::R32G32B32A32Float, 0,
                                      offsetof(SVertex, position), true});
    processor.SetVertexElement(
        1, {EShaderUsage::TextureCoordinate, 0, ESurfaceFormat::R32G32B32A32Float, 0,
               offsetof(SVertex, input), true});
    processor.SetVertexBufferInstanceData(0, false);
    processor.SetPrimitiveTopology(EPrimitiveTopology::RectangleList);
    processor.SetPositionTransformMode(EPositionMode::Screen);

    processor.SetScissorEnable(false);
    processor.SetCullMode(ECullMode::None);
    processor.SetFrontWinding(EWinding::Clockwise);
    processor.SetDepthBiasEnable(false);
    processor.SetLastPixelEnable(false);
    processor.SetAntialiasedLineEnable(false);
    processor.SetLineStippleEnable(false);
    processor.SetPolygonStippleEnable(false);

    processor.SetDepthTestEnable(false);
    processor.SetDepthWriteEnable(false);
    processor.SetStencilTestEnable(false);
    processor.SetStencilWriteEnable(false);
    processor.SetTwoSidedStencilEnable(false);

    processor.SetAlphaTestEnable(false);
    processor.SetBlendEnable(0, false);
    processor.SetSeparateAlphaBlendEnable(0, false);
    processor.SetPreBlendClamp(0, true);
    processor.SetPostBlendClamp(0, true);
    processor.SetColorClampRange(EColorClampRange::OfTargetFormat);
    processor.SetDitherEnable(false);
    processor.SetLogicOpEnable(false);
    processor.SetRenderTargetWriteEnable(true);
}

bool CBlitPipeline::Draw(const SBlitDraw& draw) {
    if (!draw.shader || !draw.target || std::ranges::count(draw.textures, nullptr))
        return false;
    CPublicStateProcessor& processor = GetProcessor();
    const CStatisticsPause pause(context_);
    processor.SetCurrentRecord(record_);
    context_.SetPipelineOwner(this);
    // Anything may have written the source, even the blit before this one.
    processor.RequestCacheFlushes();

    Bind(draw);
    const bool isDrawn = DrawQuad(draw);
    Unbind(draw);
    processor.SetCurrentRecord(processor.GetOwnRecord());
    return isDrawn;
}

void CBlitPipeline::Bind(const SBlitDraw& draw) {
    CPublicStateProcessor& processor = GetProcessor();
    for (uint32_t slot = 0; slot < draw.textures.size(); ++slot)
        processor.SetStageTexture(draw.textures[slot], EShaderStage::Pixel, slot);
    processor.SetSamplerState(draw.sampler, EShaderStage::Pixel, 0);
    if (draw.colorKey)
        processor.SetChromaKey(0, ToChannels(draw.colorKey->low), ToChannels(draw.colorKey->high));
    processor.SetRenderTarget(draw.target, 0);
    processor.SetPixelShader(draw.shader);
    const RECT& area = draw.rectangle;
    processor.SetDrawingRectangle({area.left, area.top, area.right, area.bottom});
    processor.SetDrawingRectangleOrigin(draw.origin.x, draw.origin.y);
}

void CBlitPipeline::Unbind(const SBlitDraw& draw) {
    CPublicStateProcessor& processor = GetProcessor();
    for (uint32_t slot = 0; slot < draw.textures.size(); ++slot)
        processor.SetStageTexture(nullptr, EShaderStage::Pixel, slot);
    processor.SetSamplerState(nullptr, EShaderStage::Pixel, 0);
    processor.SetRenderTarget(nullptr, 0);
    processor.SetPixelShader(nullptr);
    // The stream may give up this chunk of vertices before the next blit.
    processor.SetVertexBufferResource(0, nullptr);
}

bool CBlitPipeline::DrawQuad(const SBlitDraw& draw) {
    // Pixels have their centres at whole numbers.
    const float left = draw.rectangle.left - 0.5f, right = draw.rectangle.right - 0.5f;
    const float top = draw.rectangle.top - 0.5f, bottom = draw.rectangle.bottom - 0.5f;
    const SVertex vertices[kCornerCount] = {{{right, bottom, 0, 1}, draw.inputs[2]},
        {{left, bottom, 0, 1}, draw.inputs[1]}, {{left, top, 0, 1}, draw.inputs[0]}};
    CContext& hardware = context_.GetHardwareContext();
    const auto upload = [&] {
        return hardware.GetVertexFetchStream()->SetVertexStream(
            0, vertices, sizeof(SVertex), kCornerCount);
    };
    if (!Succeeded(RunHardwareWork(context_, upload)))
        return false;

    CPublicPrimitiveProcessor& primitive = *hardware.GetPrimitiveProcessor();
    primitive.SetVertexAccessType(EVertexAccess::Sequential);
    primitive.SetVertexCountPerInstance(kCornerCount);
    primitive.SetStartVertexLocation(0);
    primitive.SetBaseVertexLocation(0);
    primitive.SetInstanceCount(1);
    primitive.SetStartInstanceLocation(0);
    return EmitDraw(context_);
}

C3DPixelShaderBlitter::~C3DPixelShaderBlitter() {
    for (const auto& [writer, shader] : shaders_) {
        if (shader)
            pipeline_.GetProcessor().DestroyPixelShader(shader);
    }
}

CPixelShader* C3DPixelShaderBlitter::GetShader(ShaderWriter writer) {
    const auto entry = std::ranges::find_if(
        shaders_, [&](const auto& known) { return !known.shader || known.writer == writer; });
    if (entry == std::end(shaders_))
        return nullptr;
    if (entry->shader)
        return entry->shader;

    CPublicStateProcessor& processor = pipeline_.GetProcessor();
    CPixelShader* shader;
    if (Succeeded(CPixelShader::Create(processor.GetCapabilities().shaderLevel, shader)) &&
        Succeeded(writer(*shader)))
        *entry = {writer, processor.CreatePixelShader(*shader)};
    SafeRelease(shader);
    return entry->shader;
}

IL::SOperand DeclareBlitShader(
    CPixelShader& shader, uint32_t textureCount, EResourceDimension dimension) {
    shader.DeclareInput(kInputRegister, EShaderUsage::TextureCoordinate, 0, kAllComponents,
        EInterpolationMode::Linear);
    shader.DeclareOutput(0, EShaderUsage::RenderTarget, 0, kAllComponents);
    for (uint32_t texture = 0; texture < textureCount; ++texture)
        shader.DeclareResource(texture, dimension, EResourceReturnKind::Typed);
    return IL::Input(kInputRegister);
}

} // namespace D3d
