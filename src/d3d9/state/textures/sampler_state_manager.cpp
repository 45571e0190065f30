#include "d3d9/state/textures/sampler_state_manager.h"

#include <algorithm>
#include <bit>

#include "d3d9/device/adapter/control_panel_settings.h"
#include "d3d9/device/context/device_context.h"
#include "d3d9/state/render/render_state_conversions.h"
#include "d3d9/state/textures/sampler_stage.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "services/each_bit.h"

namespace D3d {
namespace {

// Values that applications give in place of a level-of-detail bias, to switch the fetch of four
// texels on and off.
constexpr uint32_t kFetch4Marker = FourCc("GET4");
constexpr uint32_t kFetch1Marker = FourCc("GET1");
// Biases that the hardware cannot tell apart share a sampler object.
constexpr float kBiasSteps = 256.0f;

static_assert(SSamplerState::kShadowComparison == Dovr3D::SSamplerDescription::kShadowComparison);

uint32_t NormalizeAddress(uint32_t mode) {
    return std::clamp<uint32_t>(mode, D3DTADDRESS_WRAP, D3DTADDRESS_MIRRORONCE);
}

Dovr3D::EAddressMode ConvertAddress(uint32_t mode) {
    return Dovr3D::EAddressMode(mode - D3DTADDRESS_WRAP);
}

Dovr3D::EFilter ConvertFilter(uint32_t filter) {
    using enum Dovr3D::EFilter;
    constexpr Dovr3D::EFilter kFilters[] = {
        Point, Point, Linear, Anisotropic, Point, Point, Pyramidal, Gaussian};
    return kFilters[filter];
}

Dovr3D::SSamplerDescription Describe(const SSamplerState& state, float lodBias) {
    Dovr3D::SSamplerDescription description;
    description.addressU = ConvertAddress(state.addressU);
    description.addressV = ConvertAddress(state.addressV);
    description.addressW = ConvertAddress(state.addressW);
    description.magFilter = ConvertFilter(state.magFilter);
    description.minFilter = ConvertFilter(state.minFilter);
    description.mipFilter = state.mipFilter == D3DDDITEXF_POINT    ? Dovr3D::EMipFilter::Point
                            : state.mipFilter == D3DDDITEXF_LINEAR ? Dovr3D::EMipFilter::Linear
                                                                   : Dovr3D::EMipFilter::None;
    description.lodMin = state.firstLevel;
    description.lodMax = state.lastLevel;
    description.lodBias = lodBias;
    description.maxAnisotropy = state.maxAnisotropy;
    std::ranges::copy(ConvertColor(state.borderColor), description.borderColor);
    description.compareFunction = state.compareMode;
    description.colorKeyEnable = state.hasColorKey;
    description.colorKeyIndex = state.colorKeyIndex;
    description.colorKeyMode = Dovr3D::EColorKeyMode(state.colorKeyMode);
    description.isSrgb = state.isSrgb;
    description.isYuv = state.isYuv;
    return description;
}

} // namespace

CSamplerStateManager::CSamplerStateManager(LH_D3DCONTEXT& context) : context_(context) {}

CSamplerStateManager::~CSamplerStateManager() {
    Dovr3D::CSamplerState* object = nullptr;
    for (auto position = cache_.Begin(); cache_.Next(position, object);)
        context_.GetStateProcessor().DestroySamplerState(object);
}

uint32_t CSamplerStateManager::NormalizeFilter(uint32_t filter) const {
    const SAdapterFeatures& features = context_.GetFeatures();
    filter = std::min<uint32_t>(filter, D3DDDITEXF_GAUSSIANQUAD);
    const bool isMissing = (filter == D3DDDITEXF_GAUSSIANQUAD && !features.filterGaussQuad) ||
                           (filter == D3DDDITEXF_PYRAMIDALQUAD && !features.filterPyramidalQuad);
    return isMissing ? D3DDDITEXF_POINT : filter;
}

void CSamplerStateManager::SetSamplerStageState(uint32_t sampler, uint32_t state, uint32_t value) {
    switch (state) {
    case D3DTSS_ADDRESSU:
        return Set(sampler, &SSamplerState::addressU, NormalizeAddress(value));
    case D3DTSS_ADDRESSV:
        return Set(sampler, &SSamplerState::addressV, NormalizeAddress(value));
    case D3DTSS_ADDRESSW:
        return Set(sampler, &SSamplerState::addressW, NormalizeAddress(value));
    case D3DTSS_MAGFILTER:
        return Set(sampler, &SSamplerState::magFilter, NormalizeFilter(value));
    case D3DTSS_MINFILTER:
        return Set(sampler, &SSamplerState::minFilter, NormalizeFilter(value));
    case D3DTSS_MIPFILTER:
        return Set(
            sampler, &SSamplerState::mipFilter, std::min<uint32_t>(value, D3DDDITEXF_GAUSSIANQUAD));
    case D3DTSS_MAXANISOTROPY:
        return Set(sampler, &SSamplerState::maxAnisotropy, std::max(value, 1u));
    case D3DTSS_MIPMAPLODBIAS:
        fetchesFour_ &= ~(1u << sampler);
        if (value == kFetch4Marker)
            fetchesFour_ |= 1u << sampler;
        else if (value != kFetch1Marker)
            Set(sampler, &SSamplerState::lodBias, std::bit_cast<float>(value));
        return;
    }
}

bool CSamplerStateManager::BindChanged(uint32_t samplers) {
    for (const uint32_t sampler : CEachBit(changed_ & samplers)) {
        Dovr3D::CSamplerState* object = GetSamplerStateHandle(sampler);
        if (!object)
            return false;
        context_.GetStateProcessor().SetSamplerState(
            object, GetSamplerStage(sampler), GetSamplerSlot(sampler));
        changed_ &= ~(1u << sampler);
    }
    return true;
}

Dovr3D::CSamplerState* CSamplerStateManager::GetSamplerStateHandle(uint32_t sampler) {
    Dovr3D::CPublicStateProcessor& processor = context_.GetStateProcessor();
    SSamplerState key = states_[sampler];
    const float lodBias = processor.GetCapabilities().lodBias.Clamp(key.lodBias);
    key.lodBias = float(int32_t(lodBias * kBiasSteps));
    if (const uint32_t anisotropy = GetAnisotropyOverride())
        key.maxAnisotropy = anisotropy;

    Dovr3D::CSamplerState* object = nullptr;
    if (!cache_.Get(key, object)) {
        Dovr3D::CSamplerState* described = nullptr;
        Dovr3D::CSamplerState::Create(Describe(key, lodBias), described);
        object = described ? processor.CreateSamplerState(*described) : nullptr;
        Dovr3D::SafeRelease(described);
        if (!object)
            return nullptr;
    }
    // Adds the object, or notes that it was used last. An object that has to leave the cache lives
    // on while it is bound.
    SSamplerState evictedKey;
    Dovr3D::CSamplerState* evicted = nullptr;
    if (cache_.Add(key, object, evictedKey, evicted))
        Dovr3D::SafeRelease(evicted);
    return object;
}

} // namespace D3d
