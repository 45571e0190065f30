/*
 * Keeps one hardware vertex shader for each set of clip planes and builds it when a draw first
 * needs it. `clipPlanes_` selects the variant on which building, registering and binding all work,
 * so it must be set before any of them. Handles belong to the state processor, which creates and
 * destroys them.
 */
#include "d3d9/shaders/vertex/vertex_shader.h"

#include <algorithm>

#include "containers/release.h"
#include "d3d9/shaders/vertex/vertex_translator.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/shaders/vertex_shader.h"

namespace D3d {

namespace {

// Masking with this keeps every set of planes a valid index into `variants_`.
constexpr uint32_t kAllClipPlanes = (1 << kClipPlaneCount) - 1;

} // namespace

CD3dVertexShader::CD3dVertexShader(
    const SEnvironment& environment, uint32_t version, uint32_t clipPlanes)
    : CD3dShader(environment, version), clipPlanes_(clipPlanes & kAllClipPlanes) {}

CD3dVertexShader::~CD3dVertexShader() {
    for (const SVariant& variant : variants_) {
        if (variant.handle)
            context_->GetStateProcessor()->DestroyVertexShader(variant.handle);
    }
}

uint32_t CD3dVertexShader::TranslateProgram() {
    Dovr3D::CVertexShader* shader;
    uint32_t result = Dovr3D::CVertexShader::Create(settings_.level, shader);
    if (!Dovr3D::Succeeded(result))
        return result;
    translation_ = shader;
    CVertexTranslator translator(
        {GetTokens(), usage_, settings_, constants_}, *shader, clipPlanes_);
    result = translator.TranslateProgram();
    // The signature is replaced only on success. It is the same for each variant, as clip
    // distances are declared on the shader without being noted in it.
    if (Dovr3D::Succeeded(result))
        signature_ = translator.GetSignature();
    return result;
}

void CD3dVertexShader::Build() {
    Translate();
    // Without a translation the handle stays null, and HasVariant may try again when a retry is
    // due.
    if (translation_) {
        auto& shader = static_cast<Dovr3D::CVertexShader&>(*translation_);
        shader.SetBuiltAsynchronously(workItem != nullptr);
        variants_[clipPlanes_].handle = context_->GetStateProcessor()->CreateVertexShader(shader);
        Dovr3D::SafeRelease(translation_);
    }
}

void CD3dVertexShader::FinishBuild() {
    Dovr3D::CVertexShader*& handle = variants_[clipPlanes_].handle;
    // Clearing the handle makes the variant count as missing, so Bind will not set a shader that
    // failed to register.
    if (handle &&
        !Dovr3D::Succeeded(context_->GetStateProcessor()->RegisterVertexShader(*handle)))
        handle = nullptr;
}

bool CD3dVertexShader::Bind(uint32_t clipPlanes) {
    // HasVariant looks at the current planes, so they are stored first.
    clipPlanes_ = clipPlanes & kAllClipPlanes;
    if (!HasVariant())
        return false;
    context_->GetStateProcessor()->SetVertexShader(variants_[clipPlanes_].handle);
    return constants_.Upload(*context_);
}

void CD3dVertexShader::GetInputSemantics(std::span<SShaderSemantic> table) const {
    const auto& inputs = signature_.inputs;
    for (uint32_t reg = 0; reg < table.size(); ++reg)
        table[reg] = reg < inputs.size() ? SShaderSemantic(inputs[reg]) : SShaderSemantic{};
}

std::optional<uint32_t> CD3dVertexShader::FindOutput(const SShaderSemantic& semantic) const {
    for (uint32_t reg = 0; reg < signature_.outputs.size(); ++reg) {
        // One matching component is enough; the lowest such register wins.
        if (std::ranges::count(signature_.outputs[reg], semantic))
            return reg;
    }
    return {};
}

} // namespace D3d
