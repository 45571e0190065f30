// A pixel shader with its variants.
//
// What a shader compiles to depends on the textures that it samples. The validation before a draw
// tells it about them; a change asks for a rebuild, and RebuildIfDirty finds the variant or
// compiles it. This class serves the models from 1.4 on; the older ones derive it and have keys of
// their own.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "containers/hash_table.h"
#include "d3d9/shaders/d3d_shader.h"
#include "d3d9/shaders/pixel/pixel_variant.h"
#include "d3d9/shaders/shader_semantic.h"

namespace D3d {

class D3DPIXELSHADER : public CD3dShader {
public:
    D3DPIXELSHADER(const SEnvironment& environment, uint32_t version);
    ~D3DPIXELSHADER() override;

    void Build() override;

    // ---- Told before a draw. Samplers and stages that don't exist are ignored.

    void UpdateSamplerDimension(uint32_t sampler, Dovr3D::EResourceDimension dimension);
    void SetSamplerShadowCompare(uint32_t sampler, bool on);
    void SetSamplerFetch4(uint32_t sampler, bool on);
    // Whether the hardware's shadow filter could serve the sampler. All that is made of it is
    // CPixelShader::UsesShadowFilter, which no caller reaches.
    void SetSamplerFilterFlags(uint32_t sampler, bool isEligible, bool readsOneLevel);
    // `mask` has a bit for each coordinate; 0 without a transform.
    virtual void SetTextureTransform(uint32_t /*stage*/, bool /*isProjected*/, uint32_t /*mask*/) {}
    // These three functions concern only the models below 2. SetCentroidTexCoords says whether
    // texture coordinates are taken at the centroid, as they are on targets with several samples.
    void SetCentroidTexCoords(bool on);
    void SetBumpEnvMatrix(uint32_t stage, float m00, float m01, float m10, float m11);
    void SetBumpEnvLuminance(uint32_t stage, float scale, float offset);

    // Binds the variant that the state now asks for. Only for the shader that is bound.
    void RebuildIfDirty() {
        if (isRebuildPending_ || (!variant_.handle && retries_.IsDue())) [[unlikely]]
            Rebuild();
    }
    // False when nothing can be drawn with the shader.
    bool UploadConstants() { return variant_.handle && constants_.Upload(*context_); }
    // Does nothing for a shader that is not usable.
    void BindToStateProcessor();

    // What the shader expects in each of the hardware's input slots.
    void LinkInputs(std::span<SShaderSemantic> slots) const;

protected:
    static constexpr uint32_t kVariantTableSize = 53;

    uint32_t TranslateProgram() override;
    void OnFunctionStored() override;
    // FindCompiledVariant and StoreCompiledVariant use the present state as the key. Storing
    // answers false when memory ran out.
    virtual bool FindCompiledVariant(SCompiledVariant& variant) const;
    virtual bool StoreCompiledVariant(const SCompiledVariant& variant);
    // Builds the variant that was not found.
    virtual void Compile() { Build(); }
    // Finds or builds the variant, and binds it.
    void Rebuild();

    SPixelVariantState state_;
    SCompiledVariant variant_;
    CBuildRetries retries_;
    bool isRebuildPending_ = false;

private:
    template <class Field>
    void UpdateSampler(uint32_t sampler, Field SSamplerVariant::*field, Field value);
    SSamplerStateKey BuildSamplerStateKey() const;

    CPixelInputs inputs_{};
    Ktl::CHashTable<SSamplerStateKey, SCompiledVariant, CAllocator> variants_;
    // All variants that the state processor made, the oldest first.
    Ktl::CDynamicArray<Dovr3D::CPixelShader*, CAllocator> handles_;
};

} // namespace D3d
