// The commands of generation 7 that bind depth and stencil, point to state and stream vertices out.
#pragma once

#include "commands/depth_buffers.h"
#include "commands/indirect_state.h"

namespace V6HDL::Vorn7 {

template <uint32_t Number>
struct PointToMergeState : PipelineCommand<Number, 2> {
    static constexpr Offset kOffset{1, 31, 6};
    static constexpr Flag kCounts{1, 0};
};
using PointToColorState = PointToMergeState<0x780E>;
using PointToBlendStates = PointToMergeState<0x7824>;
using PointToDepthStencil = PointToMergeState<0x7825>;

struct PointToViewports : PipelineCommand<0x7821, 2> {
    static constexpr Offset kOffset{1, 31, 6};
};

struct PointToDepthRanges : PipelineCommand<0x7823, 2> {
    static constexpr Offset kOffset{1, 31, 5};
};

struct BindDepthBuffer : PipelineCommand<0x7805, 7> {
    static constexpr Field<ESurfaceType> kType{1, 31, 29};
    static constexpr Flag kDepthWritable{1, 28};
    static constexpr Flag kStencilWritable{1, 27};
    static constexpr Flag kHierarchical{1, 22};
    static constexpr Field<EDepthFormat> kFormat{1, 20, 18};
    static constexpr Field<> kPitchLess1{1, 17, 0};
    static constexpr Word<> kAddress{2};
    static constexpr Field<> kLastRow{3, 31, 18};
    static constexpr Field<> kLastColumn{3, 17, 4};
    static constexpr Field<> kLevel{3, 3, 0};
    static constexpr Field<> kLastSlice{4, 31, 21};
    static constexpr Field<> kFirstSlice{4, 20, 10};
    static constexpr Field<int32_t> kOffsetX{5, 15, 0};
    static constexpr Field<int32_t> kOffsetY{5, 31, 16};
    static constexpr Field<> kSliceExtent{6, 31, 21};

    constexpr BindDepthBuffer() { Set(kType, ESurfaceType::None); }
};

using BindStencilBuffer = BindDepthCompanion<0x7806>;
using BindHierarchicalDepth = BindDepthCompanion<0x7807>;

struct SetDepthClearValue : PipelineCommand<0x7804, 3> {
    static constexpr Word<> kValue{1};
    static constexpr Flag kValid{2, 0};
};

inline constexpr uint32_t kStreamCount = 4;

struct ConfigureStreamOutput : PipelineCommand<0x781E, 3> {
    static constexpr Flag kEnable{1, 31};
    static constexpr Flag kRenderingOff{1, 30};
    static constexpr Field<> kRasterizedStream{1, 28, 27};
    static constexpr Flag kStatistics{1, 25};
    // Which of the output buffers are written, one bit for each.
    static constexpr Field<> kBuffers{1, 11, 8};
    // How much of a vertex each stream reads, in pairs of rows of 16 bytes.
    static constexpr Word<> kUrbReads{2};
    static constexpr Field<> UrbReadLengthLess1(uint32_t stream) {
        return {2, 8 * stream + 4, 8 * stream};
    }
    static constexpr Flag SkipsFirstPair(uint32_t stream) { return {2, 8 * stream + 5}; }
};

// What one stream writes next: components of a row of the vertex or, for a gap, so many words that
// stay as they are.
struct StreamOutputDeclaration {
    uint16_t componentMask : 4 = 0;
    uint16_t row : 6 = 0;
    uint16_t : 1;
    uint16_t isGap : 1 = 0;
    uint16_t buffer : 2 = 0;
    uint16_t : 2;
};
static_assert(sizeof(StreamOutputDeclaration) == 2);

// Says what the streams write into the output buffers. The command is followed by entries with one
// declaration for every stream, as many as the busiest stream needs.
struct DeclareStreamOutputs : PipelineCommand<0x7917, 3> {
    static constexpr uint32_t kMostEntries = 128;
    static constexpr uint32_t kEntryWords = 2;

    static constexpr Field<> kLength{0, 8, 0};
    // One bit for each buffer that the stream writes.
    static constexpr Field<> Buffers(uint32_t stream) { return {1, 4 * stream + 3, 4 * stream}; }
    static constexpr Field<> EntryCount(uint32_t stream) { return {2, 8 * stream + 7, 8 * stream}; }
};

struct BindStreamOutputBuffer : PipelineCommand<0x7918, 4> {
    static constexpr Field<> kBuffer{1, 30, 29};
    static constexpr Field<> kPitch{1, 11, 0};
    static constexpr Word<> kStart{2};
    static constexpr Word<> kEnd{3};
};
using StreamOutputRecord = BufferRangeRecord<0x7918>;

} // namespace V6HDL::Vorn7
