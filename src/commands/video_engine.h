// The commands of the video engine that all codecs share, decoding and encoding. Their numbers mean
// other commands to the render engine.
//
// Some models of generation 7.5 have a wide form of the commands that name buffers. Such a command
// says how long that form is and where each address lies in it, 0 for one that it lacks. An address
// has two words there, and its attributes follow unless the command says otherwise.
#pragma once

#include <span>

#include "commands/video_addresses.h"

namespace V6HDL {

// Flushes the video engine's caches. The command has three words, and an idle one follows.
struct VideoFlush : Command<0x13000000, 3, 4> {
    static constexpr SAddressLayout kAddresses{EAddressUse::Flush, 1, 1, 3};
    static constexpr Field<> kLength{0, 5, 0};
    static constexpr Flag kInvalidatesCaches{0, 7};
    static constexpr Flag kStoresValue{0, 14};
    static constexpr Flag kProtectedMemory{0, 22};
    static constexpr Flag kGlobalAddress{1, 2};
    static constexpr Word<> kValue{2};

    constexpr VideoFlush() { Set(kGlobalAddress, true); }
};

struct JumpToVideoBatch : Command<0x18800000, 2> {
    static constexpr SAddressLayout kAddresses{EAddressUse::BatchStart, 1, 1, 2};
    static constexpr Flag kOwnAddressSpace{0, 8};
    // Makes the jump a call: the end of the other batch returns to this one.
    static constexpr Flag kSecondLevel{0, 22};
};

struct WriteVideoWord : Command<0x10400000, 4> {
    static constexpr SAddressLayout kAddresses{EAddressUse::Store, 2, 1, 2};
    static constexpr Flag kGlobalAddress{0, 22};
    static constexpr Word<> kValue{3};
};

struct SaveVideoRegister : Command<0x12400000, 3> {
    static constexpr SAddressLayout kAddresses{EAddressUse::RegisterStore, 2, 1, 2};
    static constexpr Flag kGlobalAddress{0, 22};
    static constexpr Word<> kRegister{1};
};

inline constexpr uint32_t kDecodeErrorRegister = 0x12400;

enum class EVideoCodec : uint32_t { Mpeg2, Vc1, Avc, Jpeg };

// What video processing tells a decoder whose output it takes directly. All 0 where it doesn't.
struct SOutputLink {
    uint32_t mode = 0;
    uint32_t format = 0;
};

// Chooses the codec, and whether the engine decodes or encodes. On some generations the command has
// four words, and the fifth is idle.
struct PipeMode : PipelineCommand<0x7000, 5> {
    static constexpr Field<> kLength{0, 15, 0};
    static constexpr Field<EVideoCodec> kCodec{1, 1, 0};
    static constexpr Flag kEncodes{1, 4};
    static constexpr Flag kWritesBeforeDeblocking{1, 8};
    static constexpr Flag kWritesAfterDeblocking{1, 9};
    static constexpr Flag kStreamsOut{1, 10};
    static constexpr Flag kInverseTransformOnly{1, 16};
    // Says that the driver, and not the engine, has parsed the slice headers. Exists from
    // generation 7 on.
    static constexpr Flag kLongFormat{1, 17};
    static constexpr Flag kOutputLinkFormat{1, 24};
    static constexpr Field<> kOutputLinkMode{1, 28, 27};
    static constexpr Flag kWithoutOutputLink{1, 29};
    static constexpr Flag kVorn6ClockGating{2, 6};
    static constexpr Flag kReportsErrors{2, 20};

