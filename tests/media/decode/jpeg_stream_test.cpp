// Real files are cut into the decoder's buffers. Another decoder must make the same pixels of them.

#include <cstdio>
#include <random>

#include "media/decode/jpeg/jpeg_records.h"
#include "simulator/media/codecs/jpeg_markers.h"
#include "simulator/media/software_decoder.h"
#include "support/media/decode_test.h"
#include "support/seeds.h"

// Last: it needs FILE, and makes macros of TRUE and FALSE.
#include <jpeglib.h>

namespace {

using namespace Media;
using sim::EJpegMarker;
using SBytes = std::vector<uint8_t>;

constexpr uint32_t kWidth = 100;
constexpr uint32_t kHeight = 52;

// The sampling factors as a file has them: the horizontal one in the high half.
struct SChromaType {
    uint8_t luma;
    uint8_t chroma;
    D3DDDIFORMAT target;
};
constexpr SChromaType kChromaTypes[] = {{0x11, 0, FourCc("400P")}, {0x22, 0x11, FourCc("IMC3")},
    {0x21, 0x11, FourCc("422H")}, {0x11, 0x11, FourCc("444P")}, {0x41, 0x11, FourCc("411P")},
    {0x12, 0x11, FourCc("422V")}, {0x22, 0x12, FourCc("422H")}, {0x22, 0x21, FourCc("422V")}};

struct SFile {
    SChromaType type;
    bool isInterleaved = true;
    uint32_t width = kWidth;
    uint32_t height = kHeight;
    uint32_t number = 0; // of what it shows
    std::array<int, 3> huffmanTables{0, 1, 1};
};

// With Huffman tables made for each scan, and restart markers.
SBytes Encode(const SFile& how) {
    const SChromaType& type = how.type;
    jpeg_compress_struct encoder;
    jpeg_error_mgr errors;
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    uint8_t* file = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&encoder, &file, &size);
    encoder.image_width = how.width;
    encoder.image_height = how.height;
    encoder.input_components = type.chroma ? 3 : 1;
    encoder.in_color_space = type.chroma ? JCS_YCbCr : JCS_GRAYSCALE;
    jpeg_set_defaults(&encoder);
    encoder.optimize_coding = true;
    encoder.restart_interval = 3;
    jpeg_scan_info scans[3];
    for (int i = 0; i < encoder.num_components; ++i) {
        encoder.comp_info[i].h_samp_factor = (i ? type.chroma : type.luma) >> 4;
        encoder.comp_info[i].v_samp_factor = (i ? type.chroma : type.luma) & 15;
        encoder.comp_info[i].dc_tbl_no = encoder.comp_info[i].ac_tbl_no = how.huffmanTables[i];
        scans[i] = {1, {i}, 0, 63, 0, 0};
    }
    if (!how.isInterleaved) {
        encoder.scan_info = scans;
        encoder.num_scans = encoder.num_components;
    }
    jpeg_start_compress(&encoder, true);
    SBytes row(how.width * encoder.input_components);
    for (uint32_t y = 0; y < how.height; ++y) {
        for (uint32_t i = 0; i < row.size(); ++i)
            row[i] = i * (1 + i % 3) + (y + how.number) * (y + i) / 4;
        uint8_t* rows = row.data();
        jpeg_write_scanlines(&encoder, &rows, 1);
    }
    jpeg_finish_compress(&encoder);
    jpeg_destroy_compress(&encoder);
    const SBytes bytes(file, file + size);
    free(file);
    return bytes;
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
    for (size_t at = 2; file[at + 1] != uint8_t(EJpegMarker::ImageEnd);) {
        const auto marker = EJpegMarker{file[at + 1]};
        const std::span segment(&file[at + 4], BigEndian(&file[at + 2]) - 2);
        at += 4 + segment.size();
        if (marker == EJpegMarker::Frame) {
            ReadFrame(segment, picture);
        } else if (marker == EJpegMarker::Quantisation) {
            next.quantisation.push_back({segment[0], 0, {}});
            std::ranges::copy(segment.subspan(1), next.quantisation.back().values);
        } else if (marker == EJpegMarker::Huffman) {
            next.huffman.push_back({uint8_t(segment[0] >> 4), uint8_t(segment[0] & 15), {}, {}});
            std::ranges::copy(segment.subspan(1, 16), next.huffman.back().countsByLength);
            std::ranges::copy(segment.subspan(17), next.huffman.back().values);
        } else if (marker == EJpegMarker::RestartInterval) {
            next.record.restartInterval = BigEndian(&segment[0]);
        } else if (marker == EJpegMarker::Scan) {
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

class JpegStream : public DecodeTest {
protected:
    // Generation 6 has no layout for the others.
    static uint8_t CountTypes() {
        return GetParam() == sim::kGeneration6 ? 2 : std::size(kChromaTypes);
    }

    // The application keeps its buffers until the frame has ended. Answers the first failure.
    HRESULT Show(sim::SResource* target, const SBytes& file, uint8_t type) {
        keepsBuffers = true;
        SJpegParameters picture{};
        picture.chromaType = type;
        const std::vector<SCodedScan> scans = Cut(file, picture);
        BeginFrame(target);
        HRESULT result = Execute({{kJpegPictureBuffer, picture}});
        for (const SCodedScan& scan : scans) {
            if (result == S_OK)
                result = Execute({{kJpegQuantisationBuffer, scan.quantisation},
                    {kJpegHuffmanBuffer, scan.huffman}, {kJpegScanBuffer, scan.record},
                    {D3DDDIFMT_BITSTREAMDATA, file}});
        }
        D3DDDIARG_DECODEENDFRAME arguments{decoder, reinterpret_cast<HANDLE*>(&status_)};
        EXPECT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnDecodeEndFrame, &arguments), S_OK);
        for (sim::SResource* buffer : std::exchange(keptBuffers, {}))
            device->Destroy(buffer);
        return result;
    }

    // Where the decoder has said that the planes are, they must be as another decoder makes them.
    void ExpectPicture(sim::SResource* target, const SBytes& file) {
        sim::CSoftwareDecoder software(sim::ESoftwareCodec::Jpeg);
        const sim::SPicturePlanes expected = software.Decode(file);
        ASSERT_FALSE(expected.planes.empty() || software.HasFailed());
        const sim::SLocked locked = device->Lock(target);
        for (size_t i = 0; i < expected.planes.size(); ++i) {
            const auto& plane = expected.planes[i];
            const uint8_t* pixels = locked.bytes + status_.planeOffsets[i];
            uint32_t wrong = 0;
            for (uint32_t y = 0; y < plane.height; ++y)
                wrong += !std::equal(
                    plane.Row(y), plane.Row(y) + plane.width, pixels + y * status_.pitch);
            EXPECT_EQ(wrong, 0u) << "rows of plane " << i;
        }
        device->Unlock(target);
    }

    // Who reads the planes where the surface has them finds them there, if the engine can write
    // there at all: it counts the rows before a plane by sixteen.
    void ExpectOwnPlaces(const sim::SResource& target, uint8_t type, uint32_t codedRows) {
        const UINT height = target.description.height;
        const bool isHalf = (kChromaTypes[type].luma & 15) > (kChromaTypes[type].chroma & 15);
        const UINT second = height + (isHalf ? height / 2 : height);
        if (kChromaTypes[type].chroma && codedRows <= height && height % 16 == 0 &&
            second % 16 == 0) {
            EXPECT_EQ(status_.planeOffsets[1], height * status_.pitch);
            EXPECT_EQ(status_.planeOffsets[2], second * status_.pitch);
        }
    }

private:
    alignas(HANDLE) SJpegStatus status_{};
};
ON_EACH_GENERATION(JpegStream);

TEST_P(JpegStream, ShowsEveryChromaType) {
    SetFlag(EAdapterFlag::NarrowVideoAddresses, false);
    OpenDecoder(kJpegGuid, kWidth, kHeight);
    for (uint8_t type = 0; type < CountTypes(); ++type) {
        for (const bool isInterleaved : {true, false}) {
            SCOPED_TRACE(
                testing::Message() << "type " << +type << ", interleaved " << isInterleaved);
            const SBytes file = Encode({kChromaTypes[type], isInterleaved});
            sim::SResource* target = NewSurface(0, 0, kChromaTypes[type].target);
            ASSERT_EQ(Show(target, file, type), S_OK);
            ExpectPicture(target, file);
        }
    }
}

// A program that shows many pictures through one surface copies each before it decodes the next.
TEST_P(JpegStream, IsCopiedBeforeTheNextOneTakesItsPlace) {
    const D3DDDIFORMAT format = kChromaTypes[1].target;
    const SBytes first = Encode({kChromaTypes[1]}),
                 second = Encode({.type = kChromaTypes[1], .number = 9});
    kernel.execution = sim::EExecution::Lagging;
    for (const bool hasSemaphores : {false, true}) {
        SCOPED_TRACE(hasSemaphores);
        SetFlag(EAdapterFlag::BlitsWaitForOtherContexts, hasSemaphores);
        Open();
        OpenDecoder(kJpegGuid, kWidth, kHeight);
        sim::SResource* target = NewSurface(0, 0, format);
        sim::SResource* copy = NewSurface(0, 0, format);
        ASSERT_EQ(Show(target, first, 1), S_OK);
        device->Blt(target, copy);
        ASSERT_EQ(Show(target, second, 1), S_OK);
        ExpectPicture(target, second); // first, so that the copy is left for later
        ExpectPicture(copy, first);
    }
}

// The engine has two pairs of them, for luma and for chroma.
TEST_P(JpegStream, IsRefusedWhenItsScanNeedsMoreTablesThanTheEngineHas) {
    OpenDecoder(kJpegGuid, kWidth, kHeight);
    const struct {
        std::array<int, 3> tables;
        bool isInterleaved, isShown;
    } cases[] = {{{1, 0, 0}, true, true}, {{0, 0, 0}, true, true}, {{0, 1, 0}, true, false},
        {{0, 1, 0}, false, true}};
    for (const auto& [tables, isInterleaved, isShown] : cases) {
        const SBytes file = Encode(
            {.type = kChromaTypes[1], .isInterleaved = isInterleaved, .huffmanTables = tables});
        sim::SResource* target = NewSurface(0, 0, kChromaTypes[1].target);
        EXPECT_EQ(Show(target, file, 1), isShown ? S_OK : E_INVALIDARG);
        if (isShown)
            ExpectPicture(target, file);
    }
}

TEST_P(JpegStream, IsWholeInSurfacesThatAreLargeEnough) {
    for (const uint32_t seed : GetSeeds(60)) {
        std::mt19937 random(seed);
        const uint8_t type = random() % CountTypes();
        const uint32_t width = 1 + random() % 150;
        const uint32_t height = random() % 2 ? 1 + random() % 100 : 32 + random() % 3 * 32;
        SCOPED_TRACE(testing::Message()
                     << "seed " << seed << ", type " << +type << ", " << width << " x " << height);
        OpenDecoder(kJpegGuid, width, height);
        const SBytes file = Encode({kChromaTypes[type], random() % 2 == 0, width, height});
        const uint32_t rowsBelow = random() % 2 * (random() % 64);
        sim::SResource* target = NewSurface(width, height + rowsBelow, kChromaTypes[type].target);
        const HRESULT result = Show(target, file, type);
        if (result == S_OK) {
            ExpectPicture(target, file);
            ExpectOwnPlaces(*target, type, (height + 15) & ~15u);
        } else {
            // Some of other heights have no place that the engine can write to.
            EXPECT_TRUE(result == E_INVALIDARG && (height + rowsBelow) % 32) << result;
        }
        device->Destroy(target);
        DestroyDecodeDevice(decoder);
    }
}

} // namespace
