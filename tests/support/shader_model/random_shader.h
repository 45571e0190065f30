// Valid shaders by chance, as lines of text, and the search for the smallest that still goes wrong.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace shader_model {

using Lines = std::vector<std::string>;

// `model` is the first line, such as "ps_3_0". The shaders expect this of the program:
// - by their numbers modulo 4, the samplers are flat without levels, flat, cubes and volumes;
// - but for pixel shaders below model 2 stage 3 is a cube;
// - the loops of i0 to i3 keep their counter from 0 to 3;
// - v0 of a vertex shader is the position, which it hands on as it is.
Lines WriteRandomShader(std::string_view model, uint32_t seed);

// Leaves out instructions, whole blocks and the flow control around them for as long as it `fails`.
Lines Shrink(Lines lines, const std::function<bool(const Lines&)>& fails);

std::string Join(const Lines& lines);

} // namespace shader_model
