// The texture-stage and sampler states of a device, and the textures that are bound.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "containers/allocator.h"
#include "containers/object.h"
#include "d3d9/state/textures/sampler_numbers.h"
#include "d3d9/state/textures/texture_palette.h"
#include "platform/d3d_states.h"

namespace D3d {

class D3DRESOURCE;
class LH_D3DCONTEXT;

// What the next draw has to catch up on, each a mask of samplers.
struct STextureChanges {
    uint32_t fixedFunction = kAllSamplers; // the fixed-function shader must be generated anew
    uint32_t wrap = kAllSamplers;
    uint32_t filter = kAllSamplers; // with the range of levels
    uint32_t bumpEnvironment = kAllSamplers;
    uint32_t binding = kAllSamplers;
    uint32_t transform = kAllSamplers;
};

// For each set of coordinates, the D3DWRAP axes along which interpolation takes the shorter way.
using CCoordinateWraps = std::array<uint8_t, 8>;

// Keeps the texture-stage and sampler states, hands each to whoever uses it and notes what must
// wait for the draw; that work is ValidateDrawState's. The stages hold no reference to a texture:
// its destruction unbinds it.
class CTextureStages : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kStateCount = 35;
    static constexpr uint32_t kNoSampler = ~0u;

    explicit CTextureStages(LH_D3DCONTEXT& context);

    // The sampler that the runtime means by a stage number, or kNoSampler.
    uint32_t FindSampler(uint32_t stage) const;
    // How many samplers there are. Without vertex textures, these are only the samplers of the
    // pixel stages.
    uint32_t GetSamplerCount() const { return samplerCount_; }

    // SetTextureStageState and SetTexture ignore samplers and states that don't exist.
    void SetTextureStageState(uint32_t sampler, uint32_t state, uint32_t value);
    void SetTexture(uint32_t sampler, D3DRESOURCE* texture);

    uint32_t Get(uint32_t sampler, uint32_t state) const { return states_[sampler][state]; }
    D3DRESOURCE* GetTexture(uint32_t sampler) const { return textures_[sampler]; }

    // The textures that the draws since the last change of textures have read; some are null.
    const std::array<D3DRESOURCE*, kTotalSamplerCount>& GetValidatedTextures() const {
        return validatedTextures_;
    }
    void NoteValidated(uint32_t sampler) { validatedTextures_[sampler] = textures_[sampler]; }
    // False when the state processor has these wraps already.
    bool NoteWraps(const CCoordinateWraps& wraps) { return std::exchange(wraps_, wraps) != wraps; }

    // Called when the resource is about to go.
    void UnbindResource(const D3DRESOURCE& resource);
    // Called when the resource's views or its allocation have changed: the next draw binds it anew.
    void RebindResource(const D3DRESOURCE& resource);

    STextureChanges& GetChanges() { return changes_; }
    CTexturePalettes& GetPalettes() { return palettes_; }

private:
    void Route(uint32_t sampler, uint32_t state, uint32_t value);
    void NoteChange(uint32_t sampler, uint32_t state);

    LH_D3DCONTEXT& context_;
    const uint32_t samplerCount_;
    std::array<std::array<uint32_t, kStateCount>, kTotalSamplerCount> states_{};
    std::array<D3DRESOURCE*, kTotalSamplerCount> textures_{};
    std::array<D3DRESOURCE*, kTotalSamplerCount> validatedTextures_{};
    CCoordinateWraps wraps_{};
    STextureChanges changes_;
    CTexturePalettes palettes_;
};

} // namespace D3d
