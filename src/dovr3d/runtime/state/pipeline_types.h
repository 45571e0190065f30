// The words in which clients of the hardware layer describe the pipeline's state. Where an
// enumeration says nothing else, its numbers are also the hardware's.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/il/shader_usage.h"

namespace Dovr3D {

enum class ESurfaceFormat : uint32_t;

inline constexpr uint32_t kShaderStageCount = 6;
inline constexpr uint32_t kRenderTargetCount = 8;
inline constexpr uint32_t kViewportCount = 16;
inline constexpr uint32_t kVertexBufferCount = 33;
inline constexpr uint32_t kVertexElementCount = 34;
inline constexpr uint32_t kStreamOutputBufferCount = 4;
inline constexpr uint32_t kChromaKeyCount = 4;
inline constexpr uint32_t kTextureCoordinateCount = 16;
inline constexpr uint32_t kPixelInputCount = 32;
// The slots of each stage.
inline constexpr uint32_t kStageSamplerCount = 16;
inline constexpr uint32_t kStageTextureCount = 128;
inline constexpr uint32_t kStageConstantBufferCount = 16;
inline constexpr uint32_t kStageConstantCount = 32;
inline constexpr uint32_t kStageUavCount = 8;

// Red, green, blue and alpha, or x, y, z and w.
using SFloat4 = std::array<float, 4>;

enum class ECompareFunction : uint32_t {
    Always,
    Never,
    Less,
    Equal,
    LessEqual,
    Greater,
    NotEqual,
    GreaterEqual,
};

enum class EStencilOperation : uint32_t {
    Keep,
    Zero,
    Replace,
    IncrementSaturated,
    DecrementSaturated,
    Increment,
    Decrement,
    Invert,
};

// The hardware numbers the blend factors otherwise.
enum class EBlendFactor : uint32_t {
    Zero,
    One,
    SourceColor,
    InverseSourceColor,
    SourceAlpha,
    InverseSourceAlpha,
    DestinationAlpha,
    InverseDestinationAlpha,
    DestinationColor,
    InverseDestinationColor,
    SourceAlphaSaturated,
    BlendColor,
    InverseBlendColor,
    BlendAlpha,
    InverseBlendAlpha,
    SecondColor,
    InverseSecondColor,
    SecondAlpha,
    InverseSecondAlpha,
};

enum class EBlendOperation : uint32_t { Add, Subtract, ReverseSubtract, Minimum, Maximum };
enum class EColorClampRange : uint32_t { Unsigned, Signed, OfTargetFormat };
enum class EFillMode : uint32_t { Solid, Wireframe, Point };
// The faces that are not drawn.
enum class ECullMode : uint32_t { Both, None, Clockwise, CounterClockwise };
enum class EWinding : uint32_t { Clockwise, CounterClockwise };
enum class EProvokingVertex : uint32_t { First, Last };

// What the positions are that reach the clipper.
enum class EPositionMode : uint32_t {
    Clip = 0,
    // Pixels already, which are not clipped.
    Screen = 1,
    // Pixels as well, which are clipped all the same from generation 7 on.
    ScreenClipped = 3,
};

// How render targets are seen.
enum class EDrawMode : uint32_t {
    Ordinary,
    // Two or four pixels of 32 bits as one, for clears.
    PackedBy2,
    PackedBy4,
    // A buffer or a writable view, in an unsigned format.
    Raw,
};

constexpr uint32_t GetPixelsPerTexel(EDrawMode mode) {
    return mode == EDrawMode::PackedBy4 ? 4 : mode == EDrawMode::PackedBy2 ? 2 : 1;
}

// What a draw does to a depth buffer with hierarchical depth beside drawing.
enum class EDepthOperation : uint32_t {
    None,
    // Writes the depths that only the hierarchical depth knows.
    ResolveDepth,
    // Builds the hierarchical depth from the depths.
    ResolveHierarchy,
    // Does what ResolveDepth does; then the separate stencil goes back into the depth buffer for
    // good.
    ResolveDepthAndStencil,
    // Copies the separate stencil into the depth buffer, and goes on using it.
    ExpandStencil,
    // Takes the separate stencil from the depth buffer anew.
    TileStencil,
};

enum class EPrimitiveTopology : uint32_t {
    PointList,
    BackFacePointList,
    LineList,
    LineListWithAdjacency,
    LineStrip,
    ContinuedLineStrip,
    BackFaceLineStrip,
    ContinuedBackFaceLineStrip,
    LineStripWithAdjacency,
    LineLoop,
    TriangleList,
    TriangleListWithAdjacency,
    TriangleStrip,
    TriangleStripWithAdjacency,
    // A strip that goes on at an odd position.
    ReversedTriangleStrip,
    TriangleFan,
    UnstippledTriangleFan,
    QuadList,
    QuadStrip,
    Polygon,
    // Rectangles of three corners each: right-bottom, left-bottom, left-top.
    RectangleList,
    TiledRectangleList,
    // Patches with one control point, and so on to 32.
    FirstPatchList,
    LastPatchList = FirstPatchList + 31,
};

// The hardware's code of a topology; that of points for a number that is no topology.
constexpr uint32_t GetHardwareTopology(EPrimitiveTopology topology) {
    constexpr uint8_t kCodes[] = {0x01, 0x11, 0x02, 0x09, 0x03, 0x12, 0x13, 0x14, 0x0A, 0x10, 0x04,
        0x0B, 0x05, 0x0C, 0x0D, 0x06, 0x16, 0x07, 0x08, 0x0E, 0x0F, 0x0F};
    constexpr uint32_t kFirstPatchCode = 0x20;
    const auto index = static_cast<uint32_t>(topology);
    if (topology < EPrimitiveTopology::FirstPatchList)
        return kCodes[index];
    return topology <= EPrimitiveTopology::LastPatchList ? kFirstPatchCode + index - sizeof kCodes
                                                         : kCodes[0];
}

// Which parts of the pipeline count their work.
enum EStatistics : uint32_t {
    kCountVertexFetch = 1 << 0,
    kCountVertexStage = 1 << 1,
    kCountHullStage = 1 << 2,
    kCountDomainStage = 1 << 3,
    kCountGeometryStage = 1 << 4,
    kCountStreamOutput = 1 << 5,
    kCountClipper = 1 << 6,
    kCountPixelStage = 1 << 7,
    kCountDepthPasses = 1 << 8,
    kCountEverything = (1 << 9) - 1,
};

// With a vertex shader, element i feeds input register i.
struct SVertexElement {
    EShaderUsage usage = EShaderUsage::Unknown;
    uint32_t usageIndex = 0;
    ESurfaceFormat format{};
    uint32_t buffer = 0;
    uint32_t offset = 0; // in bytes
    bool isUsed = false;

