// Direct3D 9 shaders from their assembly text. Another library makes the tokens, so that they don't
// come from our own reading of the format. It refuses relative addressing in vs_1_1 and the (p0)
// prefix: those are written as tokens.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace shader_text {

// Throws std::runtime_error with the line and the assembler's complaint.
std::vector<uint32_t> Assemble(std::string_view text);

} // namespace shader_text
