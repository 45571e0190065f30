// A vertex shader of any model with its variants.
//
// The shader itself computes the distances to the user's clip planes, so it has a variant for each
// set of planes. The distances are packed: the n-th plane that is enabled gives distance n.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "d3d9/shaders/d3d_shader.h"
#include "d3d9/shaders/shader_semantic.h"

namespace D3d {

struct SVertexSignature {
    static constexpr uint32_t kInputCount = 17;

    // By the register of the shader language.
    std::array<SDeclaredRegister, kInputCount> inputs{};
    std::array<SDeclaredRegister, kFixedRegisterCount> outputs{};
};

class CD3dVertexShader : public CD3dShader {
public:
    CD3dVertexShader(const SEnvironment& environment, uint32_t version, uint32_t clipPlanes);
    ~CD3dVertexShader() override;

    void FinishBuild() override;

    // Before each draw: binds the variant for these planes, one bit each, and uploads the
    // constants. False when nothing can be drawn with the shader.
    bool Bind(uint32_t clipPlanes);

    // Each fills the whole table, by register.
    void GetInputSemantics(std::span<SShaderSemantic> table) const;
    void GetOutputSemantics(std::span<SShaderSemantic> table) const;
    Dovr3D::EResourceDimension GetSamplerDimension(uint32_t sampler) const {
        return IsSamplerDeclared(sampler) ? usage_.dimensions[sampler]
                                          : Dovr3D::EResourceDimension::None;
    }

private:
    uint32_t TranslateProgram() override;

    SVertexSignature signature_;
    // The state processor's handles, by the set of planes.
    std::array<void*, 1 << kClipPlaneCount> variants_{};
    uint32_t clipPlanes_;
};

} // namespace D3d
