// A real stream is cut into the decoder's buffers, and written anew from the commands and the bytes
// that they address. Another decoder must make the same pixels of both.

extern "C" {
#include <stdint.h>

#include <mpeg2dec/mpeg2.h>
}

#include "media/decode/mpeg2_pictures.h"

namespace {

using SBytes = std::vector<uint8_t>;

const SBytes kStream = {
#include "media/decode/waves_mpeg2.inc"
};

// The raster position of each value of a matrix as the stream has it.
constexpr uint8_t kScan[64] = {0, 1, 8, 16, 9, 2, 3, 10, 17, 24, 32, 25, 18, 11, 4, 5, 12, 19, 26,
    33, 40, 48, 41, 34, 27, 20, 13, 6, 7, 14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15,
    23, 30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

struct SBitReader {
    uint32_t Read(uint32_t count) {
        uint32_t value = 0;
        for (; count > 0; --count, ++at)
            value = value << 1 | (bytes[at / 8] >> (7 - at % 8) & 1);
        return value;
    }

    std::span<const uint8_t> bytes;
    size_t at = 0;
};

struct SBitWriter {
    void Put(uint32_t value, uint32_t count) {
        for (; count > 0; --count, ++at) {
            bytes.resize(at / 8 + 1);
            bytes.back() |= (value >> (count - 1) & 1) << (7 - at % 8);
        }
    }
    void Start(uint8_t code) {
        at = 8 * bytes.size();
        Put(0x100 | code, 32);
    }

    SBytes bytes;
    size_t at = 0;
};

struct SCodedPicture {
    uint32_t type;
    uint16_t fCodes = 0;
    uint16_t extension = 0;
    std::vector<DXVA_SliceInfo> slices = {};
    SBytes data = {};
};

std::vector<SCodedPicture> Cut(const SBytes& stream, DXVA_QmatrixData& matrices) {
    constexpr uint8_t kPrefix[] = {0, 0, 1};
    std::vector<SCodedPicture> pictures;
    for (auto begin = stream.begin(), end = begin; begin != stream.end(); begin = end) {
        end = std::search(begin + 3, stream.end(), kPrefix, kPrefix + 3);
        SBitReader unit{{begin, end}, 24};
        const uint32_t code = unit.Read(8);
        if (code == 0xB3) {
            unit.at += 62;
            for (const int kind : {0, 1}) {
                matrices.bNewQmatrix[kind] = unit.Read(1);
                for (int i = 0; matrices.bNewQmatrix[kind] && i < 64; ++i)
                    matrices.Qmatrix[kind][i] = unit.Read(8);
            }
        } else if (code == 0) {
            pictures.push_back({unit.Read(13) & 7});
        } else if (code == 0xB5 && unit.Read(4) == 8) {
            pictures.back().fCodes = unit.Read(16);
            pictures.back().extension = unit.Read(13) << 3;
        } else if (code <= 0xAF) {
            SCodedPicture& picture = pictures.back();
            picture.slices.push_back({0, uint16_t(code - 1), uint32_t(8 * (end - begin)),
                uint32_t(picture.data.size()), 0, 0, 38, 4, uint16_t(unit.Read(5)), 0});
            picture.data.insert(picture.data.end(), begin, end);
        }
    }
    return pictures;
}

void WriteSequence(SBitWriter& out, const sim::SVideoCommand& state,
    std::span<const sim::SVideoCommand> matrices) {
    const bool countsFromZero = state.words.size() == 13;
    out.Start(0xB3);
    out.Put(16 * ((state[3] & 0xFFFF) + countsFromZero), 12);
    out.Put(16 * ((state[3] >> 16) + countsFromZero), 12);
    out.Put(0x13, 8);
    out.Put(0x3FFFFFFE, 30); // rate, marker and buffer size
    for (const sim::SVideoCommand& matrix : matrices) {
        out.Put(1, 1);
        for (const uint8_t position : kScan)
            out.Put(matrix[2 + position / 4] >> 8 * (position % 4), 8);
    }
    out.Start(0xB5);
    out.Put(0x14820001, 32); // main profile, interlaced, 4:2:0
    out.Put(0, 16);
}

void WritePicture(
    SBitWriter& out, const sim::SVideoCommand& state, std::span<const sim::SVideoCommand> slices) {
    const uint32_t type = state[2] >> 9 & 3;
    out.Start(0);
    out.Put(type << 16 | 0xFFFF, 29);
    for (uint32_t direction = 1; direction < type; ++direction)
        out.Put(7, 4);
    out.Put(0, 1);
    out.Start(0xB5);
    out.Put(8, 4);
    for (const uint32_t shift : {16, 20, 24, 28})
        out.Put(state[1] >> shift, 4);
    out.Put(state[1] >> 6, 10);
    out.Put(0, 4);
    for (const sim::SVideoCommand& slice : slices) {
        out.Start((slice[3] >> 16 & 0x7F) + 1);
        out.Put(slice[4] >> 24 << 1, 6);
        for (SBitReader data{slice.data, slice[3] & 7}; data.at < 8 * slice.data.size();)
            out.Put(data.Read(1), 1);
    }
}

std::vector<SBytes> DecodeInSoftware(SBytes stream) {
    mpeg2_accel(0);
    mpeg2dec_t* decoder = mpeg2_init();
    const mpeg2_info_t* info = mpeg2_info(decoder);
    mpeg2_buffer(decoder, stream.data(), stream.data() + stream.size());
    std::vector<SBytes> planes;
    for (mpeg2_state_t state; (state = mpeg2_parse(decoder)) != STATE_BUFFER;) {
        if ((state != STATE_SLICE && state != STATE_END) || !info->display_fbuf)
            continue;
        const size_t lumaSize = info->sequence->width * info->sequence->height;
        for (const int plane : {0, 1, 2}) {
            const uint8_t* pixels = info->display_fbuf->buf[plane];
            planes.emplace_back(pixels, pixels + (plane ? lumaSize / 4 : lumaSize));
        }
    }
    mpeg2_close(decoder);
    return planes;
}

class Mpeg2Stream : public Mpeg2Test {};
ON_EACH_GENERATION(Mpeg2Stream);

TEST_P(Mpeg2Stream, CanBeWrittenAnewFromTheCommands) {
    DXVA_QmatrixData matrices{};
    const std::vector<SCodedPicture> pictures = Cut(kStream, matrices);
    const std::vector<SBytes> expected = DecodeInSoftware(kStream);
    ASSERT_EQ(expected.size(), 3 * 7u);
    ASSERT_TRUE(matrices.bNewQmatrix[0] && matrices.bNewQmatrix[1]);

    for (const bool comesInParts : {false, true}) {
        SetFlag(EAdapterFlag::PartialMpeg2Pictures, comesInParts);
        Open();
        OpenDecoder();
        ASSERT_EQ(Execute({{D3DDDIFMT_INVERSEQUANTIZATIONDATA, matrices}}), S_OK);
        SBitWriter out;
        uint16_t newer = 1;
        for (const SCodedPicture& coded : pictures) {
            if (coded.type != 3)
                newer ^= 1;
            DXVA_PictureParameters picture =
                coded.type == 3 ? Picture(2, newer ^ 1, newer)
                                : Picture(newer, coded.type == 2 ? newer ^ 1 : kNone);
            picture.wBitstreamFcodes = coded.fCodes;
            picture.wBitstreamPCEelements = coded.extension;
            BeginFrame(surfaces[picture.wDecodedPictureIndex]);
            for (size_t step = comesInParts ? 1 : kRows, row = 0; row < kRows; row += step) {
                const auto first = coded.slices.begin() + row;
                ASSERT_EQ(Execute(Bitstream(picture, {first, first + step}, coded.data)), S_OK);
            }
            ASSERT_EQ(EndFrame(), S_OK);
            if (out.bytes.empty())
                WriteSequence(out, Commands("Mpeg2Picture").at(0), Commands("QuantMatrix"));
            WritePicture(out, Commands("Mpeg2Picture").at(0), Commands("Mpeg2SliceData"));
        }
        out.Start(0xB7);
        EXPECT_TRUE(DecodeInSoftware(out.bytes) == expected) << "in parts: " << comesInParts;
    }
}

} // namespace
