// The video engine's commands for MPEG-2.
#pragma once

#include "commands/video_engine.h"

namespace V6HDL {

template <size_t WordCount>
struct Mpeg2PictureFields : PipelineCommand<0x7300, WordCount> {
    // `which` counts forward horizontal, forward vertical, backward horizontal, backward vertical.
    static constexpr Field<> FCode(uint32_t which) { return {1, 19 + 4 * which, 16 + 4 * which}; }
    static constexpr Field<> kIntraDcPrecision{1, 15, 14};
    static constexpr Field<> kStructure{1, 13, 12};
    static constexpr Flag kTopFieldFirst{1, 11};
    // Five flags, from the lowest bit: alternate scan, intra VLC format, quantiser scale type,
    // concealment vectors, frame prediction.
    static constexpr Field<> kCodingFlags{1, 10, 6};
    static constexpr Field<> kCodingType{2, 10, 9};
};

struct Vorn6Mpeg2Picture : Mpeg2PictureFields<4> {
    static constexpr Field<> kWidthInMbs{3, 7, 0};
    static constexpr Field<> kFrameHeightInMbs{3, 23, 16};
};

struct Mpeg2Picture : Mpeg2PictureFields<13> {
    static constexpr Field<> kWidthInMbsMinusOne{3, 15, 0};
    static constexpr Field<> kFrameHeightInMbsMinusOne{3, 31, 16};
    // An encoder sets these three flags when it packs a picture once more.
    static constexpr Flag kReadsMacroblockStatus{4, 15};
    static constexpr Flag kControlsMacroblockRate{5, 9};
    static constexpr Flag kIsRepeatedPass{5, 16};

    // The command has limits for the size of a picture and its macroblocks, which only an encoder
    // heeds. They begin as wide as they can be.
    constexpr Mpeg2Picture() {
        words[6] = 0x0FFF0FFF;
        words[10] = 0x8FFF0000;
    }
};

// An MPEG-2 quantisation matrix on generation 6. Kind 0 is the matrix of intra blocks, 1 that of
// all others; in QuantMatrix, which later generations have, too.
using Vorn6Mpeg2Matrix = MatrixCommand<0x7301>;

struct Mpeg2SliceData : PipelineCommand<0x7328, 5> {
    static constexpr Field<> kSize{1, 16, 0};
    static constexpr Field<> kStart{2, 28, 0};
    static constexpr Field<> kColumn{3, 30, 24};
    static constexpr Field<> kRow{3, 22, 16};
    static constexpr Field<> kMacroblockCount{3, 14, 8};
    static constexpr Flag kIsLastSlice{3, 5};
    static constexpr Flag kEndsRow{3, 4};
    static constexpr Flag kEndsPicture{3, 3};
    static constexpr Field<> kFirstBit{3, 2, 0};
    static constexpr Field<> kQuantiserScaleCode{4, 28, 24};
    static constexpr Field<> kNextColumn{4, 7, 0};
    static constexpr Field<> kNextRow{4, 16, 8};
};

// A macroblock whose coefficients the application has parsed. The command of VC-1 has more words.
template <size_t WordCount>
struct MacroblockFields : PipelineCommand<0x7029, WordCount> {
    static constexpr Field<> kCoefficientBytes{3, 11, 0};
    static constexpr Field<> kCoefficientStart{4, 28, 0};
    static constexpr Field<> kFieldSelects{7, 31, 28};
    static constexpr Field<> kMotionType{7, 25, 24};
    static constexpr uint32_t kOneVectorInField = 1, kOneVectorInFrame = 2; // values of kMotionType
    static constexpr Flag kFieldTransform{7, 21};
    static constexpr Flag kBackward{7, 18};
    static constexpr Flag kForward{7, 17};
    static constexpr Flag kIntra{7, 16};
    static constexpr Field<> kCodedBlocks{7, 11, 6};
    static constexpr Flag kLastColumn{7, 3};
    static constexpr Field<> kColumn{8, 7, 0};
    static constexpr Field<> kRow{8, 15, 8};
    // One of the four motion vectors: the horizontal component in the low half, the vertical one in
    // the high.
    static constexpr Word<> Vector(uint32_t which) { return Word<>(9 + which); }

    constexpr MacroblockFields() { this->Set(kIntra, true); }
};
using Mpeg2Macroblock = MacroblockFields<13>;

// For an encoder: slices that follow each other and share one quantiser. After the command come
// inserted bits and a batch of PackMpeg2Macroblock.
struct Mpeg2SliceGroup : PipelineCommand<0x7343, 8> {
    static constexpr Flag kWritesSliceHeaders{1, 12};
    static constexpr Flag kIsIntraSlice{1, 13};
    static constexpr Flag kHasTail{1, 15};
    static constexpr Flag kHasData{1, 16};
    static constexpr Flag kHasHeader{1, 17};
    static constexpr Flag kIsLast{1, 19};
    static constexpr Flag kHasIntraSliceFlag{1, 20};
    static constexpr Field<> kColumn{2, 7, 0};
    static constexpr Field<> kRow{2, 15, 8};
    static constexpr Field<> kNextColumn{2, 23, 16};
    static constexpr Field<> kNextRow{2, 31, 24};
    static constexpr Field<> kQuantiserScaleCode{3, 5, 0};

    constexpr Mpeg2SliceGroup() {
        for (const Flag flag : {kWritesSliceHeaders, kHasData, kHasHeader})
            Set(flag, true);
    }
};

// Packs one macroblock into the stream. The encoder's kernels, or the application, fill in its
// words.
struct PackMpeg2Macroblock : PipelineCommand<0x7349, 9> {};

static_assert(Mpeg2SliceGroup::kHeader == 0x73430006 && PackMpeg2Macroblock::kHeader == 0x73490007);
static_assert(Mpeg2Picture::kHeader == 0x7300000B && Mpeg2Macroblock::kHeader == 0x7029000B);

} // namespace V6HDL
