/*
 * Keeps the vertex format and the vertex shader that draws use, and tells the state processor how
 * vertex elements, shader inputs and pixel shader inputs connect. Setters only record what the
 * application chose. SelectClipVariant then picks the shader for a type of primitive, and
 * SetActiveVertexShader, which must come after it, binds that shader and links anew if needed.
 * Both share isLinked_, which is false whenever the elements or semantics last sent may no longer
 * fit.
 */
#include "d3d9/state/vertex/shader_binding.h"

#include "containers/release.h"
#include "d3d9/device/context/device_context.h"
#include "d3d9/shaders/pixel/pixel_shader.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/shaders/vertex/vertex_shader.h"
#include "d3d9/state/blocks/state_sets.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/vertex/pass_through_shader.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "platform/shader_tokens.h"
#include "services/adapter_flag.h"
#include "services/platform_descriptor.h"

namespace D3d {
namespace {

using CSemantics = std::array<SShaderSemantic, Dovr3D::kVertexElementCount>;

} // namespace

CShaderBinding::~CShaderBinding() {
    Dovr3D::SafeRelease(format_);
}

HANDLE CShaderBinding::D3dCreateVertexShaderDecl(std::span<const D3DDDIVERTEXELEMENT> elements) {
    auto* format = new CVertexFormat(elements);
    if (!format)
        return nullptr;
    // This reference belongs to the handle. The binding takes another while the format is set, so
    // a format deleted by its handle lives on until it is replaced.
    format->IncRefCount();
    // The clipper of generation 6 neither clips pre-transformed vertices nor divides them by W,
    // whoever hands them on.
    if (format->IsPreTransformed() && context_.GetFeatures().vertexShaders &&
        context_.GetGeneration() >= Dovr3D::kGeneration7 &&
        context_.GetAdapterFlags().IsSet(EAdapterFlag::ClipTransformedVerticesByShader))
        format->passThroughShader = CreatePassThroughShader(*format, context_.GetShaders());
    return format;
}

void CShaderBinding::D3dDeleteVertexShaderDecl(HANDLE declaration) {
    auto* format = static_cast<CVertexFormat*>(declaration);
    // The exchange leaves null behind, because a format that is still set outlives this call and
    // SelectClipVariant would otherwise pick the deleted shader from it.
    if (format)
        DeleteVertexShaderFunc(std::exchange(format->passThroughShader, nullptr));
    Dovr3D::SafeRelease(format);
}

void CShaderBinding::D3dSetVertexShaderDecl(HANDLE declaration) {
    auto* format = static_cast<CVertexFormat*>(declaration);
    // Null keeps the format that is set. Comparing addresses is enough, since the reference held
    // on format_ prevents a new format from getting the same address.
    if (!format || format == format_)
        return;
    format->IncRefCount();
    Dovr3D::SafeRelease(format_);
    format_ = format;
    isLinked_ = false;
}

HANDLE CShaderBinding::CreateVertexShaderFunc(uint32_t sizeInBytes, const uint32_t* tokens) {
    return context_.GetShaders().CreateVertexShader(
        sizeInBytes, tokens, context_.GetRenderState().GetEnabledClipPlanes());
}

void CShaderBinding::DeleteVertexShaderFunc(HANDLE handle) {
    auto* shader = static_cast<CD3dVertexShader*>(handle);
    if (!shader)
        return;
    if (shader == applicationShader_)
        applicationShader_ = nullptr;
    // Without clearing the flag, a following draw that needs no shader would compare null with
    // null, count as linked, and leave the deleted shader set in the processor.
    if (shader == shader_) {
        shader_ = nullptr;
        isLinked_ = false;
    }
    context_.GetStateSets().ForgetShader(handle);
    context_.GetShaders().DeleteVertexShader(shader);
}

// Leaves shader_ and isLinked_ alone: the choice takes effect in SelectClipVariant, which sees
// whether the shader really changes.
void CShaderBinding::D3dSetVertexShader(HANDLE shader) {
    applicationShader_ =
        context_.GetFeatures().vertexShaders ? static_cast<CD3dVertexShader*>(shader) : nullptr;
    if (applicationShader_)
        context_.GetShaders().WaitForVertexShader(*applicationShader_);
}

// Needs a format to be set. Pre-transformed vertices never use the application's shader: they get
// the pass-through shader or, for points, without clipping or if the format has none, no shader at
// all.
void CShaderBinding::SelectClipVariant(D3DPRIMITIVETYPE type) {
    CD3dVertexShader* shader = applicationShader_;
    if (format_->IsPreTransformed()) {
        const bool clips = type != D3DPT_POINTLIST && context_.GetRenderState().Get(D3DRS_CLIPPING);
        shader = clips ? format_->passThroughShader : nullptr;
    }
    // The exchange yields the former shader. A triangle list followed by points may go from the
    // pass-through shader to null, which clears the flag. With &=, an equal shader can't hide that
    // the format has changed.
    isLinked_ &= std::exchange(shader_, shader) == shader;
}

uint32_t CShaderBinding::GetDeclaredSamplers() const {
    return shader_ ? shader_->GetDeclaredSamplers() : 0;
}

bool CShaderBinding::SetActiveVertexShader() {
    // The user's clip planes are in clip space. Pre-transformed vertices have left that, so no
    // plane concerns them.
    const uint32_t planes =
        IsPreTransformed() ? 0 : context_.GetRenderState().GetEnabledClipPlanes();
    // Binds on each call, even when linked, because the enabled planes can change without the
    // shader changing. A failure returns before the flag is set, so linking stays due.
    if (shader_ && !shader_->Bind(planes))
        return false;
    if (!std::exchange(isLinked_, true))
        Link();
    return true;
}

// Below model 3 both shaders have their semantics at fixed registers. Without a vertex shader the
// elements are fetched straight into the pixel shader's inputs.
void CShaderBinding::Link() {
    Dovr3D::CPublicStateProcessor& processor = context_.GetStateProcessor();
    const D3DPIXELSHADER& pixelShader = *context_.GetShaders().GetCurrentPixelShader();
    CSemantics pixelInputs;
    pixelShader.LinkInputs(pixelInputs);
    if (!shader_) {
        processor.SetVertexShader(nullptr);
        processor.SetSemanticBindingEnable(false);
        processor.SetShaderLinkSwitchA(pixelShader.GetVersion() <= D3DPS_VERSION(2, 0));
        SendVertexFormat(pixelInputs);
        return;
    }

    // One shader of model 3 is enough. The pass-through shader is 3.0, so it links by semantic
    // even with a pixel shader of model 2.
    const bool linksBySemantic = pixelShader.GetVersion() >= D3DPS_VERSION(3, 0) ||
                                 shader_->GetVersion() >= D3DVS_VERSION(3, 0);
    processor.SetSemanticBindingEnable(linksBySemantic);
    if (linksBySemantic)
        SendShaderSemanticsBindingState(pixelInputs);
    processor.SetShaderLinkSwitchA(IsPassingThrough());
    CSemantics vertexInputs;
    shader_->GetInputSemantics(vertexInputs);
    SendVertexFormat(vertexInputs);
}

// Slot i gets the element that input i asks for, wherever the declaration has it. The callers pass
// an input for every slot, so none keeps an element of an earlier format.
void CShaderBinding::SendVertexFormat(std::span<const SShaderSemantic> inputs) {
    for (uint32_t i = 0; i < inputs.size(); ++i)
        context_.GetStateProcessor().SetVertexElement(i, format_->Find(inputs[i]));
}

// Fills the slots in the order of the declaration, without regard to a shader, and clears those
// left over. Since this overwrites what Link sent, the flag is cleared and the next
// SetActiveVertexShader sends it again.
void CShaderBinding::SendElementsAsDeclared() {
    const auto elements = format_->GetElements();
    for (uint32_t i = 0; i < Dovr3D::kVertexElementCount; ++i) {
        context_.GetStateProcessor().SetVertexElement(
            i, i < elements.size() ? elements[i] : Dovr3D::SVertexElement{});
    }
    isLinked_ = false;
}

// Needs a vertex shader, so Link calls it only after its branch for null. Inputs that the pixel
// shader doesn't use keep their former source.
void CShaderBinding::SendShaderSemanticsBindingState(std::span<const SShaderSemantic> pixelInputs) {
    // A register that no vertex shader writes, so that the input gets its default.
    constexpr uint32_t kNoOutput = Dovr3D::kPixelInputCount - 1;
    for (uint32_t i = 0; i < Dovr3D::kPixelInputCount; ++i) {
        if (pixelInputs[i].isUsed)
            context_.GetStateProcessor().SetAttributeSource(
                i, shader_->FindOutput(pixelInputs[i]).value_or(kNoOutput));
    }
}

} // namespace D3d
