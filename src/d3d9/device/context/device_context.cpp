#include "d3d9/device/context/device_context.h"

#include <cstring>

#include "containers/release.h"
#include "d3d9/device/adapter/adapter.h"
#include "d3d9/device/context/host_device.h"
#include "d3d9/device/context/own_resources.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/locking/resource_lock.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_lifetime.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/state/blocks/state_sets.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/render/viewport.h"
#include "d3d9/state/textures/sampler_state_manager.h"
#include "d3d9/state/textures/texture_stages.h"
#include "d3d9/state/vertex/vertex_processor.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_stream_manager.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "platform/results.h"
#include "services/adapter_flag.h"
#include "services/metrics/instrumentation_hook.h"

namespace D3d {
namespace {

SShaderSettings MakeShaderSettings(const LH_D3DCONTEXT& context) {
    const Dovr3D::CAdapterFlags flags = context.GetAdapterFlags();
    // On adapters that should not push constants, as few as possible are pushed. Generation 6 has
    // one flag for both stages.
    const bool isVorn6 = context.GetGeneration() < Dovr3D::kGeneration7;
    const auto directConstants = [&](EAdapterFlag notPushed) {
        return flags.IsSet(notPushed) ||
                       (isVorn6 && flags.IsSet(EAdapterFlag::NoVertexPushConstants))
                   ? 0
                   : Dovr3D::kStageConstantCount;
    };
    SShaderSettings settings;
    settings.coreGeneration = context.GetGeneration();
    settings.level = context.GetStateProcessor().GetCapabilities().shaderLevel;
    settings.vertexDirectConstants = directConstants(EAdapterFlag::NoVertexPushConstants);
    settings.pixelDirectConstants = directConstants(EAdapterFlag::NoPixelPushConstants);
    settings.renderTargetLimit = context.GetFeatures().renderTargetLimit;
    settings.interfaceVersion = context.GetInterface();
    settings.hasPixelShaders = context.GetFeatures().pixelShaders;
    settings.hasMultipleRenderTargets = context.GetFeatures().multipleRenderTargets;
    settings.hasShadowFilter = flags.IsSet(EAdapterFlag::EmulateSamplerComparison);
    return settings;
}

} // namespace

LH_D3DCONTEXT::LH_D3DCONTEXT(LH_D3DDEVICE& device)
    : device_(device), features_(device.GetAdapter().GetFeatures()),
      adapterFlags_(device.GetAdapterInfo().GetFlags()),
      generation_(device.GetAdapterInfo().GetGeneration()), interface_(device.GetInterface()) {}

bool LH_D3DCONTEXT::Initialize() {
    return CreateHardwareContext() && CreateMembers() && CreateTransferBuffers();
}

bool LH_D3DCONTEXT::CreateHardwareContext() {
    host_ = new CHostDevice(device_);
    if (!host_ || !Dovr3D::Succeeded(Dovr3D::CContext::Create(
                      *host_, device_.GetAdapterInfo().GetPlatform(), {}, hardware_)))
        return false;
    stateProcessor_ = hardware_->GetStateProcessor();
    // A performance tool reads the counters without a query of the application's, so draws must
    // count.
    if (IsHookActive())
        AddStatisticsQuery();
    return true;
}

bool LH_D3DCONTEXT::CreateMembers() {
    return (renderState_ = new CRenderState(*this)) &&
           (textureStages_ = new CTextureStages(*this)) &&
           (samplers_ = new CSamplerStateManager(*this)) && samplers_->HasCache() &&
           (viewport_ = new CViewport(*this)) && (stateSets_ = new CStateSets(*this)) &&
           (targets_ = new CTargetBindings(*this)) && (gpuUsage_ = new CGpuUsage(*this)) &&
           (shaders_ = new CShaderState) &&
           shaders_->Initialize(*hardware_, MakeShaderSettings(*this)) &&
           (vertexProcessor_ = new CVorn4VertexProcessor(*this));
}

bool LH_D3DCONTEXT::CreateTransferBuffers() {
    for (D3DRESOURCE*& buffer : scratchBuffers_) {
        buffer = CreateOwnResource(
            device_, {.format = D3DDDIFMT_VERTEXDATA,
                         .width = kScratchBufferSize,
                         .flags = D3DDDI_RESOURCEFLAGS::VertexBuffer,
                         .options = CreationOptions::kLinear | CreationOptions::kStreamBuffer});
        if (!buffer)
            return false;
    }
    return Dovr3D::Succeeded(
        Dovr3D::CResourceStreamManager::Create(Dovr3D::EPrivateBufferKind::Upload,
            kScratchBufferSize, *hardware_->GetResourceManager(), resourceStream_));
}

// The context's resources are destroyed before its other members, because each of them looks
// through all bindings when it is destroyed.
LH_D3DCONTEXT::~LH_D3DCONTEXT() {
    if (vertexProcessor_)
        vertexProcessor_->ReleaseBuffers();
    for (D3DRESOURCE* buffer : scratchBuffers_)
        DestroyResourceNow(buffer);
    DestroyResourceNow(dummyTexture_);
    Dovr3D::SafeRelease(resourceStream_);

    delete vertexProcessor_;
    delete shaders_;
    delete gpuUsage_;
    delete targets_;
    delete stateSets_;
    delete viewport_;
    delete samplers_;
    delete textureStages_;
    delete renderState_;
    Dovr3D::CContext::SafeRelease(hardware_);
    delete host_;
}

D3DRESOURCE* LH_D3DCONTEXT::GetDummyTexture() {
    if (dummyTexture_)
        return dummyTexture_;
    D3DRESOURCE* texture = CreateOwnResource(device_, {.format = D3DDDIFMT_A8R8G8B8,
                                                          .width = 1,
                                                          .flags = D3DDDI_RESOURCEFLAGS::Texture,
                                                          .pool = D3DDDIPOOL_VIDEOMEMORY});
    if (!texture)
        return nullptr;
    D3DSUBRESOURCE& texel = texture->GetFirstSubresource();
    if (const CScopedLock lock(texel, 0); lock) {
        std::memcpy(texel.GetAddress(), &kDummyTexel, sizeof kDummyTexel);
        return dummyTexture_ = texture;
    }
    DestroyResourceNow(texture);
    return nullptr;
}

bool LH_D3DCONTEXT::FlushWork() {
    return device_.Flush();
}

bool LH_D3DCONTEXT::EndBatch() {
    if (!hardware_ || !hardware_->GetCommandTransport())
        return false;
    // The resources that this batch uses are marked now. Marks made after the flush would count for
    // the next batch.
    if (gpuUsage_)
        gpuUsage_->FlushMarks();
    return Dovr3D::Succeeded(hardware_->GetCommandTransport()->Flush());
}

void LH_D3DCONTEXT::SetPipelineOwner(const void* owner) {
    // The new owner may read what the old one has drawn.
    if (pipelineOwner_ && owner && owner != pipelineOwner_)
        stateProcessor_->RequestCacheFlushes();
    pipelineOwner_ = owner;
}

void LH_D3DCONTEXT::SetStatisticsEnable(bool isEnabled) {
    if (std::exchange(areStatisticsEnabled_, isEnabled) != isEnabled)
        stateProcessor_->SetStatisticsEnable(isEnabled);
}

HRESULT LH_D3DCONTEXT::ValidateDevice(UINT& passes) const {
    passes = 0;
    for (uint32_t stage = 0; stage < kPixelSamplerCount; ++stage) {
        const D3DRESOURCE* texture = textureStages_->GetTexture(stage);
        if (texture && texture->IsInSystemMemory())
            return D3DERR_UNSUPPORTEDCOLORARG;
    }
    passes = 1;
    return S_OK;
}

void LH_D3DCONTEXT::SetPixelShader(HANDLE shader) {
    if (shaders_->SetPixelShader(shader))
        OnPixelShaderChanged();
}

void LH_D3DCONTEXT::DeletePixelShader(HANDLE shader) {
    stateSets_->ForgetShader(shader);
    if (shaders_->DeletePixelShader(shader))
        OnPixelShaderChanged();
}

// Everything that the draw tells a shader of textures, transforms and bump matrices must be sent to
// the new pixel shader.
void LH_D3DCONTEXT::OnPixelShaderChanged() {
    STextureChanges& changes = textureStages_->GetChanges();
    changes.fixedFunction = changes.transform = changes.wrap = changes.bumpEnvironment =
        kAllSamplers;
    changes.binding |= kAllPixelSamplers;
    vertexProcessor_->GetShaderBinding().InvalidateLinkage();
}

} // namespace D3d
