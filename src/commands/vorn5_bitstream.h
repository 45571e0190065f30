// The bitstream engine before generation 6. It parses slices of AVC and VC-1, and fills in the
// objects of a batch that the media pipeline runs afterwards. An address word holds the index of
// its allocation above the offset.
#pragma once

#include "commands/vc1_picture_fields.h"

namespace V6HDL::Vorn5 {

// Copies from the start of one allocation to the start of another.
struct CopyAllocation : Record<9> {
    constexpr CopyAllocation(uint32_t source, uint32_t destination, uint32_t size) {
        words[0] = 0x76000002;
        words[1] = source << 16;
        words[3] = destination << 16;
        words[4] = 0x76080003;
        Set(Offset{5, 21, 4}, size + 15);
    }
};

template <uint32_t Number>
struct SetBitstreamBase : PipelineCommand<Number, 3> {
    constexpr explicit SetBitstreamBase(uint32_t allocation) { this->words[1] = allocation << 12; }
};

// The fields with which the commands for a slice begin. Adapters know these commands in different
// lengths; kLength says which one this is.
template <uint32_t Number, size_t WordCount>
struct SliceFields : PipelineCommand<Number, WordCount> {
    static constexpr Field<> kLength{0, 15, 0};
    static constexpr Field<> kSize{1, 21, 0};
    static constexpr Field<> kStart{2, 28, 0};
};

// ---- AVC

using SetAvcBitstreamBase = SetBitstreamBase<0x7404>;

struct AvcPicture : PipelineCommand<0x7400, 6> {
    static constexpr Field<> kMacroblocks{1, 15, 0};
    static constexpr Field<> kColumns{2, 7, 0};
    static constexpr Field<> kRows{2, 23, 16};
    static constexpr Flag kIsField{3, 8};
    static constexpr Flag kIsBottomField{3, 9};
    static constexpr Field<> kBlueQuantiserOffset{3, 20, 16};
    static constexpr Field<> kRedQuantiserOffset{3, 28, 24};
    static constexpr Flag kFieldPicture{4, 0};
    static constexpr Flag kMbaff{4, 1};
    static constexpr Flag kFramesOnly{4, 2};
    static constexpr Flag kTransform8x8{4, 3};
    static constexpr Flag kDirect8x8Inference{4, 4};
    static constexpr Flag kConstrainedIntra{4, 5};
    static constexpr Flag kIsNoReference{4, 6};
    static constexpr Flag kArithmeticCoding{4, 7};
    static constexpr Flag kWritesDeblockingData{4, 8};
    static constexpr Field<> kChromaFormat{4, 11, 10};
    static constexpr Word<> kObjectHeader{5};

    constexpr AvcPicture() {
        words[3] = 0x5410;
        words[4] = 0x30000000;
    }
};

// The header of the command with the quantisation matrices. Six of 4 x 4 and two of 8 x 8 follow
// it.
struct AvcMatrices : Record<2> {
    constexpr AvcMatrices() {
        words[0] = 0x74010038;
        words[1] = 0xFF;
    }
};

// Vectors and order counts have a number for each field: twice the frame store's, and 1 more for a
// bottom field. The fields of the current picture are 32 and 33.
struct AvcBuffers : PipelineCommand<0x7403, 74> {
    static constexpr uint32_t kCurrentPicture = 32;
    static constexpr Field<> kIntraRowStore{1, 31, 20};
    static constexpr Field<> kColumns{1, 19, 0};
    static constexpr Field<> kVectorRowStore{2, 31, 20};
    static constexpr Field<> kObjects{3, 31, 20};
    static constexpr Field<> kResiduals{4, 31, 22};
    static constexpr Field<> kDeblockingData{5, 31, 20};
    static constexpr Field<> Vectors(uint32_t field) { return {6 + field, 31, 20}; }
    // Where a field's motion vectors begin in their allocation, counted in lines of 64 bytes.
    static constexpr Field<> VectorLine(uint32_t field) { return {6 + field, 19, 0}; }
    static constexpr Word<int32_t> OrderCount(uint32_t field) { return Word<int32_t>(40 + field); }
};

// Lists of 32 AvcReference follow, then tables of weights. All of them count in the command's
// length.
struct AvcSliceLists : PipelineCommand<0x7402, 2> {
    constexpr explicit AvcSliceLists(uint32_t followingBytes) { words[0] += followingBytes / 4; }
};

namespace AvcReference {
inline constexpr uint8_t kBottom = 1 << 0;
inline constexpr uint8_t kFrameStoreShift = 1;
inline constexpr uint8_t kFieldCoded = 1 << 5;
inline constexpr uint8_t kLongTerm = 1 << 6;
inline constexpr uint8_t kUnused = 1 << 7;
} // namespace AvcReference

struct AvcSlice : SliceFields<0x7408, 16> {
    static constexpr Field<> kType{3, 3, 0};
    static constexpr Field<> kLumaWeightShift{4, 2, 0};
    static constexpr Field<> kChromaWeightShift{4, 10, 8};
    static constexpr Field<> ReferenceCount(uint32_t list) {
        return {4, 21 + 8 * list, 16 + 8 * list};
    }
    static constexpr Field<> kAlphaOffset{5, 3, 0};
    static constexpr Field<> kBetaOffset{5, 11, 8};
    static constexpr Field<> kQuantiser{5, 21, 16};
    static constexpr Field<> kCabacTable{5, 25, 24};
    static constexpr Field<> kDeblocking{5, 28, 27};
    static constexpr Flag kSpatialDirect{5, 29};
    static constexpr Field<> kWeighting{5, 31, 30};
    static constexpr Field<> kFirstMacroblock{6, 14, 0};
    static constexpr Field<> kColumn{6, 23, 16};
    static constexpr Field<> kRow{6, 31, 24};
    static constexpr Field<> kFirstBitFromLowest{7, 2, 0};
    static constexpr Flag kHasEmulationBytes{7, 7};
};

// ---- VC-1

using SetVc1BitstreamBase = SetBitstreamBase<0x7500>;

struct Vc1Picture : Vc1PictureFields<0x7501, 8> {
    static constexpr Field<> kWidthInMbs{1, 15, 0};
    // Has the engine write the data by which a kernel deblocks the picture afterwards.
    static constexpr Flag kWritesDeblockingData{2, 23};
    static constexpr Field<> kBitplanePitch{5, 6, 0};
    // The upper half of the first word of each object that the engine writes.
    static constexpr Offset kObjectOpening{6, 31, 16};
};

struct Vc1Buffers : PipelineCommand<0x7503, 8> {
    static constexpr Field<> kBitplanes{1, 31, 16};
    static constexpr Field<> kRowStore{2, 31, 16};
    static constexpr Field<> kReadVectors{3, 31, 16};
    static constexpr Field<> kObjects{4, 31, 16};
    static constexpr Field<> kResiduals{5, 31, 16};
    static constexpr Field<> kDeblockingData{6, 31, 16};
    static constexpr Field<> kWrittenVectors{7, 31, 16};
};

struct Vc1Slice : SliceFields<0x7508, 9> {
    static constexpr Field<> kFirstBit{3, 2, 0};
    static constexpr Field<> kFirstRow{3, 31, 24};
    static constexpr Field<> kEndRow{4, 31, 24};
};

static_assert(AvcBuffers::kHeader == 0x74030048 && AvcSlice::kHeader == 0x7408000E);
static_assert(Vc1Picture::kHeader == 0x75010006 && Vc1Slice::kHeader == 0x75080007);

} // namespace V6HDL::Vorn5
