// State that the GPU reads through a pointer, as far as it is the same on every generation.
#pragma once

#include "commands/field.h"
#include "commands/relocation_records.h"

namespace V6HDL {

enum class EHardwareBlendFactor : uint32_t {
    One = 1,
    SourceColor,
    SourceAlpha,
    TargetAlpha,
    TargetColor,
    SourceAlphaSaturated,
    BlendColor,
    BlendAlpha,
    SecondColor,
    SecondAlpha,
    Zero = 17,
    InverseSourceColor,
    InverseSourceAlpha,
    InverseTargetAlpha,
    InverseTargetColor,
    InverseBlendColor = 23,
    InverseBlendAlpha,
    InverseSecondColor,
    InverseSecondAlpha,
};

// How one render target blends; the states of eight targets stand together.
struct BlendState : Record<2> {
    static constexpr uint32_t kAlignment = 64;

    static constexpr Flag kEnable{0, 31};
    static constexpr Flag kSeparateAlpha{0, 30};
    static constexpr Field<> kAlphaOperation{0, 28, 26};
    static constexpr Field<EHardwareBlendFactor> kSourceAlphaFactor{0, 24, 20};
    static constexpr Field<EHardwareBlendFactor> kTargetAlphaFactor{0, 19, 15};
    static constexpr Field<> kColorOperation{0, 13, 11};
    static constexpr Field<EHardwareBlendFactor> kSourceColorFactor{0, 9, 5};
    static constexpr Field<EHardwareBlendFactor> kTargetColorFactor{0, 4, 0};
    static constexpr Flag kAlphaToCoverage{1, 31};
    static constexpr Flag kAlphaToOne{1, 30};
    static constexpr Flag kDitherCoverage{1, 29};
    static constexpr Flag kBlockAlpha{1, 27};
    static constexpr Flag kBlockRed{1, 26};
    static constexpr Flag kBlockGreen{1, 25};
    static constexpr Flag kBlockBlue{1, 24};
    static constexpr Flag kLogicEnable{1, 22};
    static constexpr Field<> kLogicOperation{1, 21, 18};
    static constexpr Flag kAlphaTest{1, 16};
    static constexpr Field<> kAlphaFunction{1, 15, 13};
    static constexpr Flag kDither{1, 12};
    static constexpr Field<> kDitherX{1, 11, 10};
    static constexpr Field<> kDitherY{1, 9, 8};
    static constexpr Field<> kClampRange{1, 3, 2};
    static constexpr Flag kClampBefore{1, 1};
    static constexpr Flag kClampAfter{1, 0};

    constexpr BlendState() : Record<2>{{0x00108021, 0x0000000A}} {}

    constexpr bool WritesColor() const {
        return !Get(kBlockRed) || !Get(kBlockGreen) || !Get(kBlockBlue);
    }
};

struct DepthStencilState : Record<3> {
    static constexpr uint32_t kAlignment = 64;

    struct SFace {
        Field<> function, fail, depthFail, pass, testMask, writeMask;
    };
    static constexpr SFace kFront{
        {0, 30, 28}, {0, 27, 25}, {0, 24, 22}, {0, 21, 19}, {1, 31, 24}, {1, 23, 16}};
    static constexpr SFace kBack{
        {0, 14, 12}, {0, 11, 9}, {0, 8, 6}, {0, 5, 3}, {1, 15, 8}, {1, 7, 0}};
    static constexpr Flag kStencilTest{0, 31};
    static constexpr Flag kStencilWrite{0, 18};
    static constexpr Flag kTwoSided{0, 15};
    static constexpr Flag kDepthTest{2, 31};
    static constexpr Field<> kDepthFunction{2, 29, 27};
    static constexpr Flag kDepthWrite{2, 26};

    constexpr DepthStencilState() : Record<3>{{0, 0, 0x08000000}} {}
};

struct ColorCalculatorState : Record<6> {
    static constexpr uint32_t kAlignment = 64;

    static constexpr Field<> kBackStencilReference{0, 31, 24};
    static constexpr Field<> kStencilReference{0, 23, 16};
    static constexpr Flag kAlphaReferenceIsFloat{0, 0};
    static constexpr Word<> kAlphaReference{1};
    static constexpr Word<float> kFloatAlphaReference{1};
    static constexpr Word<float> BlendColor(uint32_t channel) { return Word<float>{2 + channel}; }
};

// The edges of the guard band, in the coordinates of the clipper.
struct ClipViewport {
    static constexpr uint32_t kAlignment = 32;

