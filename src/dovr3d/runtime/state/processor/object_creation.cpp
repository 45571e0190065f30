// Shaders are compiled, and views and samplers encoded, when they become handles of the processor.

#include <new>

#include "dovr3d/compiler/kernels/shader_compiler/shader_compiler.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/resources/zeroed_buffer.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/format_encoding.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "dovr3d/shaders/stream_output.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

// A view keeps itself encoded as a target in each draw mode, and then as a texture.
constexpr uint32_t kTextureEncoding = static_cast<uint32_t>(EDrawMode::Raw) + 1;

V6HDL::EncodedSurface* GetEncoding(const CSurfaceState& view, uint32_t index) {
    return static_cast<V6HDL::EncodedSurface*>(view.encodedState[index]);
}

bool IsSeenByShaders(const CSurfaceState& view) {
    return view.resource && view.type != EResourceType::IndexBuffer &&
           view.type != EResourceType::VertexBuffer;
}

bool HasCounters(const CSurfaceState& view) {
    return view.resource && view.type == EResourceType::StreamOutputBuffer;
}

} // namespace

// ---- Shaders

bool CVorn6PrivateStateProcessor::AcceptShader(CShader& shader, bool mayPushConstants) const {
    constexpr uint32_t kPushConstantsPass = 1 << 10;
    SShaderCompileOptions options;
    if (!mayPushConstants)
        options.passFlags &= ~kPushConstantsPass;
    if (shader.GetLevel() > capabilities_.shaderLevel ||
        !Succeeded(compiler_->Compile(shader, options)))
        return false;
    shader.IncRefCount();
    return true;
}

CVertexShader* CVorn6PrivateStateProcessor::CreateVertexShader(CVertexShader& shader) {
    if (!AcceptShader(shader, !adapter_.IsSet(EAdapterFlag::NoVertexPushConstants)))
        return nullptr;
    // The cache belongs to the device's thread.
    return shader.IsBuiltAsynchronously() || Succeeded(RegisterVertexShader(shader)) ? &shader
                                                                                     : nullptr;
}

uint32_t CVorn6PrivateStateProcessor::RegisterVertexShader(CVertexShader& shader) {
    const uint32_t result = cache_->OnVertexShaderCreated(shader);
    if (!Succeeded(result))
        DestroyVertexShader(&shader);
    return result;
}

CGeometryShader* CVorn6PrivateStateProcessor::CreateGeometryShader(CGeometryShader& shader) {
    return AcceptShader(shader) ? &shader : nullptr;
}

CPixelShader* CVorn6PrivateStateProcessor::CreatePixelShader(
    CPixelShader& shader, const SSamplerSpecialization* request) {
    if (!AcceptShader(shader, !adapter_.IsSet(EAdapterFlag::NoPixelPushConstants)))
        return nullptr;
    if (Succeeded(cache_->OnPixelShaderCreated(shader, request)))
        return &shader;
    DestroyPixelShader(&shader);
    return nullptr;
}

void CVorn6PrivateStateProcessor::DestroyVertexShader(CVertexShader* shader) {
    if (!shader)
        return;
    UnbindShaderEverywhere(*shader);
    cache_->OnVertexShaderDestroyed(*shader);
    SafeRelease(shader);
}

void CVorn6PrivateStateProcessor::DestroyGeometryShader(CGeometryShader* shader) {
    if (!shader)
        return;
    UnbindShaderEverywhere(*shader);
    cache_->OnGeometryShaderDestroyed(*shader);
    if (CStreamOutput* streamOutput = GetStreamOutput(*shader))
        cache_->OnStreamOutputDestroyed(*streamOutput);
    SafeRelease(shader);
}

void CVorn6PrivateStateProcessor::DestroyPixelShader(CPixelShader* shader) {
    if (!shader)
        return;
    UnbindShaderEverywhere(*shader);
    cache_->OnPixelShaderDestroyed(*shader);
    SafeRelease(shader);
}

// ---- Views

