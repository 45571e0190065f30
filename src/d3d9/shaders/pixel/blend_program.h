// Writes the ps_1_3 program that blends as a normalised fixed-function state says.
#pragma once

#include "d3d9/shaders/pixel/texture_blend_state.h"
#include "d3d9/shaders/tokens/token_stream.h"

namespace D3d {

inline constexpr uint32_t kBlendProgramVersion = D3DPS_VERSION(1, 3);

// Stage n's constant is c#n; texbem takes the bump matrix of its source's stage.
void WriteBlendProgram(const STexBlendState& key, CTokenWriter& writer);

} // namespace D3d