    float leastX = 0, greatestX = 0, leastY = 0, greatestY = 0;

    constexpr bool operator==(const ClipViewport&) const = default;
};

// How the clipper's coordinates become positions on the screen: times the scale, plus the offset.
struct SetupViewport {
    static constexpr uint32_t kAlignment = 32;

    float scaleX = 0, scaleY = 0, scaleZ = 0;
    float offsetX = 0, offsetY = 0, offsetZ = 0;
    uint32_t unused[2] = {};

    constexpr bool operator==(const SetupViewport&) const = default;
};

struct DepthRange {
    static constexpr uint32_t kAlignment = 32;

    float least = 0, greatest = 0;

    constexpr bool operator==(const DepthRange&) const = default;
};

// All edges are inclusive. Nothing is drawn if left is greater than right, or top than bottom.
struct ScissorRectangle {
    static constexpr uint32_t kAlignment = 32;

    uint16_t left = 0, top = 0, right = 0, bottom = 0;

    constexpr bool operator==(const ScissorRectangle&) const = default;
};

static_assert(sizeof(ClipViewport) == 16 && sizeof(SetupViewport) == 32);
static_assert(sizeof(DepthRange) == 8 && sizeof(ScissorRectangle) == 8);

enum class ESurfaceType : uint32_t {
    Line = 0,
    Plane = 1,
    Volume = 2,
    Cube = 3,
    Buffer = 4,
    StructuredBuffer = 5,
    None = 7,
};

// The fields of a surface state that every generation has in the same place; each generation adds
// its own. Drawing and video describe their surfaces alike.
struct SurfaceState : Record<8> {
    static constexpr uint32_t kAlignment = 32;

    static constexpr Field<ESurfaceType> kType{0, 31, 29};
    static constexpr Field<> kFormat{0, 26, 18};
    static constexpr Flag kLineStride{0, 12};
    static constexpr Flag kLineStrideOffset{0, 11};
    static constexpr Flag kMipsToTheRight{0, 10};
    static constexpr Field<> kCubeFaces{0, 5, 0};
    static constexpr uint32_t kEveryCubeFace = 0x3F;
    static constexpr Word<> kAddress{1};
    static constexpr Field<> kLastSlice{3, 31, 21};
    static constexpr Field<> kSamplePattern{4, 2, 0};
    // Where the surface begins in its tile.
    static constexpr Field<> kXOffsetIn4{5, 31, 25};
    static constexpr Field<> kYOffsetIn2{5, 23, 20};
};

// A surface state as it travels in the batch. In a heap it lies without its header.
struct EncodedSurface {
    StagedSurface header;
    SurfaceState state;
};
static_assert(sizeof(EncodedSurface) == 48);

enum class ESamplerFilter : uint32_t { Nearest, Linear, Anisotropic, Monochrome = 6 };
enum class ESamplerAddressing : uint32_t { Wrap, Mirror, Clamp, Border = 4, MirrorOnce };

// The fields of a sampler that every generation has in the same place; each generation adds its
// own.
struct SamplerState : Record<4> {
    // Switches the sampler off: a kernel that reads through it gets nothing.
    static constexpr Flag kIsOff{0, 31};
    static constexpr Field<> kBaseLevel{0, 26, 22};
    static constexpr Field<> kMipFilter{0, 21, 20};
    static constexpr Field<ESamplerFilter> kMagnifyFilter{0, 19, 17};
    static constexpr Field<ESamplerFilter> kMinifyFilter{0, 16, 14};
    static constexpr Offset kBorderColor{2, 31, 5};
    static constexpr Flag kColorKey{3, 25};
    static constexpr Field<> kColorKeyNumber{3, 24, 23};
    static constexpr Field<> kColorKeyMode{3, 22, 22};
    static constexpr Field<> kAnisotropy{3, 21, 19};
    // Whether the address is rounded before filtering, for each of the coordinates u, v and r.
    static constexpr Flag kRoundMagnified[] = {{3, 18}, {3, 16}, {3, 14}};
    static constexpr Flag kRoundMinified[] = {{3, 17}, {3, 15}, {3, 13}};
};
static_assert(sizeof(SamplerState) == 16);

} // namespace V6HDL
