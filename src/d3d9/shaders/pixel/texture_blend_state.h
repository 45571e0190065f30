// The fixed-function blending of textures, as the application set it and as a key.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/shaders/pixel/pixel_variant.h"
#include "platform/d3d_states.h"

namespace D3d {

// An operation beside the public ones. It selects the first argument when stage 0's texture has
// alpha or the stage has no texture, else the second.
inline constexpr uint32_t kTextureAlphaOrSecondArgument = 30;

struct SBlendFunction {
    uint32_t operation = D3DTOP_DISABLE;
    std::array<uint32_t, 3> arguments{}; // D3DTA values

    bool operator==(const SBlendFunction&) const = default;
};

struct SBlendStage {
    SBlendFunction color{};
    SBlendFunction alpha{};
    uint32_t resultArgument = 0;
    uint32_t isLast = true;
    uint32_t unused = 0;
    uint32_t transformFlags = 0;
};

struct STexBlendState {
    std::array<SBlendStage, kTextureStageCount> stages{};
    uint32_t addsSpecular = false;
    std::array<uint32_t, kTextureStageCount> hasTexture{};
    uint32_t texturesWithAlpha = 0; // one bit each
    std::array<SSamplerVariant, kSamplerCount> samplers{};
};
static_assert(sizeof(STexBlendState) == 488);

// Drops all that doesn't change the picture, so that like states share a shader. The program is
// made from the result, never from the state itself: what shares a key computes the same.
STexBlendState NormalizeBlendState(const STexBlendState& state, uint32_t coreGeneration);

} // namespace D3d
