// The shaders that the clear processor draws with. Each is written and compiled when it is first
// asked for, and kept until the processor goes.
//
// They read the vertices of private_clear_processor.h: register 0 is the position, 1 the colour or
// the place in the source, 2 and 3 are two integers. Sources are textures 0 and 1 of the pixel
// stage.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/il/il_builder.h"

namespace Dovr3D {

class CGeometryShader;
class CPixelShader;
class CPublicStateProcessor;

enum class EClearPixelShader : uint32_t {
    Color,
    // Quicker than Color, for tiled targets of which all channels are written.
    ReplicatedColor,
    FastClear,
    // CopyLine to Resolve8 read the texel at the vertex's place in the source, counted in texels.
    CopyLine,
    CopyPlane,
    CopyEachSample,
    CopyFirstSample,
    CopyToDepth,
    CopyFirstSampleToDepth,
    Resolve2,
    Resolve4,
    Resolve8,
    // SamplePlane and SampleCube read the source through sampler 0.
    SamplePlane,
    SampleCube,
    // Copies between a separate stencil buffer and texels of 32 or 64 bits. The vertex's two
    // integers say where the slice begins in the stencil buffer.
    MergeStencil32,
    MergeStencil64,
    ExpandStencil,
    TileStencil32,
    TileStencil64,
    Count,
};

// Shaders that draw into several slices. The vertex's two integers are the first and the last one.
enum class EClearGeometryShader : uint32_t {
    LayeredClear,
    // The layered copies also put the slice into the place in the source.
    LayeredLineCopy,
    LayeredPlaneCopy,
    // Draws all six faces of a cube, each with the directions of its corners.
    Cube,

    Count,
};

// The directions from the middle of a cube to three corners of each face, in the order of a
// rectangle's vertices.
inline constexpr float kCubeFaceCorners[6][3][3] = {
    {{0.5f, -0.5f, -0.5f}, {0.5f, -0.5f, 0.5f}, {0.5f, 0.5f, 0.5f}},
    {{-0.5f, -0.5f, 0.5f}, {-0.5f, -0.5f, -0.5f}, {-0.5f, 0.5f, -0.5f}},
    {{0.5f, 0.5f, 0.5f}, {-0.5f, 0.5f, 0.5f}, {-0.5f, 0.5f, -0.5f}},
    {{0.5f, -0.5f, -0.5f}, {-0.5f, -0.5f, -0.5f}, {-0.5f, -0.5f, 0.5f}},
    {{0.5f, -0.5f, 0.5f}, {-0.5f, -0.5f, 0.5f}, {-0.5f, 0.5f, 0.5f}},
    {{-0.5f, -0.5f, -0.5f}, {0.5f, -0.5f, -0.5f}, {0.5f, 0.5f, -0.5f}},
};

class CClearShaders {
public:
    CClearShaders(CPublicStateProcessor& state, uint32_t maxOutputVertices)
        : state_(state), maxOutputVertices_(maxOutputVertices) {}
    ~CClearShaders();
    CClearShaders(const CClearShaders&) = delete;
    CClearShaders& operator=(const CClearShaders&) = delete;

    // Binds the shader in the state processor's current record. A shader that could not be made is
    // tried again next time.
    uint32_t Bind(EClearPixelShader kind);
    uint32_t Bind(EClearGeometryShader kind);

    uint32_t GetSlicesPerDraw() const { return maxOutputVertices_ / 3; }

private:
    CPublicStateProcessor& state_;
    const uint32_t maxOutputVertices_;
    std::array<CPixelShader*, static_cast<size_t>(EClearPixelShader::Count)> pixelShaders_{};
    std::array<CGeometryShader*, static_cast<size_t>(EClearGeometryShader::Count)>
        geometryShaders_{};
};

// Writes the shaders of the kinds from MergeStencil32 on.
void WriteStencilShader(EClearPixelShader kind, CPixelShader& shader, CILBuilder<CPixelShader>& il);

} // namespace Dovr3D
