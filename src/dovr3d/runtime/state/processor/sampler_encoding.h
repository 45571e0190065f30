// The fields of a sampler state that mean the same on every generation.
#pragma once

#include <cstdint>

#include "commands/indirect_state.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/state/processor/generation_limits.h"
#include "dovr3d/runtime/state/processor/number_conversions.h"

namespace Dovr3D {

// Encodes filters, base level, anisotropy and colour key.
void EncodeSamplerFilters(
    const SSamplerDescription& sampler, uint32_t lastMipLevel, V6HDL::SamplerState& state);
V6HDL::ESamplerAddressing GetHardwareAddressMode(EAddressMode mode);

// Encodes the other fields as well; `Fields` says where the generation has them. A value outside
// its range leaves its field as it is.
template <typename Fields>
void EncodeSampler(
    const SSamplerDescription& sampler, uint32_t lastMipLevel, V6HDL::SamplerState& state) {
    EncodeSamplerFilters(sampler, lastMipLevel, state);
    const auto setLod = [&](auto field, float value, SRange<float> range) {
        if (range.Contains(value))
            state.Set(field, FloatToFixed(value, Fields::kLodFractionBits));
    };
    const SRange<float> levels{0, static_cast<float>(lastMipLevel)};
    setLod(Fields::kLodBias, sampler.lodBias, kLodBiasRange);
    setLod(Fields::kLeastLod, sampler.lodMin, levels);
    setLod(Fields::kGreatestLod, sampler.lodMax, levels);
    state.Set(Fields::kCompareFunction, sampler.compareFunction);
    state.Set(Fields::kCubeControl, sampler.cubeControl);
    state.Set(Fields::kAddressModes[0], GetHardwareAddressMode(sampler.addressU));
    state.Set(Fields::kAddressModes[1], GetHardwareAddressMode(sampler.addressV));
    state.Set(Fields::kAddressModes[2], GetHardwareAddressMode(sampler.addressW));
}

} // namespace Dovr3D