    bool operator==(const SVertexElement&) const = default;
};

struct SChannelMask {
    bool red = true, green = true, blue = true, alpha = true;

    bool HasAll() const { return red && green && blue && alpha; }
    bool HasAny() const { return red || green || blue || alpha; }
    bool operator==(const SChannelMask&) const = default;
};

struct STargetBlendDescription {
    bool blendEnable = false;
    bool separateAlphaEnable = false;
    EBlendFactor sourceColor = EBlendFactor::One;
    EBlendFactor destinationColor = EBlendFactor::One;
    EBlendOperation colorOperation = EBlendOperation::Add;
    EBlendFactor sourceAlpha = EBlendFactor::One;
    EBlendFactor destinationAlpha = EBlendFactor::One;
    EBlendOperation alphaOperation = EBlendOperation::Add;
    bool alphaTestEnable = false;
    ECompareFunction alphaTestFunction = ECompareFunction::Always;
    EColorClampRange clampRange = EColorClampRange::OfTargetFormat;
    bool clampBeforeBlend = true;
    bool clampAfterBlend = false;
    bool ditherEnable = false;
    uint32_t ditherOffsetX = 0;
    uint32_t ditherOffsetY = 0;
    bool logicOpEnable = false;
    uint32_t logicOp = 0; // the truth table, 0 to 15
    SChannelMask writeMask;
};

struct SBlendDescription {
    bool alphaToCoverage = false;
    bool alphaToOne = false;
    std::array<STargetBlendDescription, kRenderTargetCount> targets;
};

struct SStencilFaceDescription {
    EStencilOperation pass = EStencilOperation::Keep;
    EStencilOperation depthFail = EStencilOperation::Keep;
    EStencilOperation fail = EStencilOperation::Keep;
    ECompareFunction function = ECompareFunction::Always;
    uint32_t writeMask = 0;
    uint32_t testMask = 0;
};

struct SDepthStencilDescription {
    SStencilFaceDescription front;
    SStencilFaceDescription back;
    bool twoSidedStencil = false;
    bool stencilWrite = false;
    bool stencilTest = false;
    bool depthWrite = false;
    bool depthTest = false;
    ECompareFunction depthFunction = ECompareFunction::Never;
};

struct SRasterizerDescription {
    EFillMode fillMode = EFillMode::Solid;
    EFillMode backFaceFillMode = EFillMode::Solid;
    ECullMode cullMode = ECullMode::None;
    EWinding frontWinding = EWinding::CounterClockwise;
    float depthBias = 0;
    float depthBiasClamp = 0;
    float depthBiasSlopeScale = 0;
    bool depthClip = false;
    bool scissor = false;
    bool multisampleRasterization = false;
    bool multisamplePattern = false;
    bool antialiasedLines = false;
    float lineWidth = 0;
};

template <typename Number>
struct SRange {
    Number least{};
    Number greatest{};

    // False for a NaN.
    constexpr bool Contains(Number value) const { return value >= least && value <= greatest; }
    constexpr Number Clamp(Number value) const {
        return value > greatest ? greatest : value >= least ? value : least;
    }
};

} // namespace Dovr3D
