#include <random>

#include "media/decode/mpeg2_pictures.h"
#include "support/seeds.h"

namespace {

using namespace Media;
using testing::ElementsAre;
using enum EAdapterFlag;
using SExtension = std::array<uint8_t, 12>;

class Vc1 : public Mpeg2Test {
protected:
    static constexpr uint32_t kExtension = 170;

    void OpenDecoder(const GUID& guid = kSecondPrivateVc1Guid, UINT height = 64) {
        PutKernelTables();
        DecodeTest::OpenDecoder(guid, 64, height);
        for (sim::SResource*& surface : surfaces)
            surface = NewSurface();
    }
    bool IsSix() const { return GetParam() == sim::kGeneration6; }

    // Progressive, of the advanced profile.
    static DXVA_PictureParameters Frame(
        uint16_t index, uint16_t forward = kNone, uint16_t backward = kNone) {
        DXVA_PictureParameters picture = Picture(index, forward, backward);
        picture.bBidirectionalAveragingMode = 8;
        picture.wPicWidthInMBminus1 = picture.wPicHeightInMBminus1 = 63;
        picture.bPicExtrapolation = 1;
        return picture;
    }
    static SBuffers Sliced(const DXVA_PictureParameters& picture, SExtension extension = {}) {
        SBuffers buffers = Bitstream(picture, Slices({0, 2, 2}));
        buffers.emplace_back(kExtension, extension);
        return buffers;
    }
    static SBuffers Parsed(
        const DXVA_PictureParameters& picture, const std::vector<DXVA_MBctrl_P>& records) {
        SBuffers buffers = Macroblocks(picture, records);
        buffers[1].macroblockCount = records.size();
        return buffers;
    }
};
ON_EACH_GENERATION(Vc1);

TEST_P(Vc1, WritesAPictureAndReportsIt) {
    OpenDecoder();
    DXVA_PictureParameters picture = Frame(5);
    picture.bPicScanMethod = 9;
    picture.bPicDeblocked = 0x42;
    ASSERT_EQ(Decode(surfaces[0], Sliced(picture, {0x80, 7, 3, 0, 1})), S_OK);
    ASSERT_THAT(CommandNames(),
        ElementsAre("VideoFlush", "PipeMode", "VideoSurface", "WriteMemory", "PipeBuffers",
            "IndirectBases", "BitstreamBuffers", "Vc1Prediction", "Vc1Picture", "Vc1DirectMode",
            "Vc1SliceData", "Vc1SliceData", "VideoFlush", "VideoFlush", "SaveRegister",
            "WriteMemory", "WriteMemory"));
    const auto state = Commands("Vc1Picture")[0].words;
    const auto slice = Commands("Vc1SliceData")[1].words;
    if (IsSix()) {
        EXPECT_THAT(state, ElementsAre(0x72000004, 0x40004, 0x23E70100, 0x7F0000, 0x80000800, 0));
        EXPECT_THAT(slice, ElementsAre(0x72280002, 16, 44, 0x02040006));
    } else {
        EXPECT_THAT(state, ElementsAre(0x72210004, 0x30003, 0x4031, 0x30780, 1, 0x7F000800));
        EXPECT_THAT(slice, ElementsAre(0x72280003, 16, 44, 0x20004, 6));
    }
    const DXVA_Status_VC1 status = QueryStatus(1)[0];
    EXPECT_EQ(+status.StatusReportFeedbackNumber, 9);
    EXPECT_EQ(+status.bStatus, 0);
}

TEST_P(Vc1, LeavesTheHeaderToAnEngineThatParsesIt) {
    if (IsSix()) {
        EXPECT_EQ(CreateDecoder(DXVA2_ModeVC1_D, 64, 64), E_INVALIDARG);
        return;
    }
    OpenDecoder(DXVA2_ModeVC1_D);
    DXVA_PictureParameters picture = Frame(0);
    picture.bPicSpatialResid8 = picture.bPicDeblockConfined = 0xFF;
    picture.bPicOverflowBlocks = 0x5A;
    ASSERT_EQ(Decode(surfaces[0], Bitstream(picture)), S_OK);
    EXPECT_THAT(Commands("Vc1ShortPicture").at(0).words,
        ElementsAre(0x72200003, 0x30003, 0x8813, 0x20405AFB, 0xFF));
}

TEST_P(Vc1, RemembersIntensityCompensationForBidirectionalPictures) {
    OpenDecoder();
    ASSERT_EQ(Decode(surfaces[0], Sliced(Frame(0))), S_OK);
    DXVA_PictureParameters predicted = Frame(1, 0);
    predicted.bBidirectionalAveragingMode |= 16;
    predicted.wBitstreamFcodes = 20;
    predicted.wBitstreamPCEelements = 3;
    for (uint32_t target = 1; const auto& picture : {predicted, Frame(2, 0, 1)}) {
        ASSERT_EQ(Decode(surfaces[target++], Sliced(picture, {0, 0, 0, 4})), S_OK);
        const auto prediction = Commands("Vc1Prediction").at(0);
        EXPECT_EQ(prediction[2], 0x03031414u);
        EXPECT_EQ(IsSix() ? prediction[6] & 0xFF : prediction[1] >> 8, 0x0Cu);
    }
    EXPECT_EQ(Commands("PipeBuffers")[0][7], AddressOf(surfaces[0]));
    EXPECT_EQ(Commands("PipeBuffers")[0][8], AddressOf(surfaces[1]));
}

TEST_P(Vc1, CopiesASkippedPicture) {
    OpenDecoder();
    ASSERT_EQ(Decode(surfaces[0], Sliced(Frame(0))), S_OK);
    ASSERT_EQ(Decode(surfaces[1], Sliced(Frame(1, 0), {0, 0, 0, 4 << 2})), S_OK);
    EXPECT_EQ(Commands("CopyBases").at(0)[1], AddressOf(surfaces[0]));
    EXPECT_EQ(Commands("Copy").at(0)[1], 96u * 128);
    EXPECT_TRUE(Commands("Vc1SliceData").empty());
    EXPECT_EQ(Decode(surfaces[1], Sliced(Frame(1), {0, 0, 0, 4 << 2})), E_OUTOFMEMORY);
}

TEST_P(Vc1, FillsInTheMacroblocksThatACallLeavesOut) {
    OpenDecoder(DXVA2_ModeVC1_C);
    ASSERT_EQ(Decode(surfaces[0],
                  Parsed(Frame(0, 1), {{{1, 0x0202, 0, 0x0840, {}}, {{5, -1}}},
                                          {{2, 0x020A, 4, 0x6000, {}}, {{4, 8}, {}, {}, {8, 16}}},
                                          {{3, 0x0202, 2 << 24 | 8, 0x0FC0, {}}, {{1, 1}}}})),
        S_OK);
    const auto objects = Commands("Macroblock");
    ASSERT_EQ(objects.size(), 16u);
    for (uint32_t address = 0; address < 16; ++address)
        EXPECT_EQ(objects[address][8], address / 4 << 8 | address % 4);
    EXPECT_EQ(objects[1][7], 0x02020840u);
    EXPECT_EQ(objects[1][12], 0xFFFF0005u);
    EXPECT_EQ(objects[1].data.size(), 16u);
    EXPECT_EQ(objects[2][7], 0x020A6600u);
    EXPECT_EQ(objects[2][13], 0x00060003u) << "from the two blocks that move";
    EXPECT_EQ(objects[5][9], 0x00010001u) << "a run keeps its vector";
    EXPECT_EQ(objects[15][7], 0x02020008u);
}

TEST_P(Vc1, MakesTheSecondOutputWithAKernel) {
    SetFlag(Mpeg2PictureAfterVc1);
    OpenDecoder();
    DXVA_PictureParameters picture = Frame(0);
    picture.bPicOBMC = 0x9A;
    picture.bPicScanMethod = 3;
    BeginFrame(surfaces[0], surfaces[1]);
    ASSERT_EQ(Execute(Sliced(picture)), S_OK);
    EXPECT_EQ(Commands("Mpeg2Picture").size(), size_t{IsSix()});
    ASSERT_FALSE(kernel.mediaBatches.empty());
    const sim::SMediaDispatch& pass = kernel.mediaBatches.front().dispatches.at(0);
    EXPECT_EQ(pass.objects.size(), 24u);
    EXPECT_EQ(pass.constants.at(8), 3);
    EXPECT_EQ(pass.constants.at(9), 0x9A);
    EXPECT_EQ(pass.surfaces.at(0).address, AddressOf(surfaces[0]));
    EXPECT_EQ(pass.surfaces.at(4).address, AddressOf(surfaces[1]) + 64 * 128);
    EXPECT_EQ(+QueryStatus(1)[0].StatusReportFeedbackNumber, 3);
}

TEST_P(Vc1, DecodesFieldsOfAnOddHeightThroughTallerSurfaces) {
    SetFlag(PadOddVc1Fields);
    OpenDecoder(kSecondPrivateVc1Guid, 48);
    DXVA_PictureParameters picture = Frame(0);
    picture.wPicHeightInMBminus1 = 47;
    ASSERT_EQ(Decode(surfaces[0], Sliced(picture)), S_OK);
    picture.wDecodedPictureIndex = picture.wDeblockedPictureIndex = picture.bPicStructure = 1;
    picture.wForwardRefPictureIndex = picture.bPicIntra = 0;
    picture.bPicExtrapolation = 2;
    ASSERT_EQ(Decode(surfaces[1], Sliced(picture)), S_OK);
    EXPECT_EQ(Commands("CopyBases").at(0)[1], AddressOf(surfaces[0]));
    EXPECT_EQ(Commands("PipeBuffers").at(0)[7], Commands("CopyBases")[0][3]);
    EXPECT_EQ(Commands("VideoSurface")[0][4], 48u + 32);
    const uint32_t taller = Commands("PipeBuffers")[0][1];

    picture.bPicStructure = 2;
    picture.bSecondField = 1;
    ASSERT_EQ(Decode(surfaces[1], Sliced(picture)), S_OK);
    ASSERT_EQ(Commands("CopyBases").size(), 1u) << "the reference is still there";
    EXPECT_EQ(Commands("CopyBases")[0][1], taller);
    EXPECT_EQ(Commands("CopyBases")[0][3], AddressOf(surfaces[1]));
}

TEST_P(Vc1, SurvivesDamagedBuffers) {
    std::vector<DXVA_MBctrl_P> records;
    for (uint16_t address = 0; address < kColumns * kRows; ++address)
        records.push_back({{address, 0x0112, address, 0x0FC0, {1}}, {}});
    for (const bool isParsed : {false, true}) {
        OpenDecoder(isParsed ? DXVA2_ModeVC1_C : kSecondPrivateVc1Guid);
        const SBuffers good = isParsed ? Parsed(Frame(0, 1), records) : Sliced(Frame(0, 1));
        const auto objectsOfGoodPicture = [&] {
            EXPECT_EQ(Decode(surfaces[0], good), S_OK);
            std::vector<std::vector<uint32_t>> objects;
            for (const auto& object : Commands(isParsed ? "Macroblock" : "Vc1SliceData"))
                objects.push_back(object.words);
            return objects;
        };
        const auto before = objectsOfGoodPicture();
        for (const uint32_t seed : GetSeeds(80)) {
            SCOPED_TRACE(testing::Message() << "parsed " << isParsed << ", seed " << seed);
            std::mt19937 random(seed);
            SBuffers damaged = good;
            for (uint32_t changes = 1 + random() % 8; changes > 0; --changes) {
                std::vector<uint8_t>& bytes = damaged[random() % damaged.size()].bytes;
                bytes[random() % bytes.size()] = random() % 2 ? random() : random() % 5;
            }
            if (random() % 4 == 0)
                damaged[1 + random() % 2].statedSize = random() % 100;
            BeginFrame(surfaces[0], surfaces[1]);
            Execute(damaged);
            EndFrame();
            ASSERT_EQ(objectsOfGoodPicture(), before);
        }
    }
}

} // namespace
