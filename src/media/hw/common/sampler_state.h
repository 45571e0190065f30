// The states of the media samplers: the ordinary one, and the adaptive scaler with its table of
// taps and its detail filter.
#pragma once

#include <cstdint>

#include "commands/indirect_state.h"

namespace Media {

using V6HDL::ESamplerAddressing;
using V6HDL::ESamplerFilter;
using V6HDL::SamplerState;

struct SPlainSampler {
    ESamplerFilter minFilter = ESamplerFilter::Linear;
    ESamplerFilter magFilter = ESamplerFilter::Linear;
    ESamplerAddressing u = ESamplerAddressing::Clamp;
    ESamplerAddressing v = ESamplerAddressing::Clamp;
    ESamplerAddressing w = ESamplerAddressing::Clamp;
};

// Bilinear and clamped, but switched off.
SamplerState GetDefaultSamplerState(uint32_t generation);
SamplerState EncodeSampler(uint32_t generation, const SPlainSampler& sampler);

struct SScalerSampler {
    bool isFiltered = true; // a picture in its own size need not be, unless its chroma is widened
    uint32_t sharpness = 0; // up to 63
};

// This state takes the place of four samplers; on generation 7 of one.
struct ScalerSamplerState : V6HDL::Record<16> {
    static constexpr V6HDL::Flag kBypassesScaler{0, 31}; // before generation 7
    static constexpr V6HDL::Flag kBypassesDetail{0, 29};
    static constexpr V6HDL::Offset kTable{1, 31, 5};

    explicit ScalerSamplerState(uint32_t generation);
    // `mapsSharpness`: the adapter's flag, which counts on generation 6 alone.
    ScalerSamplerState(uint32_t generation, bool mapsSharpness, const SScalerSampler& parameters);
    static uint32_t GetSize(uint32_t generation);

private:
    void SetSharpness(uint32_t generation, bool isMapped, uint32_t strength);
    void SetDetailStrength(uint32_t strength);
    void SetDetailStrengthWithEdge(uint32_t strength);
    void SetDetailStrengthMode2(uint32_t strength);
    void SetDetailStrengthSplit(uint32_t strength);
};

// The adaptive scaler's table. Taps count in 1/64.
struct AvsState {
    static constexpr uint32_t kPhaseCount = 17;
    static constexpr uint32_t kAdaptiveY = 1 << 21;
    static constexpr uint32_t kAdaptiveX = 1 << 22;

    struct SPhase {
        int8_t horizontalLuma[8];
        int8_t verticalLuma[8];
        // The four chroma taps are those from 2 to 5.
        int8_t horizontalChroma[8];
        int8_t verticalChroma[8];
    };

    SPhase phases[kPhaseCount] = {};
    uint8_t transitionAreas = 0x45; // of eight pixels in bits 2:0, of four in bits 6:4
    uint8_t largestDerivativeOfEight = 20;
    uint8_t largestDerivativeOfFour = 7;
    uint8_t adaptiveValue = 255;
    uint32_t control = kAdaptiveX | kAdaptiveY;
};
static_assert(sizeof(AvsState) == 552);

} // namespace Media
