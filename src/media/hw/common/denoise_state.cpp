#include "media/hw/common/denoise_state.h"

#include <algorithm>

#include "services/platform_descriptor.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;

constexpr uint32_t kTemplateOfVorn7[] = {
    0, 0x4000, 0x00950114, 0x407D1E96, 0x76156405, 0x326425AF, 0x10640280, 0x005064A5};
constexpr uint32_t kTemplateOfVorn6[] = {
    0, 0x4000, 0x00040114, 0x407D1E96, 0x76156405, 0x326425AF, 0x10640200, 0};

// From this level of denoising on, the previous frame takes part.
constexpr uint32_t kTemporalLevel = 12;

// Sets what the sampler and the enhancement engine share. The engine has it one word later.
template <size_t WordCount>
void SetShared(V6HDL::Record<WordCount>& state, uint32_t first, const SDndiParameters& parameters) {
    if (const SDenoiseParameters& luma = parameters.luma; parameters.denoises) {
        const bool hasHistory = !parameters.isFirstFrame;
        state.Set(Field<>{first, 7, 0}, luma.absoluteDifference);
        state.Set(Field<>{first, 11, 8}, luma.historyStep);
        state.Set(Field<>{first, 23, 16}, luma.largestHistory);
        state.Set(Field<>{first, 31, 24}, luma.staticDifference);
        state.Set(Field<>{first + 1, 7, 0}, luma.complexity);
        state.Set(Field<>{first + 1, 12, 8}, luma.movingPixels);
        state.Set(Field<>{first + 1, 21, 16}, hasHistory ? luma.lowTemporalDifference : 0);
        state.Set(Field<>{first + 1, 29, 24}, hasHistory ? luma.temporalDifference : 0);
        state.Set(Field<>{first + 2, 29, 24}, luma.level);
    }
    state.Set(Flag{first + 6, 3}, parameters.isTopFieldFirst);
    state.Set(Flag{first + 6, 6}, parameters.isProgressive);
    const uint32_t weave = uint32_t(parameters.weave);
    state.Set(Field<>{first + 7, 9, 8}, weave);
    state.Set(Field<>{first + 7, 17, 16}, weave ? 3 - weave : 0);
}

} // namespace

SDenoiseParameters SDenoiseParameters::FromStrength(uint32_t strength) {
    const uint32_t level = strength / 4;
    if (level < kTemporalLevel)
        return {.lowTemporalDifference = 0, .temporalDifference = 0, .level = level};
    return {.absoluteDifference = strength / 8 + 32,
        .historyStep = strength / 16 + 4,
        .largestHistory = strength + 144,
        .staticDifference = level + 128,
        .complexity = strength / 8 + 32,
        .movingPixels = strength / 32,
        .lowTemporalDifference = strength / 16 + 4,
        .temporalDifference = strength / 16 + 10,
        .level = level};
}

SDenoiseParameters SDenoiseParameters::FromNoiseLevel(uint32_t noise, bool isLargeDecodedFrame) {
    constexpr uint32_t kFaintNoise = 200;
    const uint32_t heavyNoise = isLargeDecodedFrame ? 275 : 400;
    if (noise >= heavyNoise)
        return {.level = std::min(noise / 100, kTemporalLevel)};
    return {.lowTemporalDifference = 0,
        .temporalDifference = 0,
        .level = noise <= kFaintNoise ? 1u : 4u};
}

uint32_t SmoothNoiseLevel(uint32_t previous, uint32_t sum, uint32_t count) {
    const uint64_t noise = uint64_t{sum} * 100 / (uint64_t{count} + 1);
    return std::min<uint64_t>((noise + previous + 1) / 2, UINT32_MAX);
}

DndiSamplerState::DndiSamplerState(uint32_t generation, const SDndiParameters& parameters) {
    std::ranges::copy(
        generation >= Dovr3D::kGeneration7 ? kTemplateOfVorn7 : kTemplateOfVorn6, words);
    SetShared(*this, 0, parameters);
    Set(Flag{6, 0}, parameters.denoises);
    Set(Flag{6, 1}, parameters.deinterlaces);
    Set(Flag{6, 5}, parameters.isFirstFrame);
}

VeboxDndiState::VeboxDndiState(const SDndiParameters& parameters) {
    std::ranges::copy(kTemplateOfVorn7, &words[1]);
    SetShared(*this, 1, parameters);
    Set(Field<>{8, 28, 23}, parameters.chromaAbsoluteDifference);
    Set(Field<>{9, 5, 0}, parameters.chromaLowTemporalDifference);
    Set(Field<>{9, 11, 6}, parameters.chromaTemporalDifference);
    Set(Flag{9, 12}, parameters.denoisesChroma);
    Set(Field<>{9, 23, 16}, parameters.chromaStaticDifference);
}

} // namespace Media
