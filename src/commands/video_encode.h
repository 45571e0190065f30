// The video engine's commands that only encoders write, and what encoders set in those that they
// share with decoders.
#pragma once

#include "commands/video_avc.h"

namespace V6HDL {

// Ends the batch unless the word in memory at its address is greater than the command's second
// word.
struct ConditionalEnd : Command<0x1B600000, 3> {
    static constexpr SAddressLayout kAddresses{EAddressUse::ConditionalEnd, 2, 1, 3};
    static constexpr Flag kGlobalAddress{0, 22};
};

// The registers in which the engine tells of the picture that it has packed.
struct SPackingRegisters {
    uint32_t imageStatusMask;
    uint32_t imageStatus;
    uint32_t bitstreamSize;
    uint32_t syntaxBitCount;
};
inline constexpr SPackingRegisters kVorn6PackingRegisters{0x12418, 0x1241C, 0x12420, 0x12424};
inline constexpr SPackingRegisters kPackingRegisters{0x124B4, 0x124B8, 0x124A0, 0x124A4};

// Puts bits into the packed stream. They follow the command, in whole words.
struct InsertBits : PipelineCommand<0x7048, 2> {
    static constexpr Flag kVorn6Form{0, 24};
    static constexpr Field<> kWordsOfBits{0, 11, 0};
    static constexpr Flag kEndsSlice{1, 1};
    static constexpr Flag kIsLastHeader{1, 2};
    static constexpr Flag kIsEscaped{1, 3};
    static constexpr Field<> kUnescapedBytes{1, 7, 4};
    static constexpr Field<> kBitsInLastWord{1, 13, 8};
};

// The reciprocals of a quantisation matrix, 16 bits each, column after column.
struct ForwardQuantMatrix : PipelineCommand<0x7008, 34> {
    static constexpr Field<> kKind{1, 1, 0};
    static constexpr Field<> Entry(uint32_t index) { return HalfAt(2, index); }
};

// The forward matrices of all eight lists. In each word the two entries have changed places.
struct Vorn6AvcForwardMatrices : PipelineCommand<0x7142, 113> {
    static constexpr Field<> Entry(uint32_t index) { return HalfAt(1, index ^ 1); }
};

// Gives each address word of the wide form the value 1, which the address then replaces: the two
// commands that need this keep none of the low bits.
template <class Buffers>
constexpr void PresetWideAddresses(std::span<uint32_t> wide) {
    for (uint32_t address = 0; address < Buffers::kAddresses.count; ++address)
        wide[Buffers::WideWordOf(address)] = 1;
}

struct PackingIndirectBases : IndirectBases {
    static constexpr SAddressLayout kAddresses{EAddressUse::Untold, 1, 5, 0, 0x1F};

    constexpr void CompleteWideForm(std::span<uint32_t> wide) const {
        PresetWideAddresses<IndirectBases>(wide);
    }
};

struct PackingBitstreamBuffers : BitstreamBuffers {
    static constexpr SAddressLayout kAddresses{EAddressUse::Buffers, 1, 3, 0};

    constexpr void CompleteWideForm(std::span<uint32_t> wide) const {
        PresetWideAddresses<BitstreamBuffers>(wide);
    }
};

struct PackingDirectMode : AvcDirectMode {
    static constexpr SAddressLayout kAddresses{EAddressUse::PackedDirectVectors, 1, 34, 6};
};

// The fields with which an encoder keeps a picture within its limits. Both forms of the AVC picture
// command have them.
struct AvcPackingFields {
    static constexpr Field<> kLaterPassKind{3, 14, 13};
    static constexpr Flag kUnpackedVectors{4, 8};
    static constexpr Flag kWritesVectors{4, 12};
    static constexpr Flag kReadsMacroblockStatus{4, 15};
    static constexpr Field<> kReportedLimits{5, 3, 0};
    static constexpr Flag kForcesConformance{5, 7};
    static constexpr Flag kControlsMacroblockRate{5, 9};
    static constexpr Flag kIsLaterPass{5, 16};
    static constexpr Field<> kTrellis{5, 31, 28};
    static constexpr Field<> kLargestIntraMacroblock{6, 11, 0};
    static constexpr Field<> kLargestInterMacroblock{6, 27, 16};
    // By how much the quantiser is raised or lowered: four bytes, by how far the picture has missed
    // its size.
    static constexpr Word<> kQpRaises{8};
    static constexpr Word<> kQpDrops{9};
    static constexpr Flag kLargestFrameInLargeUnits{10, 31};
    static constexpr Field<> kLargestFrame{10, 30, 16};
    static constexpr Flag kLeastFrameInLargeUnits{10, 15};
    static constexpr Field<> kLeastFrame{10, 11, 0};
    static constexpr Field<> kLargestFrameDelta{11, 30, 16};
    static constexpr Field<> kLeastFrameDelta{11, 11, 0};
};

struct PackingAvcSlice : AvcSlice {
    static constexpr Field<> kId{6, 7, 4};
    static constexpr Field<> kAlwaysSet{6, 13, 12};
    static constexpr Flag kHasTail{6, 15};
    static constexpr Flag kHasData{6, 16};
    static constexpr Flag kHasHeader{6, 17};
    static constexpr Flag kConvertsToSkips{6, 22};
    static constexpr Flag kPanics{6, 23};
    static constexpr Flag kGentleRateControl{6, 29};
    static constexpr Flag kResetsRateCounter{6, 30};
    static constexpr Flag kControlsRate{6, 31};
    // How the encoder rounds coefficients, from generation 7 on.
    static constexpr Field<> kRounding{9, 31, 24};

    constexpr PackingAvcSlice() {
        Set(kAlwaysSet, 3);
        for (const Flag flag : {kHasData, kHasHeader, kConvertsToSkips, kGentleRateControl})
            Set(flag, true);
    }
};

static_assert(ConditionalEnd::kHeader == 0x1B600001);
static_assert(AddressPair::BlockHeader(ConditionalEnd::kHeader, 1) == 0x9B000001);
static_assert(ForwardQuantMatrix::kHeader == 0x70080020);
static_assert(Vorn6AvcForwardMatrices::kHeader == 0x7142006F);

} // namespace V6HDL
