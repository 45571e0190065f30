// The inputs and outputs of a vertex shader, by the register of the shader language.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/shaders/shader_semantic.h"

namespace D3d {

struct SVertexSignature {
    static constexpr uint32_t kInputCount = 17;

    std::array<SDeclaredRegister, kInputCount> inputs{};
    // The semantic of each component, as several semantics may share a register.
    std::array<std::array<SShaderSemantic, 4>, kFixedRegisterCount> outputs{};
};

} // namespace D3d
