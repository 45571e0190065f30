#include "d3d9/state/draw/draw_validation.h"

#include <algorithm>

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/pending_resolves.h"
#include "d3d9/resources/resource.h"
#include "d3d9/shaders/pixel/fixed_function_shader.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/render/render_state_conversions.h"
#include "d3d9/state/textures/sampler_stage.h"
#include "d3d9/state/textures/sampler_state_manager.h"
#include "d3d9/state/textures/texture_stages.h"
#include "d3d9/state/vertex/vertex_processor.h"
#include "dovr3d/runtime/resources/resource.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "platform/shader_tokens.h"
#include "services/adapter_flag.h"
#include "services/each_bit.h"

namespace D3d {
namespace {

using Dovr3D::EResourceDimension;

constexpr uint32_t kBlendStages = (1u << kTextureStageCount) - 1;

// Answers which samplers of the mask have changed, and strikes them off the changes.
CEachBit Take(uint32_t& changes, uint32_t samplers) {
    const uint32_t taken = changes & samplers;
    changes &= ~taken;
    return CEachBit(taken);
}

EResourceDimension GetDimension(const D3DRESOURCE& texture) {
    switch (texture.GetKind()) {
    case EResourceKind::Volume:
        return EResourceDimension::Texture3D;
    case EResourceKind::Cube:
        return EResourceDimension::TextureCube;
    default:
        return EResourceDimension::Texture2D;
    }
}

class CDrawValidation {
public:
    explicit CDrawValidation(LH_D3DCONTEXT& context)
        : context_(context), processor_(context.GetStateProcessor()),
          stages_(context.GetTextureStages()), changes_(stages_.GetChanges()),
          samplers_(context.GetSamplers()), shader_(*context.GetShaders().GetCurrentPixelShader()) {
    }

    bool Run() {
        DX7PIXELSHADER* fixedFunction = context_.GetShaders().GetFixedFunctionShader();
        if (&shader_ == fixedFunction && changes_.fixedFunction & kBlendStages)
            Regenerate(*fixedFunction);

        const uint32_t read = shader_.GetDeclaredSamplers() | GetVertexSamplers();
        if (!ValidateTextures(read))
            return false;
        for (const uint32_t stage : Take(changes_.bumpEnvironment, kBlendStages))
            SendBumpEnvironment(stage);
        if (context_.GetAdapterFlags().IsSet(EAdapterFlag::CentroidTexCoords)) {
            shader_.SetCentroidTexCoords(shader_.GetVersion() < D3DPS_VERSION(2, 0) &&
                                         processor_.RasterizesSeveralSamples());
        }
        shader_.RebuildIfDirty();
        if (!shader_.IsUsable())
            changes_.fixedFunction = kAllSamplers;
        return shader_.IsUsable() && shader_.UploadConstants() &&
               samplers_.FlushSamplerStates(read);
    }

private:
    uint32_t Get(uint32_t sampler, uint32_t state) const { return stages_.Get(sampler, state); }

    // Null also for a texture that the GPU cannot sample.
    D3DRESOURCE* GetTexture(uint32_t sampler) const {
        D3DRESOURCE* texture = stages_.GetTexture(sampler);
        return texture && !texture->IsInSystemMemory() && !texture->IsBuffer() ? texture : nullptr;
    }

    uint32_t GetVertexSamplers() const {
        const uint32_t existing = (1u << stages_.GetSamplerCount()) - 1;
        const CShaderBinding& binding = context_.GetVertexProcessor().GetShaderBinding();
        return binding.GetDeclaredSamplers() << kPixelSamplerCount & existing;
    }

    // The shader learns of the textures first, or it would be compiled twice.
    void Regenerate(DX7PIXELSHADER& fixedFunction) {
        for (const uint32_t stage : CEachBit((changes_.binding | changes_.filter) & kBlendStages))
            DescribeTexture(stage);
        fixedFunction.GenerateAndCompile();
        changes_.fixedFunction = 0;
        changes_.wrap = kAllSamplers;
        context_.GetVertexProcessor().GetShaderBinding().InvalidateLinkage();
    }

    bool ValidateTextures(uint32_t read) {
        for (const uint32_t sampler : CEachBit(read)) {
            if (!FinishRendering(sampler))
                return false;
        }

        if (changes_.binding & read)
            context_.GetGpuUsage().FlushTextureMarks();
        changes_.filter |= changes_.binding & read;
        for (const uint32_t sampler : CEachBit(changes_.binding & read)) {
            if (!BindSamplerTexture(sampler))
                return false;
            changes_.binding &= ~(1u << sampler);
        }
        for (const uint32_t sampler : Take(changes_.filter, read)) {
            UpdateSamplerLevelRange(sampler);
            if (IsPixelSampler(sampler))
                DescribeTexture(sampler);
        }
        // A shader may use a stage's coordinates without sampling there.
        for (const uint32_t stage : Take(changes_.transform, kBlendStages))
            ApplyTextureTransform(stage);
        if (changes_.wrap)
            ApplyCylindricalWrap(read & kAllPixelSamplers);
        return true;
    }

