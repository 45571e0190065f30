// The video engine's commands for AVC. AvcDirectMode, which names buffers, is in video_engine.h.
#pragma once

#include "commands/video_engine.h"

namespace V6HDL {

// ByteAt and HalfAt give the field of one value in a row of bytes or 16-bit halves that begins at a
// word.
constexpr Field<> ByteAt(uint32_t firstWord, uint32_t index) {
    return {firstWord + index / 4, 8 * (index % 4) + 7, 8 * (index % 4)};
}
constexpr Field<> HalfAt(uint32_t firstWord, uint32_t index) {
    return {firstWord + index / 2, 16 * (index % 2) + 15, 16 * (index % 2)};
}

enum class EAvcStructure : uint32_t { Frame, TopField, BottomField = 3 };

template <size_t WordCount>
struct AvcPictureFields : PipelineCommand<0x7100, WordCount> {
    static constexpr Field<> kFrameMacroblocks{1, 15, 0};
    static constexpr Field<EAvcStructure> kStructure{3, 9, 8};
    static constexpr Field<> kWeightedBipredIdc{3, 11, 10};
    static constexpr Flag kWeightedPrediction{3, 12};
    static constexpr Field<> kChromaQpOffset{3, 20, 16};
    static constexpr Field<> kSecondChromaQpOffset{3, 28, 24};
    static constexpr Flag kIsField{4, 0};
    static constexpr Flag kIsMbaff{4, 1};
    static constexpr Flag kFrameMacroblocksOnly{4, 2};
    static constexpr Flag kTransform8x8{4, 3};
    static constexpr Flag kDirect8x8Inference{4, 4};
    static constexpr Flag kConstrainedIntra{4, 5};
    static constexpr Flag kIsDisposable{4, 6};
    static constexpr Flag kCabac{4, 7};
    static constexpr Field<> kChromaFormat{4, 11, 10};
};

struct Vorn6AvcPicture : AvcPictureFields<13> {
    static constexpr Field<> kWidthInMbs{2, 7, 0};
    static constexpr Field<> kFrameHeightInMbs{2, 23, 16};

    constexpr Vorn6AvcPicture() { words[3] = 0x1410; }
};

// Describes an AVC picture. Generation 7.5 reads the last word, generation 7 doesn't.
struct AvcPicture : AvcPictureFields<17> {
    static constexpr Field<> kLength{0, 15, 0};
    static constexpr Field<> kWidthInMbsMinusOne{2, 7, 0};
    static constexpr Field<> kFrameHeightInMbsMinusOne{2, 23, 16};
    // The engine reads the fields from here on when it parses slice headers itself.
    static constexpr Field<> kInitialQpMinus26{13, 7, 0};
    static constexpr Field<> kDefaultList0Count{13, 13, 8};
    static constexpr Field<> kDefaultList1Count{13, 21, 16};
    static constexpr Field<> kReferenceCount{13, 28, 24};
    static constexpr Flag kPictureOrderPresent{14, 0};
    static constexpr Flag kDeltaOrderAlwaysZero{14, 1};
    static constexpr Field<> kOrderCountType{14, 3, 2};
    static constexpr Field<> kSliceGroupMapType{14, 10, 8};
    static constexpr Flag kRedundantCountPresent{14, 11};
    static constexpr Field<> kSliceGroupsMinusOne{14, 14, 12};
    static constexpr Flag kDeblockingControlPresent{14, 15};
    static constexpr Field<> kLog2MaxFrameNumMinus4{14, 23, 16};
    static constexpr Field<> kLog2MaxOrderCountLsbMinus4{14, 31, 24};
    static constexpr Field<> kSliceGroupChangeRateMinusOne{15, 15, 0};
    static constexpr Field<> kFrameNum{15, 31, 16};
    static constexpr Field<> kViewId{16, 9, 0};
    static constexpr Field<> InterViewCount(uint32_t list) {
        return {16, 15 + 6 * list, 12 + 6 * list};
    }

