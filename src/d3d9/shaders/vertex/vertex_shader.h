// A vertex shader of any model with its variants.
//
// The shader itself computes the distances to the user's clip planes, so it has a variant for each
// set of planes. The distances are packed: the n-th plane that is enabled gives distance n.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "d3d9/shaders/d3d_shader.h"
#include "d3d9/shaders/vertex/vertex_signature.h"

namespace Dovr3D {
class CVertexShader;
}

namespace D3d {

class CD3dVertexShader : public CD3dShader {
public:
    CD3dVertexShader(const SEnvironment& environment, uint32_t version, uint32_t clipPlanes);
    ~CD3dVertexShader() override;

    void Build() override;
    void FinishBuild() override;
    // A build that lacked memory gets another chance before the semantics are asked for.
    void CompleteFirstBuild() { HasVariant(); }

    // To be called before each draw. Binds the variant for these planes, one bit each, and uploads
    // the constants. False when nothing can be drawn with the shader.
    bool Bind(uint32_t clipPlanes);

    // Fills the whole table, which is indexed by register.
    void GetInputSemantics(std::span<SShaderSemantic> table) const;
    // The output register of which some components have this semantic.
    std::optional<uint32_t> FindOutput(const SShaderSemantic& semantic) const;
    // No caller reaches this.
    Dovr3D::EResourceDimension GetSamplerDimension(uint32_t sampler) const {
        return IsSamplerDeclared(sampler) ? usage_.dimensions[sampler]
                                          : Dovr3D::EResourceDimension::None;
    }

private:
    struct SVariant {
        Dovr3D::CVertexShader* handle = nullptr; // the state processor's
        CBuildRetries retries;
    };

    uint32_t TranslateProgram() override;
    // Whether there is a variant for the present planes; builds it if need be.
    bool HasVariant() {
        SVariant& variant = variants_[clipPlanes_];
        if (!variant.handle && variant.retries.IsDue()) [[unlikely]]
            Build();
        return variant.handle;
    }

    SVertexSignature signature_;
    std::array<SVariant, 1 << kClipPlaneCount> variants_; // by the set of planes
    uint32_t clipPlanes_;
};

} // namespace D3d
