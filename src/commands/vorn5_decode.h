// What decoders tell the media pipeline before generation 6, where kernels make the pictures.
#pragma once

#include "commands/hardware_formats.h"
#include "commands/vorn5_media.h"

namespace V6HDL::Vorn5 {

struct Flush : Command<0x02000000, 1> {
    enum : uint32_t {
        kPlain = 0,
        kStateCache = 1 << 1,
        kScoreboard = 1 << 4,
        kMediaCaches = 1 << 6
    };

    constexpr explicit Flush(uint32_t what = kPlain) { words[0] |= what; }
};

struct JumpToBatch : Command<0x18800680, 1, 2> {
    constexpr explicit JumpToBatch(uint32_t allocation) { words[1] = allocation << 20; }
};

// The mode is switched off before the macroblocks of an AVC picture, and on again behind them.
struct SetAvcMode : Command<0x11000500, 3> {
    constexpr explicit SetAvcMode(bool isOn) {
        words[1] = isOn ? 0x2120 : 0x8480;
        words[2] = isOn ? 0x60006000 : 0x60000000;
    }
};

// The command has six words before generation 5.75 and eight on it.
template <size_t WordCount>
struct SetDecodeBases : PipelineCommand<0x6101, WordCount> {
    constexpr SetDecodeBases(uint32_t stateAllocation, uint32_t dataAllocation) {
        this->words[1] = stateAllocation;
        this->words[3] = dataAllocation;
        if (WordCount > 6)
            this->words[4] = stateAllocation;
    }
};

struct PointToLastState : PipelineCommand<0x7800, 7> {
    constexpr explicit PointToLastState(uint32_t offset) {
        words[1] = words[2] = words[3] = words[6] = offset;
    }
};

struct PartitionDecodeUrb : PartitionUrb {
    // The passes that work out dependencies and that deblock leave more of the URB to their
    // objects.
    constexpr explicit PartitionDecodeUrb(bool isForPass) {
        words[2] = isForPass ? 0x1003FC00 : 0x10038000;
    }
};

// The header of a binding table. Its entries follow, then the surface states.
struct StagedDecodeTable : PipelineCommand<0x7801, 6> {
    static constexpr Field<> kOffsetInUnits{1, 23, 5};
    static constexpr Field<> kEntryCount{1, 31, 24};

    constexpr StagedDecodeTable() { words[1] = 3; }
};

struct StagedEntry : Record<1> {
    static constexpr Flag kIsPresent{0, 0};
    static constexpr Flag kIsUsed{0, 1};
    static constexpr Field<> kStateInUnits{0, 31, 5};
};

struct DecodeSurface : Record<6> {
    static constexpr uint32_t kTwoDimensions = 1, kBuffer = 4;
    static constexpr Field<> kType{0, 31, 29};
    static constexpr Field<> kFormat{0, 26, 18};
    static constexpr Flag kIsField{0, 12};
    static constexpr Flag kIsBottomField{0, 11};
    static constexpr Field<> kBoundaryMode{0, 7, 6};
    static constexpr Field<> kAllocation{1, 31, 16};
    static constexpr Field<> kWidthMinusOne{2, 18, 6};
    static constexpr Field<> kHeightMinusOne{2, 31, 19};
    static constexpr Field<> kDepthMinusOne{3, 27, 21};
    static constexpr Field<> kPlane{3, 2, 1}; // the plane of the picture, counted from 1
    static constexpr Flag kIsWritten{3, 0};

    constexpr DecodeSurface() {
        Set(kType, kTwoDimensions);
        Set(kFormat, HardwareFormat::kR8Unorm);
        words[4] = 8;
    }
};

struct PointToDecodeState : PointToFrontEnd {
    // `codecState` is 0 when the codec needs no state.
    constexpr PointToDecodeState(uint32_t codecState, uint32_t frontEnd) {
        words[1] = codecState ? codecState | 1 : 0;
        Set(kState, frontEnd);
    }
};

enum class EFrontEndMode : uint32_t {
    Plain,
    Mpeg2Vld,
    Mpeg2Idct,
    AvcMoComp = 4,
    AvcIdct = 7,
    Vc1Idct = 11
};

struct DecodeFrontEnd : FrontEndState {
    static constexpr Flag kHasCodecState{0, 7};
    static constexpr Flag kScoreboard{1, 1};
    static constexpr Field<EFrontEndMode> kMode{1, 6, 3};

