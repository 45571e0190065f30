// What the inputs and outputs of a shader stand for. Declarations keep a usage for each component,
// in one byte.
#pragma once

#include <cstdint>

namespace Dovr3D {

enum class EShaderUsage : uint8_t {
    Unknown = 0,
    Position = 1,
    Depth = 2,
    BlendWeight = 4,
    BlendIndices = 5,
    Normal = 6,
    PointSize = 7,
    TextureCoordinate = 8,
    Tangent = 9,
    Binormal = 10,
    TessFactor = 11,
    PrimaryColor = 12,
    RenderTarget = 12, // on an output of a pixel shader
    SecondaryColor = 13,
    FogCoordinate = 14,
    FogFactor = 15,
    EdgeFlag = 16,
    OtherPrimaryColor = 17, // interpolated as PrimaryColor and SecondaryColor are
    OtherSecondaryColor = 18,
    ClipDistance = 19,
    Face = 20,
    CullDistance = 21,
    RenderTargetSlice = 22,
    Viewport = 23,
    VertexId = 24,
    PrimitiveId = 25,
    InstanceId = 26,
    SampleIndex = 27,
    CoverageMask = 28,
    // Tessellation factors of a patch, edges before insides.
    QuadEdgeFactor0 = 29,
    QuadInsideFactor0 = 33,
    TriangleEdgeFactor0 = 35,
    TriangleInsideFactor = 38,
    LineFactor0 = 39,
    // What compute threads know of themselves.
    ThreadId = 41,
    ThreadGroupId = 42,
    ThreadIdInGroup = 43,
    ThreadIndexInGroup = 44,
    VertexHeader = 45,
    // A depth that the shader changes in one direction only, so that the early depth test stays
    // right.
    DepthGreaterEqual = 46,
    DepthLessEqual = 47,
};

inline constexpr uint32_t kShaderUsageCount = 48;

// How a pixel shader's input changes across the triangle.
enum class EInterpolationMode : uint32_t {
    None = 0,
    Default = 1, // the pipeline state decides when the kernel is built
    Constant = 2,
    Linear = 3,
    LinearCentroid = 4,
    LinearNoPerspective = 5,
    LinearNoPerspectiveCentroid = 6,
    LinearSample = 7,
    LinearNoPerspectiveSample = 8,
};

} // namespace Dovr3D
