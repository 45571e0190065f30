// Writes the ps_1_3 program that blends as a normalised fixed-function state says.
#pragma once

#include "d3d9/shaders/pixel/texture_blend_state.h"
#include "d3d9/shaders/tokens/token_stream.h"

namespace D3d {

inline constexpr uint32_t kBlendProgramVersion = D3DPS_VERSION(1, 3);

// The program reads the constant of stage n from register c<n>. Its texbem instructions use the
// bump matrix of the stage whose texture has the slopes.
void WriteBlendProgram(const STexBlendState& key, CTokenWriter& writer);

} // namespace D3d
