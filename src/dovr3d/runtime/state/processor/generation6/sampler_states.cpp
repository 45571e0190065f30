// Samplers and their border colours as generation 6 reads them.
#include <cstring>

#include "commands/vorn6_indirect_state.h"
#include "dovr3d/runtime/state/processor/generation6/vorn6_0_state_processor.h"
#include "dovr3d/runtime/state/processor/sampler_encoding.h"

namespace Dovr3D {

using V6HDL::Vorn6::BorderColor;
using V6HDL::Vorn6::SamplerFields;

V6HDL::SamplerState CVorn6_0StateProcessor::EncodeSamplerState(
    const SSamplerDescription& sampler) const {
    V6HDL::SamplerState state = V6HDL::Vorn6::kDefaultSampler;
    EncodeSampler<SamplerFields>(sampler, limits_.lastMipLevel, state);
    state.Set(SamplerFields::kFiltersDiffer, sampler.minFilter != sampler.magFilter);
    return state;
}

uint32_t CVorn6_0StateProcessor::GetBorderColorSize() const {
    return sizeof(BorderColor);
}

void CVorn6_0StateProcessor::ConvertBorderColor(const float (&color)[4], void* out) const {
    BorderColor border;
    for (uint32_t channel = 0; channel < std::size(color); ++channel) {
        const float value = color[channel];
        border.unorm8[channel] = FloatToUnorm8(value);
        border.float32[channel] = value;
        border.float16[channel] = FloatToHalf(value);
        border.unorm16[channel] = FloatToUnorm16(value);
        border.snorm16[channel] = FloatToSnorm16(value);
        border.snorm8[channel] = FloatToSnorm8(value);
    }
    std::memcpy(out, &border, sizeof border);
}

} // namespace Dovr3D
