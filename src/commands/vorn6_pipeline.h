// The pipeline commands that only generation 6 has in this form.
#pragma once

#include <algorithm>
#include <iterator>

#include "commands/depth_buffers.h"
#include "commands/indirect_state.h"
#include "commands/rasterizer.h"
#include "commands/shader_stages.h"

namespace V6HDL::Vorn6 {

struct ConfigureGeometryStage : KernelStage<0x7811, 7> {
    static constexpr Field<> kUrbReadLength{4, 16, 11};
    static constexpr Field<> kUrbReadOffset{4, 9, 4};
    static constexpr Field<> kFirstRegister{4, 3, 0};
    static constexpr Field<> kLastThread{5, 31, 25};
    static constexpr Flag kStatistics{5, 10};
    static constexpr Flag kStreamOutputStatistics{5, 9};
    static constexpr Flag kRasterizing{5, 8};
    static constexpr Flag kReorder{6, 30};
    static constexpr Flag kDropAdjacency{6, 29};
    static constexpr Flag kStreamOutputIndex{6, 28};
    static constexpr Flag kEnable{6, 15};
};

struct ConfigureRasterizer : PipelineCommand<0x7813, 20> {
    constexpr ConfigureRasterizer(
        const V6HDL::ConfigureRasterizer& rasterizer, const MapPixelInputs& inputs) {
        words[1] = inputs.words[1];
        uint32_t* rest = std::copy(rasterizer.words + 1, std::end(rasterizer.words), words + 2);
        std::copy(inputs.words + 2, std::end(inputs.words), rest);
    }
};

// Generation 6 has the tests before and after the kernel in the same command.
struct ConfigurePixelStage : KernelStage<0x7814, 9> {
    static constexpr Flag kHasSamplers{2, 30};
    static constexpr Flag kStatistics{4, 31};
    static constexpr Flag kDepthClear{4, 30};
    static constexpr Flag kDepthResolve{4, 28};
    static constexpr Flag kHierarchicalResolve{4, 27};
    static constexpr Field<> kLastThread{5, 31, 25};
    static constexpr Flag kMayDiscard{5, 22};
    static constexpr Flag kWritesDepth{5, 21};
    static constexpr Flag kNeedsDepth{5, 20};
    static constexpr Flag kDispatch{5, 19};
    static constexpr Field<> kSmoothLineRegion{5, 17, 16};
    static constexpr Field<> kLineEndRegion{5, 15, 14};
    static constexpr Flag kPolygonStipple{5, 13};
    static constexpr Flag kLineStipple{5, 11};
    static constexpr Flag kPayloadHasCoverage{5, 9};
    static constexpr Flag kNeedsW{5, 8};
    static constexpr Flag kTwoSourceBlend{5, 7};
    static constexpr Flag kDispatch32{5, 2};
    static constexpr Flag kDispatch16{5, 1};
    static constexpr Flag kDispatch8{5, 0};
    static constexpr Field<> kAttributeCount{6, 25, 20};
    static constexpr Field<> kXYOffsetMode{6, 19, 18};
    static constexpr Field<> kZWMode{6, 17, 16};
    static constexpr Field<> kBarycentricSets{6, 15, 10};
    static constexpr Field<> kMultisampleMode{6, 2, 1};
    static constexpr Flag kPerPixel{6, 0};
    // The pixel stage can have up to three kernels, for different numbers of pixels. These are
    // their addresses, and the first register of each that gets data.
    static constexpr Offset kKernels[] = {{1, 31, 6}, {7, 31, 6}, {8, 31, 6}};
    static constexpr Field<> kFirstRegisters[] = {{4, 22, 16}, {4, 14, 8}, {4, 6, 0}};

    constexpr ConfigurePixelStage() { Set(kLegacyFloats, true); }
};

// Hands constants to a shader stage. The commands of the vertex, geometry and pixel stage have
// consecutive numbers. Two idle words follow each.
struct PushConstants : Record<7> {
    static constexpr Flag Valid(uint32_t buffer) { return {0, 12 + buffer}; }
    static constexpr Offset Start(uint32_t buffer) { return {1 + buffer, 31, 5}; }
    // The last register of the buffer; a register has 32 bytes.
    static constexpr Field<> LastRegister(uint32_t buffer) { return {1 + buffer, 4, 0}; }

