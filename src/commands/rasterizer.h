// The commands between the last vertex stage and the pixel stage, and the small ones beside them.
#pragma once

#include "commands/field.h"

namespace V6HDL {

enum class EClipMode : uint32_t { Clip = 0, RejectAll = 3, AcceptAll = 4 };

struct ConfigureClipper : PipelineCommand<0x7812, 4> {
    // The winding, early culling and the cull mode are here from generation 7 on.
    static constexpr Field<> kFrontWinding{1, 20, 20};
    static constexpr Flag kEarlyCull{1, 18};
    static constexpr Field<> kCullMode{1, 17, 16};

    static constexpr Flag kStatistics{1, 10};
    static constexpr Field<> kCullDistances{1, 7, 0};
    static constexpr Flag kEnable{2, 31};
    static constexpr Flag kXYTest{2, 28};
    static constexpr Flag kZTest{2, 27};
    static constexpr Flag kGuardBandTest{2, 26};
    static constexpr Field<> kClipDistances{2, 23, 16};
    static constexpr Field<EClipMode> kMode{2, 15, 13};
    static constexpr Flag kPretransformed{2, 9};
    static constexpr Flag kNonPerspectiveSets{2, 8};
    // The smallest and the greatest width of a point, in eighths of a pixel.
    static constexpr Field<> kLeastPointWidth{3, 27, 17};
    static constexpr Field<> kGreatestPointWidth{3, 16, 6};
    static constexpr Flag kFirstSliceOnly{3, 5};
    static constexpr Field<> kLastViewport{3, 3, 0};

    constexpr ConfigureClipper() {
        words[2] = 0x40000001;
        Set(kFirstSliceOnly, true);
    }
};

// The command as generation 7 has it. Generation 6 sends the same words, and those of
// MapPixelInputs, in one command.
struct ConfigureRasterizer : PipelineCommand<0x7813, 7> {
    // The format of the depth buffer, which the command has from generation 7 on.
    static constexpr Field<> kDepthFormat{1, 14, 12};
    static constexpr Flag kStatistics{1, 10};
    static constexpr Flag kBiasSolid{1, 9};
    static constexpr Flag kBiasWireframe{1, 8};
    static constexpr Flag kBiasPoint{1, 7};
    static constexpr Field<> kFrontFill{1, 6, 5};
    static constexpr Field<> kBackFill{1, 4, 3};
    static constexpr Flag kViewportTransform{1, 1};
    static constexpr Field<> kFrontWinding{1, 0, 0};
    static constexpr Flag kSmoothLines{2, 31};
    static constexpr Field<> kCullMode{2, 30, 29};
    static constexpr uint32_t kLineWidthFractionBits = 7;
    static constexpr Field<> kLineWidth{2, 27, 18};
    static constexpr Field<> kSmoothLineRegion{2, 17, 16};
    static constexpr Flag kScissor{2, 11};
    static constexpr Field<> kMultisampleMode{2, 9, 8};
    static constexpr Flag kLastPixel{3, 31};
    static constexpr Field<> kTriangleProvokingVertex{3, 30, 29};
    static constexpr Field<> kLineProvokingVertex{3, 28, 27};
    static constexpr Field<> kFanProvokingVertex{3, 26, 25};
    static constexpr Flag kPointWidthFromState{3, 11};
    static constexpr uint32_t kPointWidthFractionBits = 3;
    static constexpr Field<> kPointWidth{3, 10, 0};
    static constexpr Word<float> kDepthBias{4};
    static constexpr Word<float> kDepthBiasSlope{5};
    static constexpr Word<float> kDepthBiasClamp{6};

    constexpr ConfigureRasterizer() {
        words[1] = 0x00000801;
        words[2] = 0x20020000;
        words[3] = 0x02004808;
    }
};

// What an input of the pixel stage reads in place of a vertex's output.
enum class EAttributeConstant : uint32_t { Zeros, Unfed, Ones, PrimitiveId };

// Which output of the last vertex stage feeds which attribute of the pixel stage.
struct MapPixelInputs : PipelineCommand<0x781F, 14> {
    // So many attributes can be given any output. Those with higher numbers take the output of the
    // same number.
    static constexpr uint32_t kMappedAttributes = 16;
    static constexpr uint32_t kAllComponents = 0xF;