const V6HDL::EncodedSurface* CVorn6PrivateStateProcessor::GetSurfaceState(
    CSurfaceState& view, bool isTarget, EDrawMode mode) {
    const uint32_t index = isTarget ? static_cast<uint32_t>(mode) : kTextureEncoding;
    if (!view.encodedState[index]) {
        if (void* block = AllocateMemory(0, sizeof(V6HDL::EncodedSurface)))
            view.encodedState[index] = new (block) V6HDL::EncodedSurface(
                BuildSurfaceState(&view, isTarget, isTarget ? mode : EDrawMode::Ordinary));
    }
    return GetEncoding(view, index);
}

void CVorn6PrivateStateProcessor::RefreshView(CSurfaceState& view) {
    for (uint32_t mode = 0; mode < kTextureEncoding; ++mode)
        if (V6HDL::EncodedSurface* target = GetEncoding(view, mode))
            *target = BuildSurfaceState(&view, true, static_cast<EDrawMode>(mode));
    if (V6HDL::EncodedSurface* texture = GetEncoding(view, kTextureEncoding))
        *texture = BuildSurfaceState(&view, false, EDrawMode::Ordinary);
    view.written = {};
    view.changed = false;
}

CSurfaceState* CVorn6PrivateStateProcessor::CreateSurfaceState(CSurfaceState& view) {
    RefreshView(view);
    if (IsSeenByShaders(view)) {
        const bool isTarget = !view.IsBuffer() && GetFormatCapabilities(view.format).canRender;
        if (!GetSurfaceState(view, false, EDrawMode::Ordinary) ||
            (isTarget && !GetSurfaceState(view, true, EDrawMode::Ordinary)))
            return nullptr;
    }
    if (!Succeeded(AddDepthView(view)) ||
        (HasCounters(view) && !Succeeded(CreateCounterStorage(*view.resource))))
        return nullptr;
    return AddViewReference(view);
}

void CVorn6PrivateStateProcessor::DestroySurfaceState(CSurfaceState* view) {
    if (view && HasCounters(*view))
        ReleaseCounterStorage(*view->resource);
    ReleaseView(view);
}

// Looking through the records costs next to nothing, and is right wherever the view was bound.
void CVorn6PrivateStateProcessor::UnbindSurfaceState(
    EBindingPoint, EShaderStage, uint32_t, CSurfaceState* view) {
    DestroySurfaceState(view);
}

void CVorn6PrivateStateProcessor::ForgetView(CSurfaceState& view) {
    RemoveDepthView(view);
}

CSurfaceState* CVorn6PrivateStateProcessor::CreateBufferView(
    CResource& resource, ESurfaceFormat format) {
    CBufferState* view = nullptr;
    if (!Succeeded(CBufferState::Create(format, 0, resource.size, &resource, view)))
        return nullptr;
    CSurfaceState* handle = CreateSurfaceState(*view);
    SafeRelease(view);
    return handle;
}

CSurfaceState* CVorn6PrivateStateProcessor::GetDefaultView() {
    CPrivateResource* zero = nullptr;
    if (!defaultView_ &&
        Succeeded(CreateZeroedBuffer(context_.GetOwner(), EPrivateBufferKind::Texture,
            sizeof(uint32_t), ResourceUsage::kShaderRead, zero)))
        defaultView_ = CreateBufferView(*zero, ESurfaceFormat::R32Float);
    SafeRelease(zero);
    return defaultView_;
}

// ---- Samplers

CSamplerState* CVorn6PrivateStateProcessor::CreateSamplerState(CSamplerState& sampler) {
    if (!sampler.encodedState)
        sampler.encodedState = AllocateMemory(0, sizeof(V6HDL::SamplerState));
    if (!sampler.encodedBorderColor)
        sampler.encodedBorderColor = AllocateMemory(0, GetBorderColorSize());
    if (!sampler.encodedState || !sampler.encodedBorderColor)
        return nullptr;
    RefreshSampler(sampler);
    sampler.IncRefCount();
    return &sampler;
}

void CVorn6PrivateStateProcessor::RefreshSampler(CSamplerState& sampler) {
    if (!sampler.encodedState || !sampler.encodedBorderColor)
        return;
    new (sampler.encodedState) V6HDL::SamplerState(EncodeSamplerState(sampler));
    ConvertBorderColor(sampler.borderColor, sampler.encodedBorderColor);
    sampler.changed = false;
}

} // namespace Dovr3D
