#include "support/shader_model/assembler.h"
#include "support/shader_text/assemble.h"

// Where the other library doesn't exist, the shader model's assembler stands in for it.
std::vector<uint32_t> shader_text::Assemble(std::string_view text) {
    return shader_model::Assemble(text);
}
