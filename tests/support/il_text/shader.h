// Shader objects from text: each `dcl` line declares, every other line appends an instruction.
// parser.h explains both.
#pragma once

#include <memory>
#include <string_view>

#include "dovr3d/shaders/shader.h"
#include "support/il_text/parser.h"

namespace il_text {

struct SShaderReleaser {
    void operator()(Dovr3D::CShader* shader) const { Dovr3D::SafeRelease(shader); }
};
template <class Shader>
using CShaderPtr = std::unique_ptr<Shader, SShaderReleaser>;

// In a hull shader a line `phase control`, `phase fork` or `phase join` begins a phase; the last
// two may go on with their number of instances and with `unroll`. Inputs that are declared before
// the first phase describe the control points.
//
// Throws when an instruction breaks a rule of its opcode. What the shader's level and declarations
// allow shows when the shader is validated.
void FillShader(Dovr3D::CShader& shader, std::string_view text);

template <class Shader>
CShaderPtr<Shader> MakeShader(
    std::string_view text, uint32_t level = Dovr3D::CShader::kHighestLevel) {
    Shader* shader = nullptr;
    if (!Dovr3D::Succeeded(Shader::Create(level, shader)))
        throw std::bad_alloc();
    CShaderPtr<Shader> holder(shader);
    FillShader(*shader, text);
    return holder;
}

} // namespace il_text