    constexpr DecodeFrontEnd(uint32_t lastThread, uint32_t descriptors, EFrontEndMode mode) {
        words[1] = 0x171200;
        Set(kLastThread, lastThread);
        Set(kMode, mode);
        Set(kDescriptors, descriptors);
    }
};

// ---- Fetching an object's data ahead, as if it were vertices

using SwitchOnFetch = Command<0x780B0001, 1>;

struct DescribeFetchedElements : PipelineCommand<0x7809, 5> {
    constexpr DescribeFetchedElements() {
        words[1] = 0x04020000;
        words[2] = 0x11110000;
        words[3] = 0x04020010;
        words[4] = 0x11110004;
    }
};

struct Prefetch : Record<12> {
    static constexpr uint32_t kUnit = 32;

    constexpr Prefetch(uint32_t allocation, uint32_t offset, uint32_t units) {
        words[0] = 0x78080003;
        words[1] = kUnit;
        words[2] = allocation;
        words[5] = offset;
        words[6] = 0x7B000404;
        words[7] = units;
        words[9] = 1;
    }
};

// ---- Objects. Each starts one thread, and names the thread's data by their offset from the
// indirect base.

template <size_t WordCount>
struct MediaObject : PipelineCommand<0x7100, WordCount> {
    static constexpr Field<> kDescriptor{1, 6, 0};
    static constexpr Field<> kDataSize{2, 16, 0};
    static constexpr Word<> kDataStart{3};
};

// An object whose thread waits for those of neighbouring macroblocks.
template <size_t WordCount>
struct OrderedObject : PipelineCommand<0x7101, WordCount> {
    // The descriptors of two kernels that do nothing: kLeading runs before a picture, kFiller in
    // the place of a macroblock.
    static constexpr uint32_t kLeading = 30, kFiller = 31;
    static constexpr Field<> kDescriptor{2, 30, 24};
    static constexpr Field<> kDataSize{2, 16, 0};
    static constexpr Word<> kDataStart{3};
};

// Starts the thread that has ordered objects wait for each other.
struct ScoreboardObject : PipelineCommand<0x7102, 6> {
    static constexpr Field<> kDescriptor{2, 30, 24};
    static constexpr Flag kIsRoot{2, 23};
    static constexpr Field<> kAvcLastColumn{4, 15, 0};
    static constexpr Field<> kAvcLastRow{4, 31, 16};
    static constexpr Field<> kAvcMacroblocks{5, 15, 0};
    static constexpr Flag kVc1LastColumn{4, 3};
    static constexpr Field<> kVc1Columns{5, 15, 0};
    static constexpr Field<> kVc1Macroblocks{5, 31, 16};
};

// What the macroblocks of MPEG-2 and VC-1 have in common.
template <class Object>
struct MotionFields : Object {
    static constexpr Field<> kFieldSelects{4, 31, 28};
    static constexpr Field<> kMotionType{4, 25, 24};
    static constexpr Flag kFieldTransform{4, 21};
    static constexpr Field<> kPrediction{4, 18, 16}; // backward, forward, intra

