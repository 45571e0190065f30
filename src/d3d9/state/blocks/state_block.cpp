#include "d3d9/state/blocks/state_block.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/render/viewport.h"
#include "d3d9/state/textures/texture_stages.h"
#include "d3d9/state/vertex/vertex_processor.h"

namespace D3d {

void CStateBlock::RecordRenderState(uint32_t state, uint32_t value) {
    if (state < CRenderState::kCount)
        Record(renderStates_, {state, value});
}

void CStateBlock::RecordTextureStageState(uint32_t sampler, uint32_t state, uint32_t value) {
    if (sampler < kTotalSamplerCount && state < CTextureStages::kStateCount)
        Record(stageStates_, {sampler, state, value});
}

void CStateBlock::RecordStreamSourceFreq(uint32_t stream, uint32_t frequency) {
    Record(frequencies_, {stream, frequency});
}

void CStateBlock::RecordShaderConstants(CConstantArray& constants, uint32_t first, uint32_t count) {
    if (uint64_t{first} + count > kConstantCount)
        return;
    for (uint32_t reg = first; reg < first + count; ++reg)
        Record(constants_, {&constants, reg, constants.Get(reg)});
}

void CStateBlock::Capture() {
    CVorn4VertexProcessor& vertices = context_.GetVertexProcessor();
    for (auto& [state, value] : renderStates_)
        value = context_.GetRenderState().Get(state);
    for (auto& [sampler, state, value] : stageStates_)
        value = context_.GetTextureStages().Get(sampler, state);
    CaptureViewport();
    for (auto& [array, reg, value] : constants_)
        value = array->Get(reg);
    if (vertexShader_)
        vertexShader_ = vertices.GetShaderBinding().GetVertexShaderHandle();
    if (pixelShader_)
        pixelShader_ = context_.GetShaders().GetCurrentPixelShaderHandle();
    for (auto& [stream, frequency] : frequencies_)
        frequency = vertices.GetStreams().GetStreamSourceFrequency(stream);
}

void CStateBlock::CaptureViewport() {
    const CViewport& viewport = context_.GetViewport();
    if (viewport_)
        viewport_ = viewport.Get();
    if (zRange_)
        zRange_ = viewport.GetZRange();
    if (wRange_)
        wRange_ = viewport.GetWRange();
    if (scissor_)
        scissor_ = viewport.GetScissorRect();
}

void CStateBlock::Apply() const {
    CVorn4VertexProcessor& vertices = context_.GetVertexProcessor();
    for (const auto& [state, value] : renderStates_)
        context_.GetRenderState().SetRenderState(state, value);
    for (const auto& [sampler, state, value] : stageStates_)
        context_.GetTextureStages().SetTextureStageState(sampler, state, value);
    ApplyViewport();
    for (const auto& [array, reg, value] : constants_) {
        if (array->Get(reg) != value)
            array->Set(reg, value);
    }
    if (vertexShader_)
        vertices.GetShaderBinding().D3dSetVertexShader(*vertexShader_);
    if (pixelShader_)
        context_.SetPixelShader(*pixelShader_);
    for (const auto& [stream, frequency] : frequencies_)
        vertices.GetStreams().SetStreamSourceFrequency(stream, frequency);
}

void CStateBlock::ApplyViewport() const {
    CViewport& viewport = context_.GetViewport();
    if (viewport_)
        viewport.ViewportInfo(*viewport_);
    if (zRange_)
        viewport.SetZRange(*zRange_);
    if (wRange_)
        viewport.WInfo(*wRange_);
    if (scissor_)
        viewport.SetScissorRect(*scissor_);
}

void CStateBlock::ForgetShader(HANDLE shader) {
    // The shader leaves the block altogether: null in its place would stand for the fixed
    // functions.
    for (std::optional<HANDLE>* kept : {&vertexShader_, &pixelShader_}) {
        if (*kept == shader)
            kept->reset();
    }
}

} // namespace D3d