    // Brings into a texture's memory what was drawn into it, or cleared. Every draw has to ask, as
    // that can happen while the texture stays bound.
    bool FinishRendering(uint32_t sampler) {
        const D3DRESOURCE* texture = GetTexture(sampler);
        if (!texture)
            return true;
        D3DSUBRESOURCE& surface = texture->GetFirstSubresource();
        const Dovr3D::CResource& resource = *surface.GetDovr3DResource();
        bool isInMemory = true;
        if (MayNeedResolveForSampling(resource)) [[unlikely]]
            isInMemory = ResolveForSampling(surface);
        if (resource.bindingKind >= Dovr3D::EBindingKind::Rendered) [[unlikely]] {
            processor_.RequestCacheFlushes();
            changes_.binding |= 1u << sampler;
        }
        return isInMemory;
    }

    bool BindSamplerTexture(uint32_t sampler) {
        D3DRESOURCE* texture = GetTexture(sampler);
        UpdateColorKey(sampler, texture);
        // Without a texture the shader reads one colour everywhere, beyond the border too.
        const D3DCOLOR border =
            texture ? Get(sampler, D3DTSS_BORDERCOLOR) : LH_D3DCONTEXT::kDummyTexel;
        if (!texture && !(texture = context_.GetDummyTexture()))
            return false;
        D3DSUBRESOURCE& surface = texture->GetFirstSubresource();
        Dovr3D::CSurfaceState* view =
            Get(sampler, D3DTSS_SRGBTEXTURE) ? surface.GetGammaView() : surface.GetSamplingView();
        if (!view)
            return false;
        stages_.GetPalettes().Bind(*texture, processor_);
        processor_.SetStageTexture(view, GetSamplerStage(sampler), GetSamplerSlot(sampler));
        stages_.NoteValidated(sampler);

        const SFormat& format = texture->GetFormat();
        const bool compares = IsPixelSampler(sampler) && format.IsShadowMap();
        samplers_.Set(sampler, &SSamplerState::compareMode,
            compares ? SSamplerState::kShadowComparison : SSamplerState::kNoComparison);
        samplers_.Set(sampler, &SSamplerState::isYuv, format.IsPackedYuv());
        samplers_.Set(
            sampler, &SSamplerState::borderColor, ConvertBorderColor(border, format, true));
        return true;
    }

    void UpdateColorKey(uint32_t sampler, const D3DRESOURCE* texture) {
        const CRenderState& states = context_.GetRenderState();
        const bool isKeyed = IsPixelSampler(sampler) && texture && texture->HasColorKey() &&
                             states.Get(D3DRS_COLORKEYENABLE);
        samplers_.Set(sampler, &SSamplerState::hasColorKey, isKeyed);
        if (!isKeyed)
            return;
        const uint32_t key = sampler % Dovr3D::kChromaKeyCount;
        const SColorKeyRange range = texture->GetColorKeyRange();
        processor_.SetChromaKey(key, ConvertColor(range.low), ConvertColor(range.high));
        samplers_.Set(sampler, &SSamplerState::colorKeyIndex, key);
        samplers_.Set(sampler, &SSamplerState::colorKeyMode,
            uint32_t(states.Get(D3DRS_COLORKEYBLENDENABLE) ? Dovr3D::EColorKeyMode::Transparent
                                                           : Dovr3D::EColorKeyMode::Kill));
    }

    void UpdateSamplerLevelRange(uint32_t sampler) {
        const D3DRESOURCE* texture = GetTexture(sampler);
        const bool hasLevels = texture && Get(sampler, D3DTSS_MIPFILTER) != D3DDDITEXF_NONE;
        const uint32_t last =
            hasLevels ? GetLastSampledLevel(*texture, context_.GetFeatures().smallCubeLevels) : 0;
        // The sampler may clamp to the last level before it chooses between the filters for
        // enlarged and for reduced texels. With 0 as the last level it would never take the latter;
        // with this step it does, and still reads level 0.
        constexpr float kLeastStep = 1 / 64.0f;
        samplers_.Set(sampler, &SSamplerState::lastLevel, std::max(float(last), kLeastStep));
        samplers_.Set(sampler, &SSamplerState::firstLevel,
            float(std::min(Get(sampler, D3DTSS_MAXMIPLEVEL), last)));
    }

