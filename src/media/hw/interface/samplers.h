// The samplers of a descriptor, as the hardware interface's clients ask for them.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <variant>

#include "media/hw/common/denoise_state.h"
#include "media/hw/common/sampler_state.h"
#include "media/hw/common/state_heap.h"

namespace Media {

struct SDndiSampler {
    SDndiParameters parameters{};
    bool walksBlocks = false;
    uint32_t walkedColumns = 0;
    // Generation 7: the bits of the sampler state that lie above the step of the motion history.
    uint32_t historyOptions = 0;
};

// The search path and the costs by which the sampler searches for motion.
struct SSearchSampler {
    std::array<uint8_t, 112> path{}; // the steps of the path, four bits each
    uint8_t modeCosts[4][10] = {};
    uint8_t vectorCosts[4][8] = {};
};

// The scaler's sampler of a client that brings all its values, on generation 6.
struct SCustomScalerSampler {
    bool bypassesScaler = false;
    bool bypassesDetail = false;
    uint8_t noiseEstimate = 0;
    uint8_t strongEdgeThreshold = 0;
    uint8_t weakEdgeThreshold = 0;
    uint8_t strongEdgeWeight = 0;
    uint8_t regularWeight = 0;
    uint8_t nonEdgeWeight = 0;
    uint32_t scaler = 0;
    const AvsState* table = nullptr;
};

// std::monostate stands for a sampler that is left as it is.
using SamplerParameters = std::variant<std::monostate, SPlainSampler, SScalerSampler, SDndiSampler,
    const SSearchSampler*, SCustomScalerSampler>;

// Writes a sampler into the heap's current media state. A kind that the generation lacks writes
// nothing. E_FAIL for a state that reaches beyond the descriptor's samplers.
HRESULT SetSamplerState(CStateHeap& heap, const CMediaDevice& device, uint32_t descriptor,
    uint32_t sampler, const SamplerParameters& parameters);

} // namespace Media
