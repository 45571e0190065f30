#include <numeric>
#include <random>

#include "media/decode/jpeg/jpeg_records.h"
#include "support/media/decode_test.h"
#include "support/seeds.h"

namespace {

using namespace Media;
using testing::ElementsAre;

class Jpeg : public DecodeTest {
protected:
    void SetUp() override {
        OpenDecoder(kJpegGuid, 100, 60);
        target = NewSurface(0, 0, FourCc("IMC3"));
        std::iota(data.begin(), data.end(), 0);
        for (uint8_t id = 0; id < 2; ++id) {
            quantisation[id].id = id;
            std::iota(quantisation[id].values, quantisation[id].values + 64, 100 * id);
        }
        for (uint8_t i = 0; i < 4; ++i)
            huffman[i] = {uint8_t(i / 2), uint8_t(i % 2), {uint8_t(0x10 + i)}, {uint8_t(0x20 + i)}};
    }

    SBuffers Buffers() const {
        return {{kJpegPictureBuffer, picture}, {kJpegQuantisationBuffer, quantisation},
            {kJpegHuffmanBuffer, huffman}, {kJpegScanBuffer, scans},
            {D3DDDIFMT_BITSTREAMDATA, data}};
    }

    std::array<uint32_t, 5> EndPicture() {
        alignas(HANDLE) std::array<uint32_t, 5> status{};
        D3DDDIARG_DECODEENDFRAME arguments{decoder, reinterpret_cast<HANDLE*>(status.data())};
        EXPECT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnDecodeEndFrame, &arguments), S_OK);
        return status;
    }

    sim::SResource* target = nullptr;
    SJpegParameters picture{100, 60, 3, {7, 8, 9}, {0, 1, 1}, 1, 2, 1};
    std::array<SJpegQuantisationRecord, 2> quantisation{};
    std::array<SJpegHuffmanRecord, 4> huffman{};
    std::vector<SJpegScanRecord> scans{{3, {7, 8, 9}, {0, 1, 1}, {0, 1, 1}, 5, 28, 1, 2, 10, 3}};
    std::array<uint8_t, 64> data;
};
ON_EACH_GENERATION(Jpeg);

TEST_P(Jpeg, WritesAPictureAndTellsWhereItsPlanesAre) {
    BeginFrame(target);
    ASSERT_EQ(Execute(Buffers()), S_OK);
    ASSERT_THAT(CommandNames(), ElementsAre("VideoFlush", "PipeMode", "VideoSurface", "PipeBuffers",
                                    "IndirectBases", "JpegPicture", "QuantMatrix", "QuantMatrix",
                                    "QuantMatrix", "JpegHuffman", "JpegHuffman", "JpegScan"));
    EXPECT_EQ(Commands("PipeMode")[0][1], 0x103u);
    EXPECT_THAT(Commands("VideoSurface")[0].words,
        ElementsAre(0x70010004, 0, 63 << 18 | 103 << 4, 0x400003FB, 64, 96));
    EXPECT_EQ(Commands("PipeBuffers")[0][1], AddressOf(target));
    EXPECT_THAT(Commands("JpegPicture")[0].words, ElementsAre(0x77000001, 0x21, 0x0007000D));
    EXPECT_EQ(Commands("QuantMatrix")[0][2], 0x06050100u) << "in raster order";
    EXPECT_EQ(Commands("QuantMatrix")[2][2], 0x6A696564u);
    const auto chroma = Commands("JpegHuffman")[1];
    EXPECT_THAT((std::array{chroma[1], chroma[2], chroma[5], chroma[8], chroma[12]}),
        ElementsAre(1, 0x11, 0x21, 0x13, 0x23));
    EXPECT_THAT(
        Commands("JpegScan")[0].words, ElementsAre(0x77280004, 3, 10, 0x10002, 0x7800001C, 5));
    EXPECT_THAT(Commands("JpegScan")[0].data, ElementsAre(10, 11, 12));

    EXPECT_EQ(Execute(Buffers()), S_OK);
    EXPECT_EQ(Commands("JpegScan").size(), 1u) << "the picture was complete";

    EXPECT_THAT(EndPicture(), ElementsAre(0, 64 * 128, 96 * 128, 0, 128));
}

