// Samplers and their border colours as generation 7 reads them.
#include <algorithm>

#include "commands/vorn7_indirect_state.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/runtime/state/processor/sampler_encoding.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using V6HDL::Vorn7::BorderColor;
using V6HDL::Vorn7::SamplerFields;

V6HDL::SamplerState CVorn7StateProcessor::EncodeSamplerState(
    const SSamplerDescription& sampler) const {
    // Starting from the default gives every field that is not encoded below a defined value.
    V6HDL::SamplerState state = V6HDL::Vorn7::kDefaultSampler;
    // The filters are replaced in a copy, as the caller's description is const. Each filter is
    // judged by itself: with a maximum of 1, an anisotropic minFilter becomes linear while a point
    // magFilter stays as it is.
    SSamplerDescription filtered = sampler;
    // The hardware's least anisotropy is 2, so a maximum of 1 becomes a linear filter.
    for (EFilter* filter : {&filtered.magFilter, &filtered.minFilter})
        if (*filter == EFilter::Anisotropic && sampler.maxAnisotropy == 1)
            *filter = EFilter::Linear;
    EncodeSampler<SamplerFields>(filtered, limits_.lastMipLevel, state);
    if (adapter_.IsSet(EAdapterFlag::EllipticAnisotropyOnlyWhenUsed)) {
        state.Set(SamplerFields::kEllipticAnisotropy,
            sampler.minFilter == EFilter::Anisotropic || sampler.magFilter == EFilter::Anisotropic);
    }
    return state;
}

uint32_t CVorn7StateProcessor::GetBorderColorSize() const {
    return sizeof(BorderColor);
}

// Writes four bytes, one for each component in the order given. FloatToUnorm8 maps 1.0 to 255 and
// 0.0 to 0, so out needs room for at least four bytes.
void CVorn7StateProcessor::ConvertBorderColor(const float (&color)[4], void* out) const {
    std::ranges::transform(color, static_cast<uint8_t*>(out), FloatToUnorm8);
}

} // namespace Dovr3D
