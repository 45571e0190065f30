// The settings of the denoiser and deinterlacer, in the forms that the sampler takes on generations
// 5.75 to 7 and that the enhancement engine takes.
#pragma once

#include <cstdint>

#include "commands/field.h"

namespace Media {

struct SDenoiseParameters {
    uint32_t absoluteDifference = 32;
    uint32_t historyStep = 8;
    uint32_t largestHistory = 192;
    uint32_t staticDifference = 128;
    uint32_t complexity = 32;
    uint32_t movingPixels = 0;
    // When both temporal differences are 0, the previous frame takes no part in denoising.
    uint32_t lowTemporalDifference = 6;
    uint32_t temporalDifference = 12;
    uint32_t level = 0;

    // Parameters for a strength that the user has chosen, up to 64.
    static SDenoiseParameters FromStrength(uint32_t strength);
    // Parameters for the noise that was measured. In a large decoded frame (large_frame.h) less of
    // it counts as heavy.
    static SDenoiseParameters FromNoiseLevel(uint32_t noise, bool isLargeDecodedFrame);
};

// The new noise level in hundredths: the mean of the previous level and of the sum over the count
// of blocks.
uint32_t SmoothNoiseLevel(uint32_t previous, uint32_t sum, uint32_t count);

// Which fields of the film the two output frames are woven from.
enum class EFilmWeave : uint32_t { None, First, Second };

struct SDndiParameters {
    SDenoiseParameters luma{};
    bool denoises = false;
    bool deinterlaces = false;
    bool isTopFieldFirst = false;
    bool isFirstFrame = false;
    bool isProgressive = false;
    EFilmWeave weave = EFilmWeave::None;
    // Only the enhancement engine denoises chroma.
    bool denoisesChroma = false;
    uint32_t chromaAbsoluteDifference = 0;
    uint32_t chromaStaticDifference = 0;
    uint32_t chromaLowTemporalDifference = 0;
    uint32_t chromaTemporalDifference = 0;
};

// This state takes the place of two samplers.
struct DndiSamplerState : V6HDL::Record<8> {
    // Not every kernel wants partial blocks written.
    static constexpr V6HDL::Flag kWritesPartialBlocks{6, 7};
    static constexpr V6HDL::Flag kWalksBlocks{7, 18};
    static constexpr V6HDL::Field<> kLastWalkedColumn{7, 31, 23};

    DndiSamplerState(uint32_t generation, const SDndiParameters& parameters);
};

struct VeboxDndiState : V6HDL::Record<16> {
    explicit VeboxDndiState(const SDndiParameters& parameters);
};

} // namespace Media
