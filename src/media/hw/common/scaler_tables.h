// The taps of the adaptive scaler: a windowed sinc for each of 17 phases, from 0 to half a pixel.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "media/hw/common/sampler_state.h"
#include "media/os/media_format.h"

namespace Media {

// The taps, phase after phase. The luma of 32-bit RGB has four taps, and takes the first half of
// its array.
struct SScalerTaps {
    std::array<int32_t, AvsState::kPhaseCount * 8> luma{};
    std::array<int32_t, AvsState::kPhaseCount * 4> chroma{};
};

// `taps` is 4 or 8. Each phase sums to 64.
void MediaHw_ComputeScalerPhases(std::span<int32_t> phases, uint32_t taps, float scale,
    EMediaFormat format, float sharpening = 0);
void MediaHw_SetIdentityAvsTable(std::span<int32_t> phases, uint32_t taps);
void MediaHw_PackScalerTable(EMediaFormat format, AvsState& state, const SScalerTaps& horizontal,
    const SScalerTaps& vertical);

// What a plug-in wants of the scaler.
struct SExternalAvsTables {
    bool hasTaps = false;
    SScalerTaps horizontal;
    SScalerTaps vertical;
    // Without a sharpness the filter adapts by itself.
    std::optional<uint8_t> sharpness;
};

// Keeps a renderer's taps, and computes them anew only for another scale or format. Scales are the
// destination's size over the source's.
class CScalerTables {
public:
    // What the renderers without a hardware context may choose.
    struct SOptions {
        bool keepsLuma = false; // the owner has put its own taps in
        bool keepsChroma = false;
        bool neverAdapts = false;
        std::optional<uint8_t> adaptiveValue;
    };
    void UpdateScalerState(
        AvsState& state, EMediaFormat format, float scaleX, float scaleY, const SOptions& options);
    SScalerTaps& EditTaps(bool isVertical);

    // The compositor's table, whose taps at scale 1 leave the picture as it is, but for chroma that
    // the target has more of.
    AvsState GetAvsState(EMediaFormat format, float scaleX, float scaleY,
        const SExternalAvsTables* external = nullptr, bool widensChroma = true);

private:
    struct SDirection {
        SScalerTaps taps;
        // The scales that the taps were computed for; 0 for none.
        float lumaScale = 0;
        float chromaScale = 0;
    };

    void SetFormat(EMediaFormat format);
    void UpdateForCompositor(SDirection& direction, float scale, bool widensChroma) const;

    EMediaFormat format_ = EMediaFormat::Invalid;
    SDirection horizontal_;
    SDirection vertical_;
};

} // namespace Media
