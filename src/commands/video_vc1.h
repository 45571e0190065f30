// The video engine's commands for VC-1. Vc1DirectMode, which names buffers, is in video_engine.h.
#pragma once

#include "commands/video_engine.h"

namespace V6HDL {

struct Vorn6Vc1Picture : PipelineCommand<0x7200, 6> {
    static constexpr Field<> kWidthInMbs{1, 7, 0};
    static constexpr Field<> kHeightInMbs{1, 23, 16};
    static constexpr Field<> kFrameCodingMode{2, 1, 0};
    static constexpr Field<> kPictureType{2, 4, 2};
    static constexpr Flag kIsSecondField{2, 5};
    static constexpr Field<> kConditionalOverlap{2, 7, 6};
    static constexpr Field<> kQuantiserKinds{2, 9, 8}; // uniform, and above it half steps
    static constexpr Field<> kAlternateQuantiserConfiguration{2, 11, 10};
    static constexpr Field<> kAlternateQuantiserEdges{2, 15, 12};
    static constexpr Field<> kQuantiser{2, 20, 16};
    static constexpr Flag kImplicitQuantiser{2, 21};
    static constexpr Flag kOverlap{2, 22};
    static constexpr Flag kLoopFilter{2, 23};
    static constexpr Field<> kAlternateQuantiser{2, 28, 24};
    static constexpr Field<> kForwardDistance{3, 4, 0};
    static constexpr Flag kTwoReferences{3, 5};
    static constexpr Flag kReferenceFieldPolarity{3, 6};
    static constexpr Field<> kVectorMode{3, 9, 8};
    static constexpr Flag kFastChromaMotion{3, 10};
    static constexpr Flag kSwitchesFourVectors{3, 11};
    static constexpr Field<> kVectorRange{3, 13, 12};
    static constexpr Field<> kDifferentialVectorRange{3, 15, 14};
    static constexpr Field<> kRawBitplanes{3, 22, 16};
    static constexpr Flag kHasBitplanes{3, 23};
    static constexpr Field<> kBlockPatternTable{4, 2, 0};
    static constexpr Field<> kDcTable{4, 3, 3};
    static constexpr Field<> kChromaAcTable{4, 5, 4};
    static constexpr Field<> kLumaAcTable{4, 7, 6};
    static constexpr Field<> kMacroblockModeTable{4, 10, 8};
    static constexpr Field<> kTransformType{4, 13, 11};
    static constexpr Field<> kVectorPatternTables{4, 19, 16};
    static constexpr Field<> kVectorTable{4, 22, 20};
    static constexpr Field<> kScaleFactor{4, 31, 24};
    static constexpr Field<> kBitplanePitchMinusOne{5, 7, 0};
    static constexpr Field<> kBackwardDistance{5, 12, 8};
    static constexpr Flag kHasPredictedAnchor{5, 13};

    constexpr Vorn6Vc1Picture() {
        words[2] = 0x20000000;
        Set(kRawBitplanes, ~0u);
    }
};

struct Vorn6Vc1Prediction : PipelineCommand<0x7201, 7> {
    // The forward reference may have its intensity compensated twice, the backward one once.
    enum ECompensation : uint32_t { kForward, kForwardAgain, kBackward };

    static constexpr Flag kIsNotAdvanced{1, 2};
    static constexpr Flag kIsAdvanced{1, 3};
    static constexpr Flag kRoundingControl{1, 4};
    static constexpr Field<> kReferenceBoundaries{1, 11, 8};
    // A field is 0 for the top and 1 for the bottom one.
    static constexpr Field<> Scale(ECompensation which, uint32_t field) {
        return {2 + which, 5 + 8 * field, 8 * field};
    }
    static constexpr Field<> Shift(ECompensation which, uint32_t field) {
        return {2 + which, 21 + 8 * field, 16 + 8 * field};
    }
    static constexpr Flag IsCompensated(ECompensation which, uint32_t field) {
        return {6, (which == kBackward ? 0 : which == kForward ? 2u : 6u) + field};
    }
    static constexpr Flag kScalesRange{6, 16};
    static constexpr Flag kScalesRangeUp{6, 17};
    static constexpr Flag kFastChromaMotion{6, 18};
    static constexpr Field<> kVectorMode{6, 20, 19};
};

struct Vorn6Vc1SliceData : PipelineCommand<0x7228, 4> {
    static constexpr Field<> kSize{1, 21, 0};
    static constexpr Field<> kStart{2, 28, 0};
    static constexpr Field<> kFirstBit{3, 2, 0};
    static constexpr Field<> kNextRow{3, 23, 16};
    static constexpr Field<> kRow{3, 31, 24};
};

static_assert(Vorn6Vc1Picture::kHeader == 0x72000004 && Vorn6Vc1Prediction::kHeader == 0x72010005);

} // namespace V6HDL