    // Tells the pixel shader all about a stage's texture that its translation depends on.
    void DescribeTexture(uint32_t stage) {
        const D3DRESOURCE* texture = GetTexture(stage);
        const bool isShadowMap = texture && texture->GetFormat().IsShadowMap();
        shader_.SetSamplerShadowCompare(stage, isShadowMap);
        shader_.SetSamplerFetch4(stage, texture && samplers_.GetFetch4(stage));
        if (texture)
            shader_.UpdateSamplerDimension(stage, GetDimension(*texture));
        if (!context_.GetAdapterFlags().IsSet(EAdapterFlag::EmulateSamplerComparison))
            return;
        const uint32_t filter = Get(stage, D3DTSS_MAGFILTER);
        const bool isEligible = isShadowMap && filter == Get(stage, D3DTSS_MINFILTER) &&
                                (filter == D3DDDITEXF_POINT || filter == D3DDDITEXF_LINEAR) &&
                                texture->GetFormat().surfaceFormat != ESurfaceFormat::D24S8;
        shader_.SetSamplerFilterFlags(stage, isEligible,
            isEligible &&
                (texture->GetMipCount() == 1 || Get(stage, D3DTSS_MIPFILTER) == D3DDDITEXF_NONE));
    }

    void ApplyTextureTransform(uint32_t stage) {
        const uint32_t flags = Get(stage, D3DTSS_TEXTURETRANSFORMFLAGS);
        const uint32_t count = flags & ~D3DTTFF_PROJECTED;
        shader_.SetTextureTransform(
            stage, flags & D3DTTFF_PROJECTED, count <= 4 ? (1u << count) - 1 : 0);
    }

    // Several stages may share a set of coordinates, and a set that none reads must not go on
    // wrapping: all sets are worked out together.
    void ApplyCylindricalWrap(uint32_t stages) {
        changes_.wrap = 0;
        CCoordinateWraps wraps{};
        for (const uint32_t stage : CEachBit(stages)) {
            const uint32_t set = Get(stage, D3DTSS_TEXCOORDINDEX) % kTextureStageCount;
            if (const uint32_t axes = context_.GetRenderState().Get(D3DRS_WRAP0 + set))
                wraps[set] |= axes & GetRepeatedAxes(stage);
        }
        if (!stages_.NoteWraps(wraps))
            return;
        for (uint32_t set = 0; set < wraps.size(); ++set) {
            processor_.SetTextureCoordinateWrap(
                set, wraps[set] & D3DWRAP_U, wraps[set] & D3DWRAP_V, wraps[set] & D3DWRAP_W);
        }
    }

    uint32_t GetRepeatedAxes(uint32_t stage) const {
        const auto repeated = [&](uint32_t address, uint32_t axis) {
            return Get(stage, address) == D3DTADDRESS_WRAP ? axis : 0;
        };
        return repeated(D3DTSS_ADDRESSU, D3DWRAP_U) | repeated(D3DTSS_ADDRESSV, D3DWRAP_V) |
               repeated(D3DTSS_ADDRESSW, D3DWRAP_W);
    }

    void SendBumpEnvironment(uint32_t stage) {
        if (shader_.GetVersion() >= D3DPS_VERSION(2, 0))
            return;
        const auto get = [&](uint32_t state) { return std::bit_cast<float>(Get(stage, state)); };
        shader_.SetBumpEnvMatrix(stage, get(D3DTSS_BUMPENVMAT00), get(D3DTSS_BUMPENVMAT01),
            get(D3DTSS_BUMPENVMAT10), get(D3DTSS_BUMPENVMAT11));
        shader_.SetBumpEnvLuminance(stage, get(D3DTSS_BUMPENVLSCALE), get(D3DTSS_BUMPENVLOFFSET));
    }

    LH_D3DCONTEXT& context_;
    Dovr3D::CPublicStateProcessor& processor_;
    CTextureStages& stages_;
    STextureChanges& changes_;
    CSamplerStateManager& samplers_;
    D3DPIXELSHADER& shader_;
};

} // namespace

uint32_t GetLastSampledLevel(const D3DRESOURCE& texture, bool hasSmallCubeLevels) {
    uint32_t last = texture.GetMipCount() - 1;
    if (hasSmallCubeLevels || texture.GetKind() != EResourceKind::Cube)
        return last;
    const SFormat& format = texture.GetFormat();
    while (last && format.IsBlockCompressed() &&
           texture.GetFirstSubresource().GetWidth() >> last < format.GetUnitWidth())
        --last;
    return last;
}

bool ValidateDrawState(LH_D3DCONTEXT& context) {
    return CDrawValidation(context).Run();
}

} // namespace D3d
