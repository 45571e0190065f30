// The road from a shader's tokens to its kernels, a step at a time.
#pragma once

#include <array>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "containers/release.h"
#include "d3d9/shaders/pixel/pixel_translator.h"
#include "d3d9/shaders/vertex/vertex_translator.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/compiler/kernels/shader_compiler/shader_compiler.h"
#include "dovr3d/compiler/kernels/shader_limits.h"
#include "dovr3d/shaders/vertex_shader.h"

// What the two stages do differently.
struct SPixelStage {
    using CShaderObject = Dovr3D::CPixelShader;
    using CProgram = Dovr3D::CVorn6PixelShaderKernelProgram;
    static constexpr Dovr3D::EShaderStage kStage = Dovr3D::EShaderStage::Pixel;

    // Gives every sampler of the variant the 2D dimension, whatever the tokens declare, so shaders
    // measured through this stage should sample 2D textures, as the short one does with its
    // dcl_2d.
    static uint32_t Translate(const D3d::STranslationInput& input, CShaderObject& shader) {
        D3d::SPixelVariantState variant;
        for (auto& sampler : variant.samplers)
            sampler.dimension = static_cast<uint8_t>(Dovr3D::EResourceDimension::Texture2D);
        return D3d::CPixelTranslator(input, variant, shader).TranslateProgram();
    }
    // Sets both interpolation modes to linear. The key's shader is not set here: Translate of
    // CTokenCompile fills it in later.
    static CProgram::SKey MakeKey() {
        CProgram::SKey key;
        key.colorInterpolation = key.textureInterpolation = Dovr3D::EInterpolationMode::Linear;
        return key;
    }
};

// Offers the same names as SPixelStage, so that CTokenCompile can take either as its template
// argument. A vertex shader needs no sampler state and no interpolation modes here.
struct SVertexStage {
    using CShaderObject = Dovr3D::CVertexShader;
    using CProgram = Dovr3D::CVorn6VertexShaderKernelProgram;
    static constexpr Dovr3D::EShaderStage kStage = Dovr3D::EShaderStage::Vertex;

    static uint32_t Translate(const D3d::STranslationInput& input, CShaderObject& shader) {
        return D3d::CVertexTranslator(input, shader, 0).TranslateProgram();
    }
    static CProgram::SKey MakeKey() { return {}; }
};

// Each step needs the one before, and answers a result word.
template <class Stage>
class CTokenCompile {
public:
    // Keeps a reference to the tokens, so the caller's vector must outlive this object. Members
    // are built in the order of their declaration, not of this list: block_, then adapter_ on top
    // of it, then target_, which reads adapter_.
    CTokenCompile(uint32_t generation, const std::vector<uint32_t>& tokens)
        : tokens_(tokens), settings_{.coreGeneration = generation,
                               .level = Dovr3D::CShader::kHighestLevel,
                               .vertexDirectConstants = 32,
                               .pixelDirectConstants = 32},
          target_{adapter_, {.renderCoreGeneration = generation},
              Dovr3D::GetShaderLimits(generation, adapter_).kernel} {}
    // Both objects belong to this one. The program goes first, since it was made from the key that
    // holds the shader.
    ~CTokenCompile() {
        Dovr3D::SafeRelease(program_);
        Dovr3D::SafeRelease(key_.shader);
    }
    // A copy would release the same program and shader a second time, and its adapter_ would be
    // built on the block of another object.
    CTokenCompile(const CTokenCompile&) = delete;

    // Scans the tokens first, because the translator needs the finished constant map and usage. If
    // the scan fails, no shader is created; either failure is answered with kInvalidRequest, so
    // the result of Create itself is not passed on.
    uint32_t Translate() {
        // The first token is the shader's version, so the tokens must not be empty.
        D3d::CConstantMap constants(settings_, tokens_[0], application_);
        D3d::STokenUsage usage;
        if (!D3d::ScanConstantUsage(tokens_, constants, usage) ||
            !Dovr3D::Succeeded(Stage::CShaderObject::Create(settings_.level, key_.shader)))
            return Dovr3D::kInvalidRequest;
        return Stage::Translate({tokens_, usage, settings_, constants}, *key_.shader);
    }
    // Works on the shader that Translate left in key_, so it may run only after Translate has
    // succeeded.
    uint32_t RunILPasses() {
        return Dovr3D::CShaderCompiler(settings_.coreGeneration, target_.caps)
            .Compile(*key_.shader, {});
    }
    uint32_t MakeKernels() { return Stage::CProgram::Create(target_, key_, program_); }

    // Valid once MakeKernels has succeeded; until then program_ is null. The reference must not be
    // used after this object is gone.
    typename Stage::CProgram& GetProgram() { return *program_; }

private:
    const std::vector<uint32_t>& tokens_;
    // adapter_ points into this array, so it must stay declared ahead of adapter_ and live as
    // long.
    const std::array<uint8_t, Dovr3D::CAdapterFlags::kBlockSize> block_{};
    const Dovr3D::CAdapterFlags adapter_{block_.data()};
    const D3d::SShaderSettings settings_;
    const Dovr3D::SProgramTarget target_;
    D3d::CConstantArray application_{Stage::kStage};
    typename Stage::CProgram::SKey key_ = Stage::MakeKey();
    typename Stage::CProgram* program_ = nullptr;
};