TEST_P(Jpeg, SubmitsWithTheLastScan) {
    picture.scanCount = 3;
    scans = {{1, {7}, {0}, {0}, 0, 1, 0, 0, 0, 4}, {1, {8}, {1}, {1}, 0, 1, 0, 0, 4, 4},
        {1, {9}, {1}, {1}, 0, 1, 0, 0, 8, 4}};
    ASSERT_EQ(Decode(target, Buffers()), S_OK);
    EXPECT_EQ(Commands("JpegHuffman").size(), 2u);
    EXPECT_EQ(Commands("JpegScan").at(2)[4], 0x20000001u);

    // The fixture destroys each call's buffers: the first scan's data is gone when the last comes.
    scans.resize(1);
    BeginFrame(target);
    EXPECT_EQ(Execute(Buffers()), S_OK);
    EXPECT_EQ(Execute(Buffers()), S_OK);
    EXPECT_EQ(Execute(Buffers()), E_OUTOFMEMORY);
    EXPECT_TRUE(Commands().empty());
}

TEST_P(Jpeg, DecodesACallThatIsRepeatedAfterAFailure) {
    keepsBuffers = true;
    picture.scanCount = 2;
    BeginFrame(target);
    ASSERT_EQ(Execute(Buffers()), S_OK);
    beforeExecute = [&] { kernel.FailCallback(1, sim::ECallback::Render, E_OUTOFMEMORY, 2); };
    EXPECT_EQ(Execute(Buffers()), E_OUTOFMEMORY);
    beforeExecute = nullptr;
    kernel.StopFailingCallbacks();
    EXPECT_EQ(Execute(Buffers()), S_OK);
    EXPECT_EQ(Commands("JpegScan").size(), 2u);
}

TEST_P(Jpeg, CollectsTheScansOfSeveralCalls) {
    keepsBuffers = true;
    picture.scanCount = 3;
    BeginFrame(target);
    ASSERT_EQ(Execute({{kJpegPictureBuffer, picture}, {kJpegHuffmanBuffer, huffman}}), S_OK);
    for (uint8_t plane = 0; plane < 3; ++plane) {
        EXPECT_TRUE(Commands().empty());
        scans = {{1, {uint8_t(7 + plane)}, {0}, {1}, 0, 1, 0, 0, 4, 2}};
        data[4] = 100 + plane;
        ASSERT_EQ(Execute({{kJpegScanBuffer, scans}, {D3DDDIFMT_BITSTREAMDATA, data}}), S_OK);
    }
    EXPECT_EQ(Commands("JpegPicture").size(), 1u);
    EXPECT_EQ(Commands("JpegHuffman").size(), 3u) << "each call loads its tables";
    for (uint32_t plane = 0; plane < 3; ++plane) {
        EXPECT_EQ(Commands("JpegScan").at(plane)[4], 1u << (27 + plane) | 1);
        EXPECT_THAT(Commands("JpegScan")[plane].data, ElementsAre(100 + plane, 5));
    }
}

TEST_P(Jpeg, ReadsScansFromWhereTheirBufferSays) {
    scans.insert(scans.begin(), SJpegScanRecord{});
    SBuffers buffers = Buffers();
    buffers[3].statedSize = buffers[3].offset = sizeof(SJpegScanRecord);
    ASSERT_EQ(Decode(target, buffers), S_OK);
    EXPECT_THAT(Commands("JpegScan").at(0).data, ElementsAre(10, 11, 12));
    buffers[3].offset = 0xFFFFFFF0;
    EXPECT_EQ(Decode(target, buffers), E_INVALIDARG);
}

