// What all blits have in common: a rectangle drawn with one of the driver's own pixel shaders.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/il/resource_dimension.h"
#include "platform/d3dddi_types.h"

namespace Dovr3D {
class CPixelShader;
class CPublicStateProcessor;
class CSamplerState;
class CSurfaceState;
struct SVorn6StateProcessorContext;
namespace IL {
struct SOperand;
}
} // namespace Dovr3D

namespace D3d {

class LH_D3DCONTEXT;
struct SColorKeyRange;

struct SBlitDraw {
    Dovr3D::CPixelShader* shader = nullptr;
    std::span<Dovr3D::CSurfaceState* const> textures = {};
    // One sampler for all textures, or none.
    Dovr3D::CSamplerState* sampler = nullptr;
    const SColorKeyRange* colorKey = nullptr;
    Dovr3D::CSurfaceState* target = nullptr;
    // Where the target begins in its surface, and the part of it that is drawn.
    POINT origin = {};
    RECT rectangle = {};
    // The shader's one input at the top left, the bottom left and the bottom right corner.
    std::array<float, 4> inputs[3] = {};
};

// Owns the record of the state processor in which the blitters draw. After every draw the
// application's record is current again.
class CBlitPipeline {
public:
    explicit CBlitPipeline(LH_D3DCONTEXT& context) : context_(context) {}
    ~CBlitPipeline();
    CBlitPipeline(const CBlitPipeline&) = delete;
    CBlitPipeline& operator=(const CBlitPipeline&) = delete;
    bool Initialize();

    LH_D3DCONTEXT& GetContext() const { return context_; }
    Dovr3D::CPublicStateProcessor& GetProcessor() const;

    // False when nothing was drawn: a shader or view that is null is one reason.
    bool Draw(const SBlitDraw& draw);

private:
    void SetDefaultState();
    void Bind(const SBlitDraw& draw);
    void Unbind(const SBlitDraw& draw);
    bool DrawQuad(const SBlitDraw& draw);

    LH_D3DCONTEXT& context_;
    Dovr3D::SVorn6StateProcessorContext* record_ = nullptr;
};

// Declares and writes a shader, and answers a result word.
using ShaderWriter = uint32_t (*)(Dovr3D::CPixelShader& shader);
// Declares the input, the output and `textureCount` textures of a blit's shader, and answers the
// input.
Dovr3D::IL::SOperand DeclareBlitShader(Dovr3D::CPixelShader& shader, uint32_t textureCount,
    Dovr3D::EResourceDimension dimension = Dovr3D::EResourceDimension::Texture2D);

// Owns the shaders of one kind of blit. Each is built and compiled when it is first needed.
class C3DPixelShaderBlitter {
public:
    C3DPixelShaderBlitter(const C3DPixelShaderBlitter&) = delete;
    C3DPixelShaderBlitter& operator=(const C3DPixelShaderBlitter&) = delete;

protected:
    explicit C3DPixelShaderBlitter(CBlitPipeline& pipeline) : pipeline_(pipeline) {}
    ~C3DPixelShaderBlitter();

    // Null when the shader cannot be made.
    Dovr3D::CPixelShader* GetShader(ShaderWriter writer);

    CBlitPipeline& pipeline_;

private:
    static constexpr uint32_t kMaxShaderCount = 24;

    struct {
        ShaderWriter writer;
        Dovr3D::CPixelShader* shader;
    } shaders_[kMaxShaderCount] = {};
};

} // namespace D3d