    constexpr explicit PushConstants(uint32_t number) : Record<7>{{HeaderWord(number << 16, 5)}} {}
};
inline constexpr PushConstants kPushVertexConstants{0x7815};
inline constexpr PushConstants kPushGeometryConstants{0x7816};
inline constexpr PushConstants kPushPixelConstants{0x7817};

// A pointer and the bit that says whether the GPU takes it over.
struct SPointerFields {
    Offset offset;
    Flag counts;
};

struct PointToMergeStates : PipelineCommand<0x780E, 4> {
    static constexpr SPointerFields kBlend{{1, 31, 6}, {1, 0}};
    static constexpr SPointerFields kDepthStencil{{2, 31, 6}, {2, 0}};
    static constexpr SPointerFields kColorCalculator{{3, 31, 6}, {3, 0}};
};

struct PointToViewports : PipelineCommand<0x780D, 4> {
    static constexpr SPointerFields kClip{{1, 31, 5}, {0, 10}};
    static constexpr SPointerFields kSetup{{2, 31, 5}, {0, 11}};
    static constexpr SPointerFields kDepthRange{{3, 31, 5}, {0, 12}};
};

template <uint32_t Number>
struct StagePointers : PipelineCommand<Number, 4> {
    // The fields for the pointers of the vertex, geometry and pixel stage.
    static constexpr SPointerFields kStages[] = {
        {{1, 31, 5}, {0, 8}}, {{2, 31, 5}, {0, 9}}, {{3, 31, 5}, {0, 12}}};
};
using BindSamplers = StagePointers<0x7802>;
using BindSurfaces = StagePointers<0x7801>;

// Divides the URB between the vertex and the geometry stage. The sizes of entries count units of
// 128 bytes.
struct PartitionUrb : PipelineCommand<0x7805, 3> {
    static constexpr Field<> kVertexSizeLess1{1, 31, 16};
    static constexpr Field<> kVertexEntries{1, 15, 0};
    static constexpr Field<> kGeometryEntries{2, 17, 8};
    static constexpr Field<> kGeometrySizeLess1{2, 2, 0};
};

struct SetStreamOutputIndex : PipelineCommand<0x790B, 4> {
    static constexpr Field<> kBuffer{1, 30, 29};
    static constexpr Flag kLoadVertexCount{1, 0};
    static constexpr Word<> kIndex{2};
    static constexpr Word<> kIndexLimit{3};
};

struct BindDepthBuffer : PipelineCommand<0x7905, 7> {
    static constexpr Field<ESurfaceType> kType{1, 31, 29};
    static constexpr Flag kTiled{1, 27};
    static constexpr Flag kTiledY{1, 26};
    static constexpr Flag kHierarchical{1, 22};
    static constexpr Flag kSeparateStencil{1, 21};
    static constexpr Field<EDepthFormat> kFormat{1, 20, 18};
    static constexpr Field<> kPitchLess1{1, 16, 0};
    static constexpr Word<> kAddress{2};
    static constexpr Field<> kLastRow{3, 31, 19};
    static constexpr Field<> kLastColumn{3, 18, 6};
    static constexpr Field<> kLevel{3, 5, 2};
    static constexpr Flag kMipsToTheRight{3, 1};
    static constexpr Field<> kLastSlice{4, 31, 21};
    static constexpr Field<> kFirstSlice{4, 20, 10};
    static constexpr Field<> kSliceExtent{4, 9, 1};
    static constexpr Field<int32_t> kOffsetX{5, 15, 0};
    static constexpr Field<int32_t> kOffsetY{5, 31, 16};

    constexpr BindDepthBuffer() {
        Set(kType, ESurfaceType::None);
        Set(kTiledY, true);
    }
};

using BindStencilBuffer = BindDepthCompanion<0x790E>;
using BindHierarchicalDepth = BindDepthCompanion<0x790F>;

// Sets the depth that a fast clear stands for. An idle word follows the command.
struct SetDepthClearValue : PipelineCommand<0x7910, 2, 3> {
    static constexpr Flag kValid{0, 15};
    static constexpr Word<> kValue{1};
};

} // namespace V6HDL::Vorn6
