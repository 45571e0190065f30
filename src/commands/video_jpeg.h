// The video engine's commands for baseline JPEG. Its quantisation tables are QuantMatrix commands,
// whose kind is the component.
#pragma once

#include "commands/video_engine.h"

namespace V6HDL {

// Lays out the picture, Huffman and scan commands of a JPEG decode. Picture and scan are words
// whose fields are given as word, highest bit and lowest bit, while the Huffman command is a plain
// struct whose members must match the command byte for byte.
struct JpegPicture : PipelineCommand<0x7700, 3> {
    static constexpr Field<> kChromaType{1, 2, 0};
    static constexpr Field<> kOrientation{1, 5, 4};
    // Stored less one: 80 blocks go in as 79, and 13 bits reach 8192.
    static constexpr Field<> kWidthInBlocksMinusOne{2, 12, 0};
    static constexpr Field<> kHeightInBlocksMinusOne{2, 28, 16};
};

template <size_t LengthCount, size_t ValueCount>
struct JpegCodes {
    std::array<uint8_t, LengthCount> countsByLength;
    std::array<uint8_t, ValueCount> values;
};
using JpegDcCodes = JpegCodes<12, 12>;
using JpegAcCodes = JpegCodes<16, 162>;

struct JpegHuffman {
    // The header holds the length less two, so 53 words give 0x33.
    uint32_t header = HeaderWord(0x7702 << 16, 53);
    uint32_t isChroma = 0;
    JpegDcCodes dc{};
    JpegAcCodes ac{};
    // Fills the last word: 4 + 4 + 24 + 178 bytes make 210, and 53 words need 212.
    uint16_t padding = 0;
};

struct JpegScan : PipelineCommand<0x7728, 6> {
    static constexpr Word<> kSize{1};
    static constexpr Field<> kStart{2, 28, 0};
    static constexpr Field<> kColumn{3, 28, 16};
    static constexpr Field<> kRow{3, 12, 0};
    static constexpr Field<> kMcuCount{4, 25, 0};
    static constexpr Field<> kPlanes{4, 29, 27};
    static constexpr Flag kIsInterleaved{4, 30};
    static constexpr Field<> kRestartInterval{5, 15, 0};
};

static_assert(sizeof(JpegHuffman) == 212 && JpegHuffman().header == 0x77020033);
static_assert(JpegPicture::kHeader == 0x77000001 && JpegScan::kHeader == 0x77280004);

} // namespace V6HDL
