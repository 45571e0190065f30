// The shader of the vertex stage.
#pragma once

#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

class CVertexShader : public CShader {
public:
    static uint32_t Create(uint32_t level, CVertexShader*& out) { return CreateObject(out, level); }
    explicit CVertexShader(uint32_t level) : CShader(EShaderStage::Vertex, level) {}
    uint32_t Initialize();

    CVertexShader* Clone() const override;

private:
    // Private, so that callers copy through Clone; the friend declaration lets CShader reach this
    // constructor when it clones.
    CVertexShader(const CVertexShader&) = default;
    friend CShader;
};

} // namespace Dovr3D