    constexpr MotionFields() { this->Set(kMotionType, 2); }
};

template <size_t WordCount, uint32_t PictureWord>
struct Mpeg2MacroblockFields : MotionFields<MediaObject<WordCount>> {
    static constexpr Flag kSecondField{4, 27};
    static constexpr Field<> kCodedBlocks{6, 11, 6};
    static constexpr Field<> kStructure{PictureWord, 17, 16};
    static constexpr Field<> kCodingType{PictureWord, 19, 18};
    static constexpr Field<> kColumn{PictureWord + 1, 10, 4};
    static constexpr Field<> kRow{PictureWord + 1, 26, 20};
    static constexpr Word<> Vector(uint32_t which) { return Word<>(8 + which); }
};

struct Mpeg2MoCompObject : Mpeg2MacroblockFields<12, 6> {
    static constexpr Field<> kResidualStart{5, 23, 0};
    static constexpr Flag kIntraPicture{6, 15};
};
using Mpeg2IdctObject = Mpeg2MacroblockFields<14, 12>;

struct Mpeg2SliceObject : MediaObject<6> {
    static constexpr Field<> kColumn{4, 30, 24};
    static constexpr Field<> kRow{4, 22, 16};
    static constexpr Field<> kMacroblockCount{4, 14, 8};
    static constexpr Field<> kFirstBit{4, 2, 0};
    static constexpr Field<> kQuantiserScaleCode{5, 28, 24};
};

// The state of the MPEG-2 decoder, which lies in the heap.
struct Mpeg2CodecState : Record<3> {
    static constexpr Field<> FCode(uint32_t which) { return {0, 19 + 4 * which, 16 + 4 * which}; }
    static constexpr Field<> kIntraDcPrecision{0, 15, 14};
    static constexpr Field<> kStructure{0, 13, 12};
    static constexpr Flag kTopFieldFirst{0, 11};
    static constexpr Field<> kCodingFlags{0, 10, 6};
    static constexpr Field<> kCodingType{1, 10, 9};
    // Four bits for each kind of macroblock: the descriptor of its kernel.
    static constexpr Word<> kDescriptorMap{2};
};

template <class Object>
struct Vc1MacroblockFields : MotionFields<Object> {
    static constexpr Field<> kLaterFieldSelects{4, 31, 30};
    static constexpr Flag kChromaFieldSelect{4, 26};
    static constexpr Flag kSwapsFields{4, 22};
    static constexpr Flag kOverlaps{4, 20};
    static constexpr Flag kFourVectors{4, 19};
    static constexpr Field<> kIntraBlocks{4, 15, 12};
    static constexpr Field<> kCodedBlocks{4, 11, 6};
    static constexpr Flag kIntraChroma{4, 5};
    static constexpr Flag kLastRow{4, 4};
    static constexpr Flag kLastColumn{4, 3};
    static constexpr Field<> kColumn{5, 7, 0};
    static constexpr Field<> kRow{5, 15, 8};
    static constexpr Field<> kOverlapEdges{5, 28, 16};
    static constexpr Flag kLeftFieldTransform{5, 29};
    static constexpr Flag kRightFieldTransform{5, 30};
    static constexpr Word<> Vector(uint32_t which) { return Word<>(6 + which); }
    static constexpr Word<> kChromaVector{10};
    static constexpr Word<> kLumaTransforms{11};
    static constexpr Word<> kChromaTransforms{12};
};
using Vc1MoCompObject = Vc1MacroblockFields<MediaObject<13>>;
using Vc1IdctObject = Vc1MacroblockFields<OrderedObject<13>>;

struct Vc1DeblockingObject : MediaObject<12> {
    static constexpr Field<> kBlockWidth{5, 15, 0};
    static constexpr Field<> kBlockHeight{5, 31, 16};
    static constexpr Field<> kColumns{6, 7, 0};
    static constexpr Field<> kBlockRows{6, 15, 8};
    static constexpr Field<> kBlockColumns{6, 23, 16};
    static constexpr Field<> kRows{6, 31, 24};
    static constexpr Field<> kThreadLimit{7, 7, 0};
    static constexpr Field<> kQuantiser{7, 15, 8};
    static constexpr Field<> kMode{7, 23, 16};
    static constexpr Flag kReadsControlData{7, 24};
    static constexpr Flag kBottomField{7, 25};
    static constexpr Field<> kWidth{8, 15, 0};
    static constexpr Field<> kHeight{8, 31, 16};

