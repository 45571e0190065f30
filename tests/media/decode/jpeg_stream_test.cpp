// A real file is cut into the decoder's buffers, and written anew from the commands and the bytes
// that they address. Another decoder must make the same pixels of both.

#include <cstdio>
#include <numeric>

#include "media/decode/jpeg/jpeg_records.h"
#include "support/media/decode_test.h"

// Last: it needs FILE, and makes macros of TRUE and FALSE.
#include <jpeglib.h>

namespace {

using namespace Media;
using SBytes = std::vector<uint8_t>;

constexpr uint32_t kWidth = 100;
constexpr uint32_t kHeight = 52;

enum EMarker : uint8_t {
    kFrame = 0xC0,
    kHuffman = 0xC4,
    kImageStart = 0xD8,
    kImageEnd,
    kScan,
    kQuantisation,
    kRestartInterval = 0xDD,
};

// The sampling factors as a file has them: the horizontal one in the high half.
struct SChromaType {
    uint8_t luma;
    uint8_t chroma;
    D3DDDIFORMAT target;
};
constexpr SChromaType kChromaTypes[] = {{0x11, 0, FourCc("400P")}, {0x22, 0x11, FourCc("IMC3")},
    {0x21, 0x11, FourCc("422H")}, {0x11, 0x11, FourCc("444P")}, {0x41, 0x11, FourCc("411P")},
    {0x12, 0x11, FourCc("422V")}, {0x22, 0x12, FourCc("422H")}, {0x22, 0x21, FourCc("422V")}};

// The raster position of each value of a table as the file has it.
constexpr uint8_t kZigZag[64] = {0, 1, 8, 16, 9, 2, 3, 10, 17, 24, 32, 25, 18, 11, 4, 5, 12, 19, 26,
    33, 40, 48, 41, 34, 27, 20, 13, 6, 7, 14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15,
    23, 30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

// With Huffman tables made for each scan, and restart markers.
SBytes Encode(const SChromaType& type, bool isInterleaved) {
    jpeg_compress_struct encoder;
    jpeg_error_mgr errors;
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    uint8_t* file = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&encoder, &file, &size);
    encoder.image_width = kWidth;
    encoder.image_height = kHeight;
    encoder.input_components = type.chroma ? 3 : 1;
    encoder.in_color_space = type.chroma ? JCS_YCbCr : JCS_GRAYSCALE;
    jpeg_set_defaults(&encoder);
    encoder.optimize_coding = true;
    encoder.restart_interval = 3;
    jpeg_scan_info scans[3];
    for (int i = 0; i < encoder.num_components; ++i) {
        encoder.comp_info[i].h_samp_factor = (i ? type.chroma : type.luma) >> 4;
        encoder.comp_info[i].v_samp_factor = (i ? type.chroma : type.luma) & 15;
        scans[i] = {1, {i}, 0, 63, 0, 0};
    }
    if (!isInterleaved) {
        encoder.scan_info = scans;
        encoder.num_scans = encoder.num_components;
    }
    jpeg_start_compress(&encoder, true);
    SBytes row(kWidth * encoder.input_components);
    for (uint32_t y = 0; y < kHeight; ++y) {
        for (uint32_t i = 0; i < row.size(); ++i)
            row[i] = i * (1 + i % 3) + y * (y + i) / 4;
        uint8_t* rows = row.data();
        jpeg_write_scanlines(&encoder, &rows, 1);
    }
    jpeg_finish_compress(&encoder);
    jpeg_destroy_compress(&encoder);
    const SBytes bytes(file, file + size);
    free(file);
    return bytes;
}

// The engine is told whole blocks; only the pixels of the picture count.
SBytes DecodeInSoftware(const SBytes& file) {
    jpeg_decompress_struct decoder;
    jpeg_error_mgr errors;
    decoder.err = jpeg_std_error(&errors);
    errors.error_exit = [](j_common_ptr) { throw std::runtime_error("no JPEG file"); };
    jpeg_create_decompress(&decoder);
    jpeg_mem_src(&decoder, file.data(), file.size());
    jpeg_read_header(&decoder, true);
    decoder.do_fancy_upsampling = false;
    jpeg_start_decompress(&decoder);
    SBytes pixels;
    SBytes row(std::max(decoder.output_width, kWidth) * decoder.output_components);
    for (uint32_t y = 0; y < kHeight; ++y) {
        uint8_t* rows = row.data();
        jpeg_read_scanlines(&decoder, &rows, 1);
        pixels.insert(pixels.end(), rows, rows + kWidth * decoder.output_components);
    }
    EXPECT_EQ(errors.num_warnings, 0);
    jpeg_destroy_decompress(&decoder);
    return pixels;
}

uint16_t BigEndian(const uint8_t* bytes) {
    return bytes[0] << 8 | bytes[1];
}

// With the tables that have come since the scan before.
struct SCodedScan {
    std::vector<SJpegQuantisationRecord> quantisation;
    std::vector<SJpegHuffmanRecord> huffman;
    SJpegScanRecord record{};
};

void ReadFrame(std::span<const uint8_t> segment, SJpegParameters& picture) {
    picture.height = BigEndian(&segment[1]);
    picture.width = BigEndian(&segment[3]);
    picture.componentCount = segment[5];
    for (uint32_t i = 0; i < picture.componentCount; ++i) {
        picture.componentIds[i] = segment[6 + 3 * i];
        picture.quantisationTables[i] = segment[8 + 3 * i];
    }
}

void ReadScan(std::span<const uint8_t> segment, const SBytes& file, SJpegScanRecord& scan) {
    scan.componentCount = segment[0];
    for (uint32_t i = 0; i < scan.componentCount; ++i) {
        scan.componentIds[i] = segment[1 + 2 * i];
        scan.dcTables[i] = segment[2 + 2 * i] >> 4;
        scan.acTables[i] = segment[2 + 2 * i] & 15;
    }
    const uint8_t* data = segment.data() + segment.size();
    const uint8_t* end = data;
    while (end[0] != 0xFF || end[1] == 0 || (end[1] & 0xF8) == JPEG_RST0)
        ++end;
    scan.dataOffset = data - file.data();
    scan.dataSize = end - data;
}

// The library writes a segment for each table.
std::vector<SCodedScan> Cut(const SBytes& file, SJpegParameters& picture) {
    std::vector<SCodedScan> scans;
    SCodedScan next;
    for (size_t at = 2; file[at + 1] != kImageEnd;) {
        const uint8_t marker = file[at + 1];
        const std::span segment(&file[at + 4], BigEndian(&file[at + 2]) - 2);
        at += 4 + segment.size();
        if (marker == kFrame) {
            ReadFrame(segment, picture);
        } else if (marker == kQuantisation) {
            next.quantisation.push_back({segment[0], 0, {}});
            std::ranges::copy(segment.subspan(1), next.quantisation.back().values);
        } else if (marker == kHuffman) {
            next.huffman.push_back({uint8_t(segment[0] >> 4), uint8_t(segment[0] & 15), {}, {}});
            std::ranges::copy(segment.subspan(1, 16), next.huffman.back().countsByLength);
            std::ranges::copy(segment.subspan(17), next.huffman.back().values);
        } else if (marker == kRestartInterval) {
            next.record.restartInterval = BigEndian(&segment[0]);
        } else if (marker == kScan) {
            ReadScan(segment, file, next.record);
            at += next.record.dataSize;
            scans.push_back(next);
            next.quantisation.clear();
            next.huffman.clear();
        }
    }
    picture.scanCount = scans.size();
    return scans;
}

// Component i has the id i + 1 and quantisation table i; luma has Huffman tables 0, chroma 1.
class CFileWriter {
public:
    SBytes Write(const std::vector<sim::SVideoCommand>& commands) {
        file_ = {0xFF, kImageStart};
        for (uint32_t size = 0; const sim::SVideoCommand& command : commands) {
            if (command.name == "VideoSurface")
                size = command[2];
            else if (command.name == "JpegPicture")
                WriteFrame(
                    (size >> 4 & 0x3FFF) + 1, (size >> 18) + 1, kChromaTypes[command[1] & 7]);
            else if (command.name == "QuantMatrix")
                WriteQuantisation(command);
            else if (command.name == "JpegHuffman")
                WriteHuffman(command);
            else if (command.name == "JpegScan")
                WriteScan(command);
        }
        file_.insert(file_.end(), {0xFF, kImageEnd});
        return file_;
    }

private:
    static const uint8_t* TableOf(const sim::SVideoCommand& command) {
        return reinterpret_cast<const uint8_t*>(&command.words[2]);
    }
    void Put(EMarker marker, const SBytes& segment) {
        const size_t length = segment.size() + 2;
        file_.insert(file_.end(), {0xFF, marker, uint8_t(length >> 8), uint8_t(length)});
        file_.insert(file_.end(), segment.begin(), segment.end());
    }
    void WriteFrame(uint32_t width, uint32_t height, const SChromaType& type) {
        const uint8_t count = type.chroma ? 3 : 1;
        SBytes segment{
            8, uint8_t(height >> 8), uint8_t(height), uint8_t(width >> 8), uint8_t(width), count};
        for (uint8_t i = 0; i < count; ++i)
            segment.insert(segment.end(), {uint8_t(i + 1), i ? type.chroma : type.luma, i});
        Put(kFrame, segment);
    }
    void WriteQuantisation(const sim::SVideoCommand& command) {
        SBytes segment{uint8_t(command[1])};
        for (const uint8_t position : kZigZag)
            segment.push_back(TableOf(command)[position]);
        Put(kQuantisation, segment);
    }
    void WriteHuffman(const sim::SVideoCommand& command) {
        for (const bool isAc : {false, true}) {
            const std::span counts(TableOf(command) + (isAc ? 24 : 0), isAc ? 16 : 12);
            const uint8_t* values = counts.data() + counts.size();
            SBytes segment(17);
            segment[0] = isAc << 4 | command[1];
            std::ranges::copy(counts, &segment[1]);
            segment.insert(
                segment.end(), values, values + std::accumulate(counts.begin(), counts.end(), 0));
            Put(kHuffman, segment);
        }
    }
    void WriteScan(const sim::SVideoCommand& command) {
        Put(kRestartInterval, {uint8_t(command[5] >> 8), uint8_t(command[5])});
        SBytes segment{0};
        for (uint8_t plane = 0; plane < 3; ++plane) {
            if (command[4] >> (27 + plane) & 1) {
                ++segment[0];
                segment.insert(segment.end(), {uint8_t(plane + 1), uint8_t(plane ? 0x11 : 0)});
            }
        }
        EXPECT_EQ(command[4] >> 30, segment[0] > 1);
        segment.insert(segment.end(), {0, 63, 0});
        Put(kScan, segment);
        file_.insert(file_.end(), command.data.begin(), command.data.end());
    }