    constexpr void SetOutputLink(SOutputLink link) {
        Set(kOutputLinkMode, link.mode == 4 ? 2 : link.mode == 2);
        Set(kOutputLinkFormat, link.format == 16);
        Set(kWithoutOutputLink, link.format != 4);
    }
};

struct VideoSurface : PipelineCommand<0x7001, 6> {
    static constexpr Field<> kVorn6HeightMinusOne{2, 31, 19};
    static constexpr Field<> kVorn6WidthMinusOne{2, 18, 6};
    static constexpr Field<> kHeightMinusOne{2, 31, 18};
    static constexpr Field<> kWidthMinusOne{2, 17, 4};
    static constexpr Field<> kFormat{3, 31, 28};
    static constexpr Flag kInterleavedChroma{3, 27};
    static constexpr Field<> kPitchMinusOne{3, 19, 3};
    static constexpr Field<> kTiling{3, 1, 0};
    static constexpr Field<> kVorn6ChromaRow{4, 12, 0};
    static constexpr Field<> kChromaRow{4, 13, 0};
    static constexpr Field<> kSecondChromaRow{5, 15, 0};

    // Surfaces are NV12 in Y tiles unless somebody says otherwise.
    constexpr VideoSurface() { words[3] = 0x48000003; }
    constexpr VideoSurface(
        bool isVorn6, uint32_t width, uint32_t height, uint32_t pitch, uint32_t chromaRow)
        : VideoSurface() {
        Set(isVorn6 ? kVorn6WidthMinusOne : kWidthMinusOne, width - 1);
        Set(isVorn6 ? kVorn6HeightMinusOne : kHeightMinusOne, height - 1);
        Set(kPitchMinusOne, pitch - 1);
        Set(isVorn6 ? kVorn6ChromaRow : kChromaRow, chromaRow);
    }
};

// Names the buffers that the engine reads and writes for a picture. Before generation 7.5 the last
// word is idle.
struct PipeBuffers : PipelineCommand<0x7002, 25> {
    static constexpr SAddressLayout kAddresses{EAddressUse::Buffers, 1, 23, 6};
    static constexpr Field<> kLength{0, 15, 0};
    enum : uint32_t {
        kBeforeDeblocking,
        kAfterDeblocking,
        kOriginalPicture,
        kStreamOut,
        kIntraRowStore,
        kDeblockingRowStore,
        kReferences, // references in sixteen frame stores
        kMacroblockStatus = kReferences + 16,
    };

    static constexpr uint32_t kWideWordCount = 58;
    static constexpr uint32_t WideWordOf(uint32_t address) {
        if (address < kReferences)
            return 1 + 3 * address;
        return address < kMacroblockStatus ? 19 + 2 * (address - kReferences) : 52;
    }
    // In the wide form all references share one word of attributes.
    static constexpr uint32_t WideAttributesOf(uint32_t address) {
        const bool isReference = address >= kReferences && address < kMacroblockStatus;
        return isReference ? 51 : WideWordOf(address) + 2;
    }
    // All words of attributes begin with 1, also that of the last address, which nobody uses.
    constexpr void CompleteWideForm(std::span<uint32_t> wide) const {
        for (const uint32_t word : {3, 6, 9, 12, 15, 18, 51, 54, 57})
            wide[word] = 1;
    }
};

// Names the memory blocks from whose start the offsets of slices and macroblocks count.
struct IndirectBases : PipelineCommand<0x7003, 11> {
    static constexpr SAddressLayout kAddresses{EAddressUse::Buffers, 1, 5, 12, 0x1F};
    enum : uint32_t { kBitstream, kVectors, kCoefficients, kDeblockingData, kEncodedBitstream };

    static constexpr uint32_t kWideWordCount = 26;
    static constexpr uint32_t WideWordOf(uint32_t address) { return 1 + 5 * address; }
};

struct BitstreamBuffers : PipelineCommand<0x7004, 4> {
    static constexpr SAddressLayout kAddresses{EAddressUse::Buffers, 1, 3, 6};
    enum : uint32_t { kMpcRowStore, kMprRowStore, kBitplanes };

