#include "media/hw/common/sampler_state.h"

#include <algorithm>
#include <array>

#include "commands/vorn6_indirect_state.h"
#include "commands/vorn7_indirect_state.h"
#include "services/platform_descriptor.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;

constexpr uint32_t kScalerOfVorn7[] = {0x20000000, 0, 0x801, 0x72100000};
constexpr uint32_t kScalerOfVorn6[] = {0x28000000, 0, 0x81, 0x72100000, 0, 0x1A100C04, 0x627FA028,
    0x002C4058, 0x20200300, 0x586C643A, 0xE0A0EC8C, 0x740000CE, 0x09436800, 0xBA00F1FD, 0x8200, 0};

constexpr Flag kDetailMode2{0, 28};
constexpr Field<> kDetailGain{3, 19, 14};
constexpr Flag kBypassesDetailOfVorn7_5{3, 30};
constexpr uint32_t kStrongest = 63;

// What counts as a weak and as a strong edge for the detail filter, and how much it sharpens beside
// edges, usually and at strong ones. The values are those of the other generations. The places are
// inferred: with eight bits for noise below the weights they fill what the strength leaves free.
constexpr std::pair<Field<>, uint32_t> kDetailTuningOfVorn7_5[] = {
    {{0, 11, 6}, 1}, {{0, 17, 12}, 8}, {{2, 10, 8}, 1}, {{2, 13, 11}, 2}, {{2, 16, 14}, 7}};

// Up to the usual strength a coefficient grows to `usual`, and from there to `largest`.
uint32_t GetCoefficient(uint32_t strength, float usual, float largest) {
    constexpr uint32_t kUsual = 44;
    const float value =
        strength > kUsual ? (strength - kUsual) * (largest - usual) / (kStrongest - kUsual) + usual
                          : strength * usual / kUsual;
    return value + 0.5f;
}

void SetEach(V6HDL::Record<16>& state, uint32_t word, std::initializer_list<uint32_t> lowBits,
    uint32_t width, uint32_t value) {
    for (const uint32_t low : lowBits)
        state.Set(Field<>{word, low + width - 1, low}, value);
}

uint32_t GetNearCoefficient(uint32_t strength) {
    return GetCoefficient(strength, 5, 16);
}

uint32_t GetFarCoefficient(uint32_t strength) {
    return GetCoefficient(strength, 7, 31);
}

} // namespace

SamplerState GetDefaultSamplerState(uint32_t generation) {
    SamplerState state;
    std::ranges::copy(generation >= Dovr3D::kGeneration7
                          ? std::array<uint32_t, 4>{0xA0024000, 0x02, 0, 0x0007E092}
                          : std::array<uint32_t, 4>{0xA0024001, 0x92, 0, 0x2407E000},
        state.words);
    return state;
}

SamplerState EncodeSampler(uint32_t generation, const SPlainSampler& sampler) {
    SamplerState state = GetDefaultSamplerState(generation);
    const auto& modes = generation >= Dovr3D::kGeneration7
                            ? V6HDL::Vorn7::SamplerFields::kAddressModes
                            : V6HDL::Vorn6::SamplerFields::kAddressModes;
    state.Set(SamplerState::kIsOff, false);
    state.Set(SamplerState::kMinifyFilter, sampler.minFilter);
    state.Set(SamplerState::kMagnifyFilter, sampler.magFilter);
    state.Set(modes[0], sampler.u);
    state.Set(modes[1], sampler.v);
    state.Set(modes[2], sampler.w);
    return state;
}

ScalerSamplerState::ScalerSamplerState(uint32_t generation) {
    if (generation == Dovr3D::kGeneration7) {
        std::ranges::copy(kScalerOfVorn7, words);
    } else if (generation < Dovr3D::kGeneration7) {
        std::ranges::copy(kScalerOfVorn6, words);
    } else {
        Set(kBypassesDetailOfVorn7_5, true);
        for (const auto& [place, value] : kDetailTuningOfVorn7_5)
            Set(place, value);
    }
}

ScalerSamplerState::ScalerSamplerState(
    uint32_t generation, bool mapsSharpness, const SScalerSampler& parameters)
    : ScalerSamplerState(generation) {
    if (generation < Dovr3D::kGeneration7)
        Set(kBypassesScaler, !parameters.isFiltered);
    if (parameters.sharpness)
        SetSharpness(generation, mapsSharpness, parameters.sharpness);
}

uint32_t ScalerSamplerState::GetSize(uint32_t generation) {
    return generation == Dovr3D::kGeneration7 ? sizeof kScalerOfVorn7 : kBytes;
}

// Every generation's setting switches the detail filter on, too.
void ScalerSamplerState::SetSharpness(uint32_t generation, bool isMapped, uint32_t strength) {
    strength = std::min(strength, kStrongest);
    switch (generation) {
    case Dovr3D::kGeneration7_5:
        Set(Field<>{0, 5, 0}, strength);
        SetEach(*this, 0, {18, 23}, 5, GetNearCoefficient(strength));
        SetEach(*this, 2, {17, 22, 27}, 5, GetFarCoefficient(strength));
        return Set(kBypassesDetailOfVorn7_5, false);
    case Dovr3D::kGeneration7:
        return SetDetailStrengthSplit(strength);
    case Dovr3D::kGeneration6:
        return isMapped ? SetDetailStrengthWithEdge(strength) : SetDetailStrengthMode2(strength);
    default:
        return SetDetailStrengthWithEdge(strength);
    }
}

void ScalerSamplerState::SetDetailStrength(uint32_t strength) {
    Set(kBypassesDetail, false);
    SetEach(*this, 3, {0, 6}, 5, GetNearCoefficient(strength));
    SetEach(*this, 4, {14, 20, 26}, 5, GetFarCoefficient(strength));
}

void ScalerSamplerState::SetDetailStrengthWithEdge(uint32_t strength) {
    SetDetailStrength(strength);
    Set(kDetailMode2, false);
    SetEach(*this, 4, {3, 8}, 4, GetCoefficient(strength, 3, 15));
}

void ScalerSamplerState::SetDetailStrengthMode2(uint32_t strength) {
    SetDetailStrength(strength);
    Set(kDetailMode2, true);
    Set(kDetailGain, strength);
}

void ScalerSamplerState::SetDetailStrengthSplit(uint32_t strength) {
    Set(kBypassesDetail, false);
    Set(kDetailGain, strength);
    SetEach(*this, 3, {0, 6}, 5, GetNearCoefficient(strength));
    SetEach(*this, 2, {16, 21, 26}, 5, GetFarCoefficient(strength));
}

} // namespace Media
