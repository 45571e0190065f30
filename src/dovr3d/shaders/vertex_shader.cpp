/*
 * Sizes a vertex shader's record by its level: 18 inputs and outputs below level 2, 34 from there
 * on.
 */
#include "dovr3d/shaders/vertex_shader.h"

namespace Dovr3D {

uint32_t CVertexShader::Initialize() {
    const uint32_t registerCount = GetLevel() < 2 ? 18 : 34;
    return InitializeCommon(new SShaderData({.inputs = registerCount, .outputs = registerCount}));
}

CVertexShader* CVertexShader::Clone() const {
    return CloneShader(*this);
}

} // namespace Dovr3D