    static constexpr uint32_t kWideWordCount = 10;
    static constexpr uint32_t WideWordOf(uint32_t address) { return 1 + 3 * address; }
};

struct AvcDirectMode : PipelineCommand<0x7102, 69> {
    static constexpr SAddressLayout kAddresses{EAddressUse::Buffers, 1, 34, 6};
    // Vectors and order counts have a number for each field: twice the frame store's, and 1 more
    // for a bottom field.
    static constexpr uint32_t kCurrentPicture = 32;
    static constexpr Word<int32_t> OrderCount(uint32_t field) { return Word<int32_t>(35 + field); }
    // The size of the motion vectors of so many rows of macroblocks. On generation 6 all rows take
    // the same space whatever the width, and are counted in fours.
    static constexpr uint32_t GetVectorBytes(bool isVorn6, uint32_t widthInMbs, uint32_t rows) {
        constexpr uint32_t kMacroblockBytes = 64, kBytesOfFourVorn6Rows = 32768;
        return isVorn6 ? (rows + 3) / 4 * kBytesOfFourVorn6Rows
                       : rows * widthInMbs * kMacroblockBytes;
    }

    // The wide form has one address for both fields of a frame store.
    static constexpr uint32_t kWideWordCount = 55;
    static constexpr uint32_t WideWordOf(uint32_t address) {
        return address % 2 ? 0 : address < kCurrentPicture ? 1 + address / 2 : 18;
    }
    static constexpr uint32_t WideAttributesOf(uint32_t address) {
        return address < kCurrentPicture ? 17 : 20;
    }
    constexpr void CompleteWideForm(std::span<uint32_t> wide) const {
        for (uint32_t field = 0; field < kAddresses.count; ++field)
            wide[21 + field] = Get(OrderCount(field));
    }
};

struct Vc1DirectMode : PipelineCommand<0x7202, 3> {
    static constexpr SAddressLayout kAddresses{EAddressUse::Buffers, 1, 2, 6};
    enum : uint32_t { kWrittenVectors, kReadVectors };

    static constexpr uint32_t kWideWordCount = 7;
    static constexpr uint32_t WideWordOf(uint32_t address) { return 1 + 3 * address; }
    constexpr void CompleteWideForm(std::span<uint32_t> wide) const {
        wide[WideWordOf(kWrittenVectors)] |= 1;
        wide[WideWordOf(kReadVectors)] |= 1;
    }
};

// A quantisation matrix: 64 bytes in raster order. Which matrix a kind stands for depends on the
// codec.
template <uint32_t Number>
struct MatrixCommand : PipelineCommand<Number, 18> {
    static constexpr Field<> kKind{1, 1, 0};

    constexpr MatrixCommand(uint32_t kind, std::span<const uint8_t> values) {
        this->Set(kKind, kind);
        for (uint32_t i = 0; i < values.size(); ++i)
            this->words[2 + i / 4] |= uint32_t{values[i]} << 8 * (i % 4);
    }
};
// The command for quantisation matrices of all codecs, from generation 7 on.
using QuantMatrix = MatrixCommand<0x7007>;

struct CopyBases : PipelineCommand<0x7600, 4> {
    static constexpr SAddressLayout kAddresses{EAddressUse::Copy, 1, 2, 12, 0x1};
    enum : uint32_t { kSource, kDestination };
};

struct Copy : PipelineCommand<0x7608, 8> {
    static constexpr Field<> kSize{1, 22, 0};
    static constexpr Field<> kSourceOffset{2, 27, 0};
    static constexpr Field<> kDestinationOffset{3, 27, 0};
};

static_assert(VideoFlush::kHeader == 0x13000001 && sizeof(VideoFlush) == 16);
static_assert(AddressPair::BlockHeader(VideoFlush::kHeader, 1) == 0x93000001);
static_assert(AddressPair::BlockHeader(PipeBuffers::kHeader, 23) == 0xF002002D);
static_assert(AddressPair::BlockHeader(AvcDirectMode::kHeader, 34) == 0xF1020043);
static_assert(IndirectBases::kAddresses.WordOf(IndirectBases::kCoefficients) == 5);
static_assert(CopyBases::kAddresses.WordOf(CopyBases::kDestination) == 3);

} // namespace V6HDL