    SBytes file_;
};

class JpegStream : public DecodeTest {};
ON_EACH_GENERATION(JpegStream);

TEST_P(JpegStream, CanBeWrittenAnewFromTheCommands) {
    OpenDecoder(kJpegGuid, kWidth, kHeight);
    keepsBuffers = true;
    // Generation 6 has no layout for the others.
    const size_t typeCount = GetParam() == sim::kGeneration6 ? 2 : std::size(kChromaTypes);
    for (uint8_t type = 0; type < typeCount; ++type) {
        for (const bool isInterleaved : {true, false}) {
            SCOPED_TRACE(
                testing::Message() << "type " << +type << ", interleaved " << isInterleaved);
            const SBytes file = Encode(kChromaTypes[type], isInterleaved);
            SJpegParameters picture{};
            picture.chromaType = type;
            const std::vector<SCodedScan> scans = Cut(file, picture);
            ASSERT_EQ(scans.size(), isInterleaved || !type ? 1u : 3u);

            BeginFrame(NewSurface(0, 0, kChromaTypes[type].target));
            ASSERT_EQ(Execute({{kJpegPictureBuffer, picture}}), S_OK);
            for (const SCodedScan& scan : scans) {
                ASSERT_EQ(Execute({{kJpegQuantisationBuffer, scan.quantisation},
                              {kJpegHuffmanBuffer, scan.huffman}, {kJpegScanBuffer, scan.record},
                              {D3DDDIFMT_BITSTREAMDATA, file}}),
                    S_OK);
            }
            ASSERT_EQ(EndFrame(), S_OK);
            EXPECT_TRUE(
                DecodeInSoftware(CFileWriter().Write(Commands())) == DecodeInSoftware(file));
        }
    }
}

} // namespace