    static constexpr Field<> kAttributeCount{1, 27, 22};
    static constexpr Flag kRemap{1, 21};
    static constexpr Field<> kSpriteOrigin{1, 20, 20};
    // Which part of a vertex in the URB is read. Length and offset count pairs of rows of 16 bytes.
    static constexpr Field<> kUrbReadLength{1, 15, 11};
    static constexpr Field<> kUrbReadOffset{1, 9, 4};
    // Which attributes get the coordinates of a point's sprite, and which are not interpolated: one
    // bit for each attribute.
    static constexpr Word<> kSpriteCoordinates{10};
    static constexpr Word<> kFlat{11};

    static constexpr Field<> Entry(uint32_t attribute) {
        return InEntry<uint32_t>(attribute, 15, 0);
    }
    static constexpr Field<> Source(uint32_t attribute) {
        return InEntry<uint32_t>(attribute, 4, 0);
    }
    static constexpr Field<EAttributeConstant> Constant(uint32_t attribute) {
        return InEntry<EAttributeConstant>(attribute, 10, 9);
    }
    // Which components of an attribute take a constant in place of the vertex's output: one bit
    // each, x lowest.
    static constexpr Field<> Overrides(uint32_t attribute) {
        return InEntry<uint32_t>(attribute, 15, 12);
    }
    // Which components of an attribute are interpolated the shorter way round, as on a cylinder:
    // one bit each, x lowest.
    static constexpr Field<> Wraps(uint32_t attribute) {
        return {12 + attribute / 8, attribute % 8 * 4 + 3, attribute % 8 * 4};
    }

private:
    template <typename Value>
    static constexpr Field<Value> InEntry(uint32_t attribute, uint32_t high, uint32_t low) {
        const uint32_t half = attribute % 2 * 16;
        return {2 + attribute / 2, half + high, half + low};
    }
};

// Nothing is drawn outside the rectangle; all its edges are inclusive.
struct DrawRectangle : PipelineCommand<0x7900, 4> {
    static constexpr Field<> kLeft{1, 15, 0};
    static constexpr Field<> kTop{1, 31, 16};
    static constexpr Field<> kRight{2, 15, 0};
    static constexpr Field<> kBottom{2, 31, 16};
    static constexpr Field<int32_t> kOriginX{3, 15, 0};
    static constexpr Field<int32_t> kOriginY{3, 31, 16};
};

// Says where the samples lie in each pixel. On generation 6 the last word is idle.
struct SetSamplePositions : Record<4> {
    static constexpr uint32_t kOpening = 0x790D << 16;

    // Pixels lie at whole coordinates, not between them.
    static constexpr Flag kPixelsAtCorners{1, 4};
    static constexpr Field<> kSampleCountCode{1, 3, 1};
    // Where the samples lie in the pixel, in sixteenths of it: one byte for each sample, x in the
    // high half and y in the low one.
    static constexpr Word<> kFirstFourPositions{2};
    static constexpr Word<> kLastFourPositions{3};

    constexpr SetSamplePositions() { Set(kPixelsAtCorners, true); }
};

struct SetSampleMask : PipelineCommand<0x7818, 2> {
    static constexpr Field<> kMask{1, 7, 0};

    constexpr SetSampleMask() { Set(kMask, 1); }
};

struct SetLineSmoothing : PipelineCommand<0x790A, 3> {
    constexpr SetLineSmoothing() {
        words[1] = 0x00540092;
        words[2] = 0x00350092;
    }
};

struct SetLineStipple : PipelineCommand<0x7908, 3> {
    static constexpr Field<> kPattern{1, 15, 0};
    static constexpr Field<> kRepeat{2, 8, 0};
    // The reciprocal of the repeat count: generation 6 keeps 13 bits of fraction, generation 7 16.
    static constexpr Field<> kInverseRepeat13{2, 31, 16};
    static constexpr Field<> kInverseRepeat16{2, 31, 15};
};

struct SetPolygonStippleOffset : PipelineCommand<0x7906, 2> {
    static constexpr Field<> kX{1, 12, 8};
    static constexpr Field<> kY{1, 4, 0};
};

struct SetPolygonStipplePattern : PipelineCommand<0x7907, 33> {
    static constexpr uint32_t kRowCount = 32;
    static constexpr Word<> Row(uint32_t row) { return Word<>{1 + row}; }
};

struct PointToScissor : PipelineCommand<0x780F, 2> {
    static constexpr Offset kOffset{1, 31, 5};
};

} // namespace V6HDL
