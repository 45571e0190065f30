#include "d3d9/state/textures/texture_stages.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/resources/resource.h"
#include "d3d9/shaders/pixel/fixed_function_shader.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/state/textures/sampler_state_manager.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {
namespace {

constexpr uint32_t kLargestTransform = 4;

// The number of a coordinate set. The upper half of the state says how the runtime generates the
// coordinates.
uint32_t GetCoordinateSet(uint32_t texCoordIndex) {
    return texCoordIndex & 0xFFFF;
}

// All that the fixed-function shader asks of a stage's texture.
struct STextureTraits {
    bool isUsable;
    bool hasAlpha;

    explicit STextureTraits(const D3DRESOURCE* texture)
        : isUsable(texture && !texture->IsInSystemMemory()),
          hasAlpha(texture && texture->GetFormat().HasAlpha()) {}
    bool operator==(const STextureTraits&) const = default;
};

} // namespace

CTextureStages::CTextureStages(LH_D3DCONTEXT& context)
    : context_(context), samplerCount_(context.GetFeatures().vertexShader30 ? kTotalSamplerCount
                                                                            : kPixelSamplerCount) {
    for (auto& states : states_)
        states[D3DTSS_RESULTARG] = D3DTA_CURRENT;
}

uint32_t CTextureStages::FindSampler(uint32_t stage) const {
    if (stage < kPixelSamplerCount)
        return stage;
    const uint32_t slot = stage - D3DVERTEXTEXTURESAMPLER0;
    return slot < samplerCount_ - kPixelSamplerCount ? kPixelSamplerCount + slot : kNoSampler;
}

void CTextureStages::SetTextureStageState(uint32_t sampler, uint32_t state, uint32_t value) {
    if (sampler >= samplerCount_ || state >= kStateCount)
        return;
    Route(sampler, state, value);
    if (state == D3DTSS_TEXCOORDINDEX && GetCoordinateSet(value) >= kTextureStageCount)
        value = 0;
    if (std::exchange(states_[sampler][state], value) != value)
        NoteChange(sampler, state);
}

void CTextureStages::Route(uint32_t sampler, uint32_t state, uint32_t value) {
    D3DRESOURCE* texture = textures_[sampler];
    DX7PIXELSHADER& fixedFunction = *context_.GetShaders().GetFixedFunctionShader();
    switch (state) {
    case D3DTSS_TEXTUREMAP:
        // This state is an old way to set a texture. Its 32 bits cannot name a resource, but 0
        // still says that there is none.
        if (value == 0)
            SetTexture(sampler, nullptr);
        break;
    case D3DTSS_TEXCOORDINDEX:
        if (IsPixelSampler(sampler)) {
            context_.GetStateProcessor().SetTextureCoordinateIndex(
                sampler, GetCoordinateSet(value));
        }
        break;
    case D3DTSS_ADDRESS:
        SetTextureStageState(sampler, D3DTSS_ADDRESSU, value);
        SetTextureStageState(sampler, D3DTSS_ADDRESSV, value);
        break;
    case D3DTSS_TEXTURETRANSFORMFLAGS:
        if ((value & ~D3DTTFF_PROJECTED) <= kLargestTransform)
            fixedFunction.SetStageState(sampler, state, value);
        break;
    case D3DTSS_TEXTURECOLORKEYVAL:
        if (texture) {
            texture->SetColorKey(value);
            RebindResource(*texture);
        }
        break;
    case D3DTSS_DISABLETEXTURECOLORKEY: // until the texture gets another key
        if (texture && value) {
            texture->EnableColorKey(false);
            RebindResource(*texture);
        }
        break;
    default:
        // The fixed-function shader and the samplers each take the states that are their own.
        fixedFunction.SetStageState(sampler, state, value);
        context_.GetSamplers().SetSamplerStageState(sampler, state, value);
    }
}

void CTextureStages::NoteChange(uint32_t sampler, uint32_t state) {
    const uint32_t bit = 1u << sampler;
    switch (state) {
    case D3DTSS_TEXTURETRANSFORMFLAGS:
        changes_.transform |= bit;
        [[fallthrough]];
    case D3DTSS_COLOROP:
    case D3DTSS_COLORARG0:
    case D3DTSS_COLORARG1:
    case D3DTSS_COLORARG2:
    case D3DTSS_ALPHAOP:
    case D3DTSS_ALPHAARG0:
    case D3DTSS_ALPHAARG1:
    case D3DTSS_ALPHAARG2:
    case D3DTSS_RESULTARG:
        changes_.fixedFunction |= bit;
        break;
    case D3DTSS_BUMPENVMAT00:
    case D3DTSS_BUMPENVMAT01:
    case D3DTSS_BUMPENVMAT10:
    case D3DTSS_BUMPENVMAT11:
    case D3DTSS_BUMPENVLSCALE:
    case D3DTSS_BUMPENVLOFFSET:
        changes_.bumpEnvironment |= bit;
        break;
    case D3DTSS_TEXCOORDINDEX:
    case D3DTSS_ADDRESSU:
    case D3DTSS_ADDRESSV:
    case D3DTSS_ADDRESSW:
        changes_.wrap |= bit;
        break;
    case D3DTSS_MAGFILTER:
    case D3DTSS_MINFILTER:
    case D3DTSS_MIPFILTER:
    case D3DTSS_MIPMAPLODBIAS:
    case D3DTSS_MAXMIPLEVEL:
        changes_.filter |= bit;
        break;
    case D3DTSS_BORDERCOLOR:
    case D3DTSS_SRGBTEXTURE:
        changes_.binding |= bit;
        break;
    }
}

void CTextureStages::SetTexture(uint32_t sampler, D3DRESOURCE* texture) {
    if (sampler >= samplerCount_ || texture == textures_[sampler])
        return;
    const STextureTraits before(std::exchange(textures_[sampler], texture));
    const STextureTraits now(texture);
    changes_.binding |= 1u << sampler;
    if (sampler < kTextureStageCount && now != before) {
        context_.GetShaders().GetFixedFunctionShader()->SetStageTexture(
            sampler, now.isUsable, now.hasAlpha);
        changes_.fixedFunction |= 1u << sampler;
    }
}

void CTextureStages::UnbindResource(const D3DRESOURCE& resource) {
    for (uint32_t sampler = 0; sampler < samplerCount_; ++sampler) {
        if (textures_[sampler] == &resource)
            SetTexture(sampler, nullptr);
        if (validatedTextures_[sampler] == &resource) {
            validatedTextures_[sampler] = nullptr;
            changes_.binding |= 1u << sampler;
        }
    }
}

void CTextureStages::RebindResource(const D3DRESOURCE& resource) {
    for (uint32_t sampler = 0; sampler < samplerCount_; ++sampler) {
        if (textures_[sampler] == &resource)
            changes_.binding |= 1u << sampler;
    }
}

} // namespace D3d
