// The VC-1 commands that generation 7 has changed or added, and the macroblock command of all
// generations. Fields keep the names that they have in the commands of generation 6.
#pragma once

#include "commands/video_mpeg2.h"
#include "commands/video_vc1.h"

namespace V6HDL {

struct Vc1Picture : PipelineCommand<0x7221, 6> {
    static constexpr Field<> kWidthInMbsMinusOne{1, 7, 0};
    static constexpr Field<> kHeightInMbsMinusOne{1, 23, 16};
    static constexpr Flag kIsAdvanced{2, 0};
    static constexpr Flag kIsSecondField{2, 3};
    static constexpr Flag kOverlap{2, 4};
    static constexpr Flag kLoopFilter{2, 5};
    static constexpr Field<> kVectorPrecision{2, 11, 8};
    static constexpr Flag kRoundingControl{2, 13};
    static constexpr Flag kImplicitQuantiser{2, 14};
    static constexpr Flag kHasPredictedAnchor{2, 15};
    static constexpr Field<> kBitplanePitchMinusOne{2, 31, 24};
    static constexpr Field<> kScaleFactor{3, 7, 0};
    static constexpr Field<> kQuantiser{3, 12, 8};
    static constexpr Field<> kAlternateQuantiser{3, 20, 16};
    static constexpr Field<> kFrameCodingMode{3, 25, 24};
    static constexpr Field<> kPictureType{3, 28, 26};
    static constexpr Field<> kConditionalOverlap{3, 30, 29};
    static constexpr Field<> kQuantiserKinds{4, 1, 0};
    static constexpr Field<> kAlternateQuantiserConfiguration{4, 3, 2};
    static constexpr Field<> kAlternateQuantiserEdges{4, 7, 4};
    static constexpr Field<> kVectorRange{4, 9, 8};
    static constexpr Field<> kDifferentialVectorRange{4, 11, 10};
    static constexpr Field<> kForwardDistance{4, 19, 16};
    static constexpr Field<> kBackwardDistance{4, 23, 20};
    static constexpr Flag kTwoReferences{4, 24};
    static constexpr Flag kReferenceFieldPolarity{4, 25};
    static constexpr Flag kFastChromaMotion{4, 26};
    static constexpr Flag kSwitchesFourVectors{4, 27};
    static constexpr Field<> kVectorMode{4, 29, 28};
    static constexpr Field<> kBlockPatternTable{5, 2, 0};
    static constexpr Field<> kDcTable{5, 3, 3};
    static constexpr Field<> kChromaAcTable{5, 5, 4};
    static constexpr Field<> kLumaAcTable{5, 7, 6};
    static constexpr Field<> kMacroblockModeTable{5, 10, 8};
    static constexpr Field<> kTransformType{5, 13, 11};
    static constexpr Field<> kVectorPatternTables{5, 19, 16};
    static constexpr Field<> kVectorTable{5, 22, 20};
    static constexpr Field<> kRawBitplanes{5, 30, 24};
    static constexpr Flag kHasBitplanes{5, 31};

    constexpr Vc1Picture() { Set(kRawBitplanes, ~0u); }
};

// Describes a VC-1 picture to an engine that parses the picture's header by itself.
struct Vc1ShortPicture : PipelineCommand<0x7220, 5> {
    static constexpr Field<> kWidthInMbsMinusOne{1, 7, 0};
    static constexpr Field<> kHeightInMbsMinusOne{1, 23, 16};
    static constexpr Field<> kStructure{2, 1, 0};
    static constexpr Flag kIsSecondField{2, 3};
    static constexpr Flag kIsIntra{2, 4};
    static constexpr Flag kIsBidirectional{2, 5};
    static constexpr Flag kIsAdvanced{2, 11};
    static constexpr Field<> kVectorPrecision{2, 19, 16};
    static constexpr Flag kRoundingControl{2, 23};
    // Bit 0 of this field allows transforms of different sizes. The bits above it say how the
    // quantiser may change between macroblocks.
    static constexpr Field<> kTransformTools{3, 2, 0};
    // Flags for extended vectors, fast chroma motion, loop filter, reference distance, pan and
    // scan.
    static constexpr Field<> kEntryPointFlags{3, 7, 3};
    // The greatest number of B frames, range reduction, synchronisation markers, resolutions,
    // quantiser.
    static constexpr Field<> kSequenceFields{3, 15, 8};
    static constexpr Field<> kProgressiveType{3, 23, 22};
    static constexpr Field<> kBitplanePitchMinusOne{3, 27, 24};
    static constexpr Flag kOverlap{3, 30};
    // Flags for extended differential vectors and segmented frames.
    static constexpr Field<> kInterlaceFlags{4, 1, 0};
    // Flags for interpolation, frame counter, interlace, pull-down, post-processing.
    static constexpr Field<> kSequenceFlags{4, 7, 3};

    constexpr Vc1ShortPicture() {
        words[2] = 1 << 15;
        words[3] = 1 << 29;
        words[4] = 1 << 2;
    }
};

struct Vc1Prediction : PipelineCommand<0x7201, 6> {
    static constexpr Field<> kReferenceBoundaries{1, 7, 4};
    static constexpr Field<> kCompensated{1, 15, 8};

    constexpr explicit Vc1Prediction(const Vorn6Vc1Prediction& from) {
        Set(kReferenceBoundaries, from.Get(from.kReferenceBoundaries));
        Set(kCompensated, from.words[6]);
        for (uint32_t word = 2; word < kWordCount; ++word)
            words[word] = from.words[word];
    }
};

struct Vc1SliceData : PipelineCommand<0x7228, 5> {
    static constexpr Field<> kSize{1, 23, 0};
    static constexpr Field<> kStart{2, 28, 0};
    static constexpr Field<> kNextRow{3, 7, 0};
    static constexpr Field<> kRow{3, 23, 16};
    static constexpr Field<> kFirstBit{4, 2, 0};
};

struct Vc1Macroblock : MacroblockFields<18> {
    static constexpr Flag kChromaRefersToBottom{7, 26};
    static constexpr Flag kSwitchesFields{7, 22};
    static constexpr Flag kOverlap{7, 20};
    static constexpr Flag kFourVectors{7, 19};
    static constexpr Field<> kIntraBlocks{7, 15, 12};
    static constexpr Flag kIntraChroma{7, 5};
    static constexpr Flag kLastRow{7, 4};
    static constexpr Flag LumaOverlapsTop(uint32_t block) { return {8, 16 + block}; }
    static constexpr Flag LumaOverlapsLeft(uint32_t block) { return {8, 20 + block}; }
    static constexpr Flag kChromaOverlapsTop{8, 24};
    static constexpr Flag kChromaOverlapsLeft{8, 25};
    static constexpr Word<> kChromaVector{13};
    // The words of transforms and filters have one byte for each block.
    static constexpr Word<> kLumaTransforms{14};
    static constexpr Field<> kChromaTransforms{15, 15, 0};
    static constexpr Word<> kLumaFilters{16};
    static constexpr Field<> kChromaFilters{17, 15, 0};
};

static_assert(Vc1Picture::kHeader == 0x72210004 && Vc1Macroblock::kHeader == 0x70290010);

} // namespace V6HDL
