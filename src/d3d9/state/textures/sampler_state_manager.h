// The samplers' states, and the hardware layer's objects that stand for them.
#pragma once

#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/lru_hash_table.h"
#include "d3d9/state/textures/sampler_numbers.h"
#include "platform/d3d_states.h"
#include "platform/d3dddi_types.h"

namespace Dovr3D {
class CSamplerState;
}

namespace D3d {

class LH_D3DCONTEXT;

// The state of a sampler in Direct3D's terms. It is the key of a cache, so every byte counts.
struct SSamplerState {
    static constexpr uint32_t kNoComparison = 1;
    static constexpr uint32_t kShadowComparison = 2;

    uint32_t addressU = D3DTADDRESS_WRAP;
    uint32_t addressV = D3DTADDRESS_WRAP;
    uint32_t addressW = D3DTADDRESS_WRAP;
    D3DCOLOR borderColor = 0; // as the texture's format needs it
    uint32_t magFilter = D3DDDITEXF_POINT;
    uint32_t minFilter = D3DDDITEXF_POINT;
    uint32_t mipFilter = D3DDDITEXF_NONE;
    float lastLevel = 0;
    float firstLevel = 0;
    float lodBias = 0;
    uint32_t maxAnisotropy = 1;
    bool isSrgb = false; // never, as the views convert
    bool isYuv = false;
    bool hasColorKey = false;
    uint8_t unused = 0;
    uint32_t colorKeyMode = 0; // an EColorKeyMode
    uint32_t colorKeyIndex = 0;
    uint32_t compareMode = kNoComparison;
};
static_assert(sizeof(SSamplerState) == 60);

// Keeps a record for each sampler and binds those that changed. The hardware layer's objects for
// the states used last stay in a cache, which holds one reference to each.
class CSamplerStateManager : public Ktl::CObject<CAllocator> {
public:
    explicit CSamplerStateManager(LH_D3DCONTEXT& context);
    ~CSamplerStateManager() override;
    // False when there was no memory for the cache.
    bool HasCache() const { return cache_.GetCapacity() != 0; }

    // Takes the states that don't depend on the texture, and ignores all others.
    void SetSamplerStageState(uint32_t sampler, uint32_t state, uint32_t value);

    template <class Value>
    void Set(uint32_t sampler, Value SSamplerState::*field, std::type_identity_t<Value> value) {
        if (states_[sampler].*field == value)
            return;
        states_[sampler].*field = value;
        changed_ |= 1u << sampler;
    }

    // Whether the sampler is to fetch four texels instead of filtering them.
    bool GetFetch4(uint32_t sampler) const { return fetchesFour_ >> sampler & 1; }

    // Binds the changed states of `samplers`. False when an object could not be made; the next call
    // tries again.
    bool FlushSamplerStates(uint32_t samplers) {
        return !(changed_ & samplers) || BindChanged(samplers);
    }

private:
    static constexpr int32_t kCacheSize = 256;
    static constexpr uint32_t kBucketSize = 4;

    bool BindChanged(uint32_t samplers);
    uint32_t NormalizeFilter(uint32_t filter) const;
    Dovr3D::CSamplerState* GetSamplerStateHandle(uint32_t sampler);

    LH_D3DCONTEXT& context_;
    std::array<SSamplerState, kTotalSamplerCount> states_;
    uint32_t changed_ = kAllSamplers;
    uint32_t fetchesFour_ = 0;
    Ktl::CLruHashTable<SSamplerState, Dovr3D::CSamplerState*, CAllocator> cache_{
        kCacheSize, kBucketSize};
};

} // namespace D3d
