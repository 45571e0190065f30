#include "media/hw/common/scaler_tables.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "media/hw/common/saturate.h"
#include "media/hw/common/surface_format.h"

namespace Media {

namespace {

constexpr float kPi = 3.1415927f;
constexpr int32_t kUnit = 64;
constexpr uint32_t kChromaTaps = 4;
constexpr uint32_t kMostTaps = 8;
constexpr uint32_t kAdaptive = AvsState::kAdaptiveX | AvsState::kAdaptiveY;

float Sinc(float x) {
    return std::abs(x) < 1e-9f ? 1 : std::sin(x) / x;
}

float GetLanczosWeight(float x, uint32_t taps, float window) {
    const float half = taps / 2;
    return std::abs(x) >= half ? 0 : Sinc(kPi * x) * Sinc(kPi * x / std::max(half, window));
}

uint32_t CountLumaTaps(EMediaFormat format) {
    return IsRgb32(format) ? kChromaTaps : kMostTaps;
}

bool AdaptsByItself(EMediaFormat format, float scaleX, float scaleY) {
    return !IsYuv(format) || !(scaleX > 1 || scaleY > 1);
}

void SetAdaptive(AvsState& state, bool isOn, std::optional<uint8_t> value = {}) {
    state.control = isOn ? state.control | kAdaptive : state.control & ~kAdaptive;
    if (isOn && value)
        state.adaptiveValue = *value;
}

// Four taps stand in the middle of the eight.
void PackPhase(
    int8_t (&out)[kMostTaps], std::span<const int32_t> all, uint32_t phase, uint32_t taps) {
    std::ranges::fill(out, 0);
    std::ranges::copy(all.subspan(phase * taps, taps), out + (kMostTaps - taps) / 2);
}

} // namespace

void MediaHw_ComputeScalerPhases(
    std::span<int32_t> phases, uint32_t taps, float scale, EMediaFormat format, float sharpening) {
    const float window = !IsYuv(format) || taps == kChromaTaps ? 2 : scale < 1 ? 4 : 8;
    const int32_t centre = taps / 2 - 1;
    std::ranges::fill(phases, 0);
    for (uint32_t phase = 0; phase < AvsState::kPhaseCount; ++phase) {
        const float offset = phase / 32.0f;
        float weights[kMostTaps + 2] = {}; // with a 0 at each end
        float sum = 0;
        for (int32_t tap = 0; tap < int32_t(taps); ++tap)
            sum += weights[tap + 1] =
                GetLanczosWeight((tap - centre - offset) * scale, taps, window);

        const float own = taps == kMostTaps ? sharpening : 0;
        const float neighbours = -Sinc(kPi * offset) * own;
        const std::span<int32_t> out = phases.subspan(phase * taps, taps);
        for (uint32_t tap = 0; tap < taps; ++tap) {
            const float weight = weights[tap] * neighbours + weights[tap + 1] * (2 * own + 1) +
                                 weights[tap + 2] * neighbours;
            out[tap] = SaturateTo<int16_t>(std::floor(weight * kUnit / sum + 0.5f));
        }
        out[centre] += kUnit - std::accumulate(out.begin(), out.end(), 0);
    }
}

void MediaHw_SetIdentityAvsTable(std::span<int32_t> phases, uint32_t taps) {
    std::ranges::fill(phases, 0);
    for (uint32_t phase = 0; phase < AvsState::kPhaseCount; ++phase)
        phases[phase * taps + taps / 2 - 1] = kUnit;
}

void MediaHw_PackScalerTable(EMediaFormat format, AvsState& state, const SScalerTaps& horizontal,
    const SScalerTaps& vertical) {
    for (uint32_t index = 0; index < AvsState::kPhaseCount; ++index) {
        AvsState::SPhase& phase = state.phases[index];
        PackPhase(phase.horizontalLuma, horizontal.luma, index, CountLumaTaps(format));
        PackPhase(phase.verticalLuma, vertical.luma, index, CountLumaTaps(format));
        PackPhase(phase.horizontalChroma, horizontal.chroma, index, kChromaTaps);
        PackPhase(phase.verticalChroma, vertical.chroma, index, kChromaTaps);
    }
}

void CScalerTables::SetFormat(EMediaFormat format) {
    if (format == format_)
        return;
    format_ = format;
    for (SDirection* direction : {&horizontal_, &vertical_})
        direction->lumaScale = direction->chromaScale = 0;
}

SScalerTaps& CScalerTables::EditTaps(bool isVertical) {
    SDirection& direction = isVertical ? vertical_ : horizontal_;
    direction.lumaScale = direction.chromaScale = 0;
    return direction.taps;
}

void CScalerTables::UpdateScalerState(
    AvsState& state, EMediaFormat format, float scaleX, float scaleY, const SOptions& options) {
    SetAdaptive(state,
        !options.neverAdapts && (options.adaptiveValue || AdaptsByItself(format, scaleX, scaleY)),
        options.adaptiveValue);
    SetFormat(format);
    const auto update = [&](SDirection& direction, float scale) {
        if (!options.keepsLuma && std::exchange(direction.lumaScale, scale) != scale)
            MediaHw_ComputeScalerPhases(direction.taps.luma, CountLumaTaps(format), scale, format);
        if (!options.keepsChroma && std::exchange(direction.chromaScale, scale) != scale)
            MediaHw_ComputeScalerPhases(direction.taps.chroma, kChromaTaps, scale, format);
    };
    update(horizontal_, std::min(scaleX, 1.0f));
    update(vertical_, std::min(scaleY, 1.0f));
    MediaHw_PackScalerTable(format, state, horizontal_.taps, vertical_.taps);
}

void CScalerTables::UpdateForCompositor(
    SDirection& direction, float scale, bool widensChroma) const {
    constexpr float kCopies = 2; // Enlargements share the taps of scale 1.
    const float reduction = std::min(scale, 1.0f);
    const auto update = [&](float& last, float wanted, std::span<int32_t> phases, uint32_t taps) {
        if (std::exchange(last, wanted) == wanted)
            return;
        if (wanted == kCopies)
            MediaHw_SetIdentityAvsTable(phases, taps);
        else
            MediaHw_ComputeScalerPhases(phases, taps, wanted, format_);
    };
    update(direction.lumaScale, scale == 1 ? kCopies : reduction, direction.taps.luma,
        CountLumaTaps(format_));
    update(direction.chromaScale, scale == 1 && !widensChroma ? kCopies : reduction,
        direction.taps.chroma, kChromaTaps);
}

AvsState CScalerTables::GetAvsState(EMediaFormat format, float scaleX, float scaleY,
    const SExternalAvsTables* external, bool widensChroma) {
    AvsState state;
    if (external)
        SetAdaptive(state, external->sharpness.has_value(), external->sharpness);
    else
        SetAdaptive(state, AdaptsByItself(format, scaleX, scaleY));

    if (external && external->hasTaps) {
        MediaHw_PackScalerTable(format, state, external->horizontal, external->vertical);
        return state;
    }
    SetFormat(format);
    UpdateForCompositor(horizontal_, scaleX, widensChroma);
    UpdateForCompositor(vertical_, scaleY, widensChroma);
    MediaHw_PackScalerTable(format, state, horizontal_.taps, vertical_.taps);
    return state;
}

} // namespace Media
