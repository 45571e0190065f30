// Tokens from assembly text, for the valid shaders that `shader_text::Assemble` refuses as well:
// predicates, indexed inputs and outputs, vertex samplers, texcoord. A test holds the two against
// each other. This one checks next to nothing.
//
// Instructions end at a new line or at a semicolon. A source is written -c3_abs[a0.x].yzxw, 1-t0
// or !p0.x.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace shader_model {

// Without the spaces around them, and without empty ones.
std::vector<std::string> Split(std::string_view text, std::string_view separators);

// Throws std::runtime_error for a word that it doesn't know.
std::vector<uint32_t> Assemble(std::string_view text);

} // namespace shader_model