    constexpr Vc1DeblockingObject() { words[4] = 0x00100010; }
};

struct SecondOutputObject : MediaObject<12> {
    static constexpr Field<> kX{4, 15, 0};
    static constexpr Field<> kY{4, 31, 16};
    static constexpr Flag kInterleavedChroma{5, 4};
    // The surfaces that are read and written, each by its entry in the binding table.
    static constexpr Field<> kSource{6, 7, 0};
    static constexpr Field<> kDestination{6, 15, 8};
};

template <size_t WordCount>
struct AvcMacroblockFields : OrderedObject<WordCount> {
    // For which neighbouring macroblocks this one waits. Kernels that keep the order of macroblocks
    // themselves read it.
    static constexpr Word<> kDependencies{1};
    static constexpr Flag kHasDependencies{2, 21};
    static constexpr Flag kFieldPicture{4, 0};
    static constexpr Flag kMbaff{4, 1};
    static constexpr Field<> kChromaFormat{4, 3, 2};
    static constexpr Flag kLeftIsIntraField{4, 4};
    static constexpr Flag kWeightedPrediction{4, 5};
    static constexpr Field<> kWeighting{4, 7, 6};
    static constexpr Field<> kType{4, 12, 8};
    static constexpr Flag kIntra{4, 13};
    static constexpr Flag kField{4, 14};
    static constexpr Flag kTransform8x8{4, 15};
    static constexpr Field<> kCodedDcBlocks{4, 19, 17};
    static constexpr Field<> kPartitionShape{4, 22, 20};
    static constexpr Flag kBottom{4, 24};
    static constexpr Field<> kFieldInFrame{4, 26, 25};
    static constexpr Field<> kColumn{5, 7, 0};
    static constexpr Field<> kRow{5, 15, 8};
    static constexpr Field<> kLumaPattern{5, 31, 16};
    static constexpr Field<> kBluePattern{6, 3, 0};
    static constexpr Field<> kRedPattern{6, 7, 4};
    // The fields of intra macroblocks:
    static constexpr Field<> kNeighbours{7, 4, 0};
    static constexpr Field<> kChromaPrediction{7, 7, 6};
    static constexpr Field<> LumaPrediction(uint32_t block) {
        return {8 + block / 2, 15 + 16 * (block % 2), 16 * (block % 2)};
    }
    // The fields of inter macroblocks, which lie in the same words:
    static constexpr Field<> kSubShapes{7, 7, 0};
    static constexpr Field<> kDirections{7, 15, 8};
    static constexpr Field<> kLumaWeightShift{7, 23, 16};
    static constexpr Field<> kChromaWeightShift{7, 31, 24};
    static constexpr Field<> Reference(uint32_t list, uint32_t block) {
        return {8 + list, 8 * block + 7, 8 * block};
    }
};

struct AvcMoCompObject : AvcMacroblockFields<10> {
    static constexpr Field<> kCodedLumaBlocks{6, 13, 10};
    static constexpr Flag kCodedBlue{6, 9};
    static constexpr Flag kCodedRed{6, 8};
};

// A macroblock whose coefficients are given. Component 0 is luma.
struct AvcIdctObject : AvcMacroblockFields<12> {
    static constexpr Field<> Quantiser(uint32_t component) {
        return {6, 8 * component + 15, 8 * component + 8};
    }
    static constexpr Field<> DcScale(uint32_t component) {
        return component == 1 ? Field<>{10, 31, 16} : Field<>{component ? 10u : 11u, 15, 0};
    }
};

// Starts a thread that works out the dependencies of a run of macroblocks.
struct AvcGroupObject : MediaObject<5> {
    static constexpr Field<> kFirst{4, 15, 0};
    static constexpr Field<> kCount{4, 31, 16};
};

struct AvcDeblockingObject : MediaObject<12> {
    static constexpr Field<> kColumns{4, 15, 0};
    static constexpr Field<> kRows{4, 31, 16};
    static constexpr Field<> kMode{5, 15, 0};
    static constexpr Field<> kThreadLimit{5, 31, 16};
    static constexpr Flag kMbaff{6, 16};
    static constexpr Flag kBottomField{6, 17};

    constexpr AvcDeblockingObject() {
        words[6] = 0x00040000;
        words[7] = 0x03020100;
        words[8] = 0x07060504;
        words[9] = 0x000001FE;
    }
};

static_assert(JumpToBatch::kHeader == 0x18800680 && SetAvcMode::kHeader == 0x11000501);
static_assert(Mpeg2IdctObject::kHeader == 0x7100000C && Vc1IdctObject::kHeader == 0x7101000B);

} // namespace V6HDL::Vorn5
