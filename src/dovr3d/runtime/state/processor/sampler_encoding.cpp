#include "dovr3d/runtime/state/processor/sampler_encoding.h"

namespace Dovr3D {
namespace {

using V6HDL::ESamplerAddressing;
using V6HDL::ESamplerFilter;
using V6HDL::SamplerState;

// The code of the value, or the table's first code for a value past the table.
template <typename Code, size_t Count, typename Enum>
Code Look(const Code (&codes)[Count], Enum value) {
    const auto index = static_cast<uint32_t>(value);
    return codes[index < Count ? index : 0];
}

constexpr ESamplerFilter kFilters[] = {ESamplerFilter::Nearest, ESamplerFilter::Linear,
    ESamplerFilter::Anisotropic, ESamplerFilter::Nearest, ESamplerFilter::Nearest,
    ESamplerFilter::Monochrome};
constexpr uint32_t kMipFilters[] = {0, 1, 3};
constexpr ESamplerAddressing kAddressModes[] = {ESamplerAddressing::Wrap,
    ESamplerAddressing::Mirror, ESamplerAddressing::Clamp, ESamplerAddressing::Border,
    ESamplerAddressing::MirrorOnce};

} // namespace

ESamplerAddressing GetHardwareAddressMode(EAddressMode mode) {
    return Look(kAddressModes, mode);
}

void EncodeSamplerFilters(
    const SSamplerDescription& sampler, uint32_t lastMipLevel, SamplerState& state) {
    state.Set(SamplerState::kIsOff, false);
    state.Set(SamplerState::kMagnifyFilter, Look(kFilters, sampler.magFilter));
    state.Set(SamplerState::kMinifyFilter, Look(kFilters, sampler.minFilter));
    state.Set(SamplerState::kMipFilter, Look(kMipFilters, sampler.mipFilter));
    for (const V6HDL::Flag flag : SamplerState::kRoundMagnified)
        state.Set(flag, sampler.magFilter != EFilter::Point);
    for (const V6HDL::Flag flag : SamplerState::kRoundMinified)
        state.Set(flag, sampler.minFilter != EFilter::Point);
    if (sampler.baseMipLevel <= lastMipLevel)
        state.Set(SamplerState::kBaseLevel, sampler.baseMipLevel);
    // The field for the anisotropy counts in steps of two, from an anisotropy of two on.
    if (SRange<uint32_t>{1, 16}.Contains(sampler.maxAnisotropy))
        state.Set(SamplerState::kAnisotropy, (sampler.maxAnisotropy - 1) / 2);
    state.Set(SamplerState::kColorKey, sampler.colorKeyEnable);
    state.Set(SamplerState::kColorKeyNumber, sampler.colorKeyIndex);
    state.Set(SamplerState::kColorKeyMode, sampler.colorKeyMode == EColorKeyMode::Transparent);
}

} // namespace Dovr3D