TEST_P(Jpeg, LaysOutThePlanesOfEachChromaType) {
    const struct {
        D3DDDIFORMAT format;
        uint32_t blocks, surfaceFormat, thirdRow, ownThirdRow;
    } types[] = {{FourCc("400P"), 0x4000C, 12, 0, 0}, {FourCc("IMC3"), 0x5000D, 4, 80, 96},
        {FourCc("422H"), 0x4000D, 6, 96, 128}, {FourCc("444P"), 0x4000C, 0, 96, 128},
        {FourCc("411P"), 0x4000F, 5, 96, 128}, {FourCc("422V"), 0x5000C, 6, 80, 96},
        {FourCc("422H"), 0x5000D, 6, 96, 128}, {FourCc("422V"), 0x5000D, 6, 80, 96}};
    picture.height = 36;
    for (uint8_t type = 0;
         const auto& [format, blocks, surfaceFormat, thirdRow, ownThirdRow] : types) {
        SCOPED_TRACE(+type);
        if (type > 1 && GetParam() == sim::kGeneration6)
            return; // it has no layout for the others
        picture.componentCount = scans[0].componentCount = type ? 3 : 1;
        picture.chromaType = type++;
        // The planes of the second surface begin in rows that the engine can't name.
        const struct {
            UINT height;
            uint32_t secondRow, thirdRow;
        } places[] = {{64, thirdRow ? 64 : 48u, ownThirdRow}, {68, 48, thirdRow}};
        for (const auto& [height, second, third] : places) {
            BeginFrame(NewSurface(0, height, format));
            ASSERT_EQ(Execute(Buffers()), S_OK);
            EXPECT_EQ(Commands("JpegPicture").at(0)[2], blocks);
            EXPECT_THAT(
                Commands("VideoSurface")[0].words, ElementsAre(0x70010004, 0, 39 << 18 | 103 << 4,
                                                       surfaceFormat << 28 | 0x3FB, second, third));
            EXPECT_THAT(
                EndPicture(), ElementsAre(0, third ? second * 128 : 0, third * 128, 0, 128));
        }
    }
    EXPECT_EQ(Decode(NewSurface(100, 48, FourCc("422V")), Buffers()), E_INVALIDARG)
        << "the third plane would end at row 104 of 96";
}

TEST_P(Jpeg, TellsAddressesByProductInTheFormOfItsAdapter) {
    SetFlag(EAdapterFlag::NarrowVideoAddresses, false);
    Open();
    SetUp();
    ASSERT_EQ(Decode(target, Buffers()), S_OK);
    const bool hasPatches = GetParam() == sim::kGeneration7_5;
    EXPECT_EQ(Commands("IndirectBases").at(0)[0], hasPatches ? 0x70030018u : 0x70030009u);
    const sim::SSubmission& batch = kernel.Submissions().back();
    EXPECT_EQ(batch.words[3] & 0xFFFF, 0x30C1u);
    EXPECT_EQ(std::ranges::count(batch.words, 0xF002002D), !hasPatches);
    EXPECT_EQ(batch.patches.size(), hasPatches ? 3u : 0u);
    for (const D3DDDI_PATCHLOCATIONLIST& patch : batch.patches)
        EXPECT_EQ(patch.DriverId, 0u);
}

TEST_P(Jpeg, RefusesWhatLiesOutsideItsTablesAndBuffers) {
    const struct {
        uint32_t buffer, byte;
        uint8_t value;
    } cases[] = {{0, 0, 0}, {0, 1, 1}, {0, 3, 1}, {0, 4, 5}, {0, 10, 4}, {0, 14, 8}, {1, 0, 4},
        {1, 67, 1}, {2, 0, 2}, {2, 1, 2}, {3, 0, 5}, {3, 3, 1}, {3, 6, 2}, {3, 27, 0xFF},
        {3, 28, 55}};
    for (const auto [buffer, byte, value] : cases) {
        SBuffers buffers = Buffers();
        buffers[buffer].bytes[byte] = value;
        EXPECT_EQ(Decode(target, buffers), E_INVALIDARG) << buffer << ", " << byte;
        EXPECT_TRUE(Commands().empty());
    }
}

TEST_P(Jpeg, SurvivesDamagedBuffers) {
    for (const uint32_t seed : GetSeeds(100)) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        SBuffers damaged = Buffers();
        for (uint32_t changes = 1 + random() % 3; changes > 0; --changes) {
            std::vector<uint8_t>& bytes = damaged[random() % 2 * 3].bytes;
            bytes[random() % bytes.size()] = random() % 2 ? random() : random() % 8;
        }
        std::shuffle(damaged.begin(), damaged.end(), random);
        damaged.emplace_back(kJpegPictureBuffer, seed % 8 ? picture : SJpegParameters{});
        if (seed % 3)
            damaged.pop_back();
        Decode(target, damaged);
        ASSERT_EQ(Decode(target, Buffers()), S_OK);
        ASSERT_THAT(Commands("JpegScan").at(0).data, ElementsAre(10, 11, 12));
    }
}

} // namespace
