// What the VC-1 picture commands of the older bitstream engine (vorn5_bitstream.h) and of
// generation 6 have in common. They differ in the width, the pitch of the bit planes and bit 23 of
// word 2.
#pragma once

#include "commands/field.h"

namespace V6HDL {

template <uint32_t Number, size_t WordCount>
struct Vc1PictureFields : PipelineCommand<Number, WordCount> {
    static constexpr Field<> kHeightInMbs{1, 23, 16};
    static constexpr Field<> kFrameCodingMode{2, 1, 0};
    static constexpr Field<> kPictureType{2, 4, 2};
    static constexpr Flag kIsSecondField{2, 5};
    static constexpr Field<> kConditionalOverlap{2, 7, 6};
    static constexpr Field<> kQuantiserKinds{2, 9, 8}; // bit 0: uniform; bit 1: half steps
    static constexpr Field<> kAlternateQuantiserConfiguration{2, 11, 10};
    static constexpr Field<> kAlternateQuantiserEdges{2, 15, 12};
    static constexpr Field<> kQuantiser{2, 20, 16};
    static constexpr Flag kImplicitQuantiser{2, 21};
    static constexpr Flag kOverlap{2, 22};
    static constexpr Field<> kAlternateQuantiser{2, 28, 24};
    // A bit that both engines want set in every picture.
    static constexpr Flag kMustBeSet{2, 29};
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
    static constexpr Field<> kBackwardDistance{5, 12, 8};
    static constexpr Flag kHasPredictedAnchor{5, 13};

    constexpr Vc1PictureFields() { this->Set(kMustBeSet, true); }
};

} // namespace V6HDL
