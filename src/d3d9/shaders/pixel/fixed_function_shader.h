// The pixel shader that stands for the fixed-function blending of textures; each device has one.
//
// It keeps the blending state as the application sets it. GenerateAndCompile finds the variant for
// that state, or writes a ps_1_3 program that computes it and compiles that. Variants are kept for
// the life of the device.
#pragma once

#include "d3d9/shaders/pixel/pixel_shader.h"
#include "d3d9/shaders/pixel/texture_blend_state.h"

namespace D3d {

class DX7PIXELSHADER : public D3DPIXELSHADER {
public:
    explicit DX7PIXELSHADER(const SEnvironment& environment);

    // Takes the operations, the arguments, the result argument, the transform flags and the
    // constant of the stages 0 to 7, and ignores all else.
    void SetStageState(uint32_t stage, uint32_t state, uint32_t value);
    // `isUsable`: there is a texture that can be sampled.
    void SetStageTexture(uint32_t stage, bool isUsable, bool hasAlpha);
    void SetSpecularEnable(bool on) { blend_.addsSpecular = on; }
    void UpdateTextureFactor(uint32_t color);
    void UpdateStageConstant(uint32_t stage, uint32_t color);

    // Makes and binds the variant of the present state, for the shader in use. The caller then
    // binds the textures of GetDeclaredSamplers() again and hands over their bump matrices. A
    // texture that replaces another needs no new variant unless SetStageTexture is told something
    // else for it.
    void GenerateAndCompile() { Rebuild(); }

private:
    bool FindCompiledVariant(SCompiledVariant& variant) const override;
    bool StoreCompiledVariant(const SCompiledVariant& variant) override;
    void Compile() override;
    STexBlendState BuildKey() const;

    STexBlendState blend_;
    Ktl::CHashTable<STexBlendState, SCompiledVariant, CAllocator> blendVariants_;
};

} // namespace D3d