    constexpr AvcPicture() { words[5] = 0x08000000; }
};

// All eight matrices in raster order: six of 4 x 4, then two of 8 x 8. From generation 7 on, a
// QuantMatrix for each EAvcMatrixKind takes the place of this command.
struct Vorn6AvcMatrices : PipelineCommand<0x7101, 58> {
    constexpr explicit Vorn6AvcMatrices(std::span<const uint8_t, 224> values) {
        words[1] = 0xFF;
        for (uint32_t i = 0; i < values.size(); ++i)
            Set(ByteAt(2, i), values[i]);
    }
};
enum EAvcMatrixKind : uint32_t { kAvcIntra4x4, kAvcInter4x4, kAvcIntra8x8, kAvcInter8x8 };

struct AvcSlice : PipelineCommand<0x7103, 11> {
    static constexpr Field<> kType{1, 3, 0}; // 0 for P, 1 for B, 2 for I
    static constexpr Field<> kLumaLog2Denominator{2, 2, 0};
    static constexpr Field<> kChromaLog2Denominator{2, 10, 8};
    static constexpr Field<> kList0Count{2, 21, 16};
    static constexpr Field<> kList1Count{2, 29, 24};
    static constexpr Field<> kAlphaOffset{3, 3, 0};
    static constexpr Field<> kBetaOffset{3, 11, 8};
    static constexpr Field<> kQp{3, 21, 16};
    static constexpr Field<> kCabacInitIdc{3, 25, 24};
    static constexpr Field<> kDisableDeblockingIdc{3, 28, 27};
    static constexpr Flag kSpatialDirect{3, 29};
    // weighted_pred_flag for a P slice, weighted_bipred_idc for a B slice.
    static constexpr Field<> kWeightedPrediction{3, 31, 30};
    static constexpr Field<> kFirstMacroblock{4, 14, 0};
    static constexpr Field<> kColumn{4, 23, 16};
    static constexpr Field<> kRow{4, 31, 24};
    static constexpr Field<> kNextColumn{5, 8, 0};
    static constexpr Field<> kNextRow{5, 24, 16};
    static constexpr Flag kIsLast{6, 19};
};

struct AvcReferences : PipelineCommand<0x7104, 10> {
    static constexpr uint32_t kEntryCount = 32;
    static constexpr Field<> kList{1, 0, 0};
    static constexpr Field<> Entry(uint32_t index) { return ByteAt(2, index); }
    // An entry of a reference list is a frame store's number together with these flags.
    static constexpr uint32_t kBottomField = 0x01;
    static constexpr uint32_t FrameStore(uint32_t store) { return store % 16 << 1; }
    static constexpr uint32_t kField = 0x20;
    static constexpr uint32_t kLongTerm = 0x40;
    static constexpr uint32_t kNonExisting = 0x80;

    constexpr explicit AvcReferences(uint32_t list) {
        Set(kList, list);
        for (uint32_t index = 0; index < kEntryCount; ++index)
            Set(Entry(index), kNonExisting);
    }
};

struct AvcWeights : PipelineCommand<0x7105, 98> {
    static constexpr Field<> kList{1, 0, 0};
    // Component 0 is luma, 1 is Cb and 2 is Cr.
    static constexpr Field<> Weight(uint32_t entry, uint32_t component) {
        return {2 + 3 * entry + component, 15, 0};
    }
    static constexpr Field<> WeightOffset(uint32_t entry, uint32_t component) {
        return {2 + 3 * entry + component, 31, 16};
    }
};

// Only generation 7.5 has this command: the number by which the application calls the picture in
// each frame store.
struct AvcPictureIds : PipelineCommand<0x7125, 10> {
    static constexpr Flag kIsOff{1, 0};
    static constexpr Field<> Id(uint32_t store) { return HalfAt(2, store); }
    static constexpr uint32_t kNoId = 0xFFFF;

    constexpr AvcPictureIds() { Set(kIsOff, true); }
};

// Describes the frame stores to an engine that parses slice headers itself. On generation 7 the
// words about views are idle.
struct AvcFrameStores : PipelineCommand<0x7126, 27> {
    static constexpr Field<> kLength{0, 15, 0};
    static constexpr Flag IsNonExisting(uint32_t store) { return {1, store}; }
    static constexpr Flag IsLongTerm(uint32_t store) { return {1, 16 + store}; }
    static constexpr Field<> UsedFields(uint32_t store) { return {2, 2 * store + 1, 2 * store}; }
    static constexpr Field<> FrameNum(uint32_t store) { return HalfAt(3, store); }
    static constexpr Field<> ViewId(uint32_t store) { return HalfAt(11, store); }
    static constexpr Field<> InterViewId(uint32_t list, uint32_t store) {
        return ByteAt(19 + 4 * list, store);
    }
    static constexpr uint32_t kNoView = 15;
};

struct AvcNextSlice : PipelineCommand<0x7127, 3> {
    static constexpr Field<> kSize{1, 23, 0};
    static constexpr Field<> kStart{2, 28, 0};
};

struct AvcSliceData : PipelineCommand<0x7128, 6> {
    static constexpr Field<> kVorn6Size{1, 21, 0};
    static constexpr Field<> kSize{1, 23, 0};
    static constexpr Field<> kStart{2, 28, 0};
    // Which bit of its byte is the first one of the slice's data. Generation 6 counts from the
    // lowest bit, later ones from the highest.
    static constexpr Field<> kFirstBit{4, 2, 0};
    static constexpr Flag kIsLast{4, 3};
    static constexpr Flag kVorn6BeginsWithHeader{4, 6};
    static constexpr Flag kFixesSkippedMacroblocks{4, 7};
    // The size of the slice's header without its emulation prevention bytes.
    static constexpr Field<> kHeaderBytes{4, 31, 16};
};

static_assert(Vorn6AvcPicture::kHeader == 0x7100000B && AvcPicture::kHeader == 0x7100000F);
static_assert(Vorn6AvcMatrices::kHeader == 0x71010038 && AvcWeights::kHeader == 0x71050060);
static_assert(AvcFrameStores::kHeader == 0x71260019 && AvcSliceData::kHeader == 0x71280004);

} // namespace V6HDL
