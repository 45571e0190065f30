#include <regex>

#include "support/shader_model/assembler.h"
#include "support/shader_text/assemble.h"

// Where the other library doesn't exist, the shader model's assembler stands in for it. That one
// knows no comments.
std::vector<uint32_t> shader_text::Assemble(std::string_view text) {
    static const std::regex comment("//.*");
    return shader_model::Assemble(std::regex_replace(std::string(text), comment, ""));
}
