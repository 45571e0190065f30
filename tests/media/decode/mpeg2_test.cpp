#include <random>

#include "media/decode/mpeg2/engine_objects.h"
#include "media/decode/mpeg2_pictures.h"
#include "support/seeds.h"

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using enum EAdapterFlag;

class Mpeg2 : public Mpeg2Test {
protected:
    // The first macroblock and the number of them, of each slice object.
    std::vector<std::pair<uint32_t, uint32_t>> Runs() const {
        std::vector<std::pair<uint32_t, uint32_t>> runs;
        for (const auto& slice : Commands("Mpeg2SliceData"))
            runs.emplace_back(
                (slice[3] >> 16 & 0x7F) * kColumns + (slice[3] >> 24), slice[3] >> 8 & 0x7F);
        return runs;
    }
    std::vector<uint32_t> References() const {
        const auto buffers = Commands("PipeBuffers").at(0);
        return {buffers[7], buffers[8], buffers[9], buffers[10]};
    }
};
ON_EACH_GENERATION(Mpeg2);

TEST_P(Mpeg2, WritesAPictureAndReportsIt) {
    OpenDecoder();
    DXVA_PictureParameters picture = Picture(5);
    picture.wBitstreamFcodes = 0x1234;
    picture.wBitstreamPCEelements = 0x4D40;
    picture.bPicScanFixed = 1;
    picture.bPicScanMethod = 2;
    ASSERT_EQ(Decode(surfaces[0], Bitstream(picture)), S_OK);

    EXPECT_THAT(CommandNames(),
        ElementsAre("VideoFlush", "PipeMode", "VideoSurface", "WriteMemory", "PipeBuffers",
            "IndirectBases", "BitstreamBuffers", "Mpeg2Picture", "QuantMatrix", "QuantMatrix",
            "JumpToBatch", "Mpeg2SliceData", "Mpeg2SliceData", "Mpeg2SliceData", "Mpeg2SliceData",
            "VideoFlush", "VideoFlush", "SaveRegister", "WriteMemory", "WriteMemory"));
    const bool isSix = GetParam() == sim::kGeneration6;
    EXPECT_EQ(Commands()[0][0], 0x13000081u);
    EXPECT_EQ(Commands("PipeMode")[0][1], isSix ? 0x20000100u : 0x20020100u);
    EXPECT_THAT(Commands("VideoSurface")[0].words,
        ElementsAre(0x70010004, 0, isSix ? 0x01F80FC0 : 0x00FC03F0, 0x480003FB, 64, 0));
    EXPECT_EQ(Commands("PipeBuffers")[0][1], AddressOf(surfaces[0]));
    EXPECT_EQ(Commands("PipeBuffers")[0][6] & 3, 2u) << "row stores are cached";
    const auto state = Commands("Mpeg2Picture")[0];
    EXPECT_THAT(std::span(state.words).subspan(1, 3),
        ElementsAre(0x43217D40, 0x200, isSix ? 0x40004 : 0x30003));
    const auto slices = Commands("Mpeg2SliceData");
    // Generation 7.5 also wants to know where the next one begins.
    const bool tellsNext = GetParam() == sim::kGeneration7_5;
    EXPECT_THAT(slices[1].words,
        ElementsAre(0x73280003, 16, 24, 0x00010416, tellsNext ? 0x07000200 : 0x07000000));
    EXPECT_EQ(slices[1].data.at(0), 24);
    EXPECT_EQ(slices[3][3], 0x0003043Eu);

    const DXVA_Status_VC1 status = QueryStatus(1)[0];
    EXPECT_EQ(+status.StatusReportFeedbackNumber, 0x102);
    EXPECT_EQ(+status.wDecodedPictureIndex, 5);
    EXPECT_EQ(+status.bStatus, 0);
}

TEST_P(Mpeg2, NamesTheReferencesOfFramesAndFields) {
    OpenDecoder();
    const uint32_t a = AddressOf(surfaces[0]), b = AddressOf(surfaces[1]),
                   c = AddressOf(surfaces[2]);
    const auto field = [](DXVA_PictureParameters picture, uint8_t structure, bool isSecond) {
        picture.wPicHeightInMBminus1 = kRows / 2 - 1;
        picture.bPicStructure = structure;
        picture.bSecondField = isSecond;
        return picture;
    };
    const struct {
        DXVA_PictureParameters picture;
        std::vector<uint32_t> references;
    } steps[] = {
        {Picture(0), {a, a, a, a}}, {Picture(1, 0), {a, a, a, a}}, {Picture(2, 0, 1), {a, b, a, b}},
        {Picture(2, 9), {c, c, c, c}}, // never decoded
        {field(Picture(0, 1), 1, false), {b, b, b, b}},
        {field(Picture(0, 1), 2, true), {a, b, b, b}}, {field(Picture(1), 2, false), {b, b, b, b}},
        {field(Picture(1, 1), 1, true), {a, a, b, a}}, // itself: the last whole frame
    };
    for (const auto& [picture, references] : steps) {
        ASSERT_EQ(
            Decode(surfaces[picture.wDecodedPictureIndex], Bitstream(picture, Slices({0, 1}))),
            S_OK);
        EXPECT_EQ(References(), references);
        EXPECT_EQ(
            Commands("Mpeg2Picture")[0][3], GetParam() == sim::kGeneration6 ? 0x40004u : 0x30003u);
    }

    device->Destroy(surfaces[0]);
    ASSERT_EQ(Decode(surfaces[2], Bitstream(Picture(2, 0, 1))), S_OK);
    EXPECT_THAT(References(), ElementsAre(c, b, c, b));
}

TEST_P(Mpeg2, PassesOverBadSlicesAndFillsTheirPlace) {
    SetFlag(CheckMpeg2SliceOrder);
    SetFlag(TrimMpeg2Slices);
    OpenDecoder();
    auto slices = Slices({0, 1, 2, 1, 3});
    slices[0].wHorizontalPosition = 0xFFFF;
    slices[1].dwSliceDataLocation = 0xFFFFFFF8;
    auto data = Data();
    data[18] = data[19] = 0;
    SBuffers returned;
    BeginFrame(surfaces[0]);
    ASSERT_EQ(Execute(Bitstream(Picture(0), slices, data), &returned), S_OK);
    EXPECT_EQ(Runs(), (decltype(Runs()){{0, 4}, {4, 1}, {5, 1}, {6, 1}, {7, 1}, {8, 4}}));
    EXPECT_EQ(Commands("Mpeg2SliceData")[0].data.size(), 14u);
    EXPECT_EQ(
        returned[1].bytes[2 * sizeof(DXVA_SliceInfo) + offsetof(DXVA_SliceInfo, bReservedBits)], 1);
}

TEST_P(Mpeg2, CollectsAPictureThatComesInPartsAndEndsIt) {
    SetFlag(PartialMpeg2Pictures);
    OpenDecoder();
    DXVA_PictureParameters picture = Picture(0);
    picture.wBitstreamPCEelements = 1 << 8;
    BeginFrame(surfaces[0]);
    ASSERT_EQ(Execute(Bitstream(picture, Slices({0}))), S_OK);
    ASSERT_EQ(Execute(Bitstream(picture, Slices({1, 2}), std::vector<uint8_t>(60, 0xAB))), S_OK);
    EXPECT_TRUE(Commands("PipeMode").empty());
    ASSERT_EQ(EndFrame(), S_OK);

    EXPECT_EQ(Commands("PipeMode").size(), 1u);
    EXPECT_EQ(
        Runs(), (decltype(Runs()){{0, 4}, {4, 4}, {8, 4}, {12, 1}, {13, 1}, {14, 1}, {15, 1}}));
    const auto slices = Commands("Mpeg2SliceData");
    EXPECT_EQ(slices.at(0).data.at(0), 4);
    EXPECT_EQ(slices.at(2).data, std::vector<uint8_t>(16, 0xAB));
    EXPECT_THAT(slices.at(6).data, ElementsAre(0x72, 0xA7, 0xE2, 0x54, 0xA5, 0x22, 0x20, 0x00));
    EXPECT_EQ(slices[6][3] & 0x38, 0x38u);

    // A whole one is not copied; and no call may take a batch that its picture still needs.
    ASSERT_EQ(Decode(surfaces[0], Bitstream(picture)), S_OK);
    EXPECT_TRUE(Commands("Copy").empty());
    BeginFrame(surfaces[0]);
    for (uint32_t call = 0; call < 15; ++call)
        EXPECT_EQ(Execute(Bitstream(picture, Slices({0}))), call < 14 ? S_OK : E_OUTOFMEMORY);
    EXPECT_EQ(EndFrame(), S_OK);
    EXPECT_EQ(Runs().size(), 14u + 12);
}

TEST_P(Mpeg2, EndsACollectedPictureWithItsOwnMatricesStatusAndTag) {
    SetFlag(PartialMpeg2Pictures);
    OpenDecoder();
    const auto send = [&](uint8_t structure, uint16_t row, uint8_t number) {
        DXVA_PictureParameters field = Picture(0, structure == 1 ? kNone : 0);
        field.wPicHeightInMBminus1 = kRows / 2 - 1;
        field.bPicStructure = structure;
        field.bSecondField = structure == 2;
        field.bPicScanMethod = number;
        DXVA_QmatrixData matrices{{1}, {{number}}};
        SBuffers buffers = Bitstream(field, Slices({row}));
        buffers.emplace_back(D3DDDIFMT_INVERSEQUANTIZATIONDATA, matrices);
        EXPECT_EQ(Execute(buffers), S_OK);
    };
    BeginFrame(surfaces[0]);
    send(1, 0, 10);
    EXPECT_EQ(kernel.Submissions().back().words[3], 0x00013021u) << "the header of the copy";
    send(2, 0, 20); // the first field stays without its last row
    send(2, 1, 30);
    ASSERT_EQ(EndFrame(), S_OK);

    const auto matrices = Commands("QuantMatrix");
    ASSERT_EQ(matrices.size(), 4u);
    EXPECT_THAT((std::array{matrices[0][2], matrices[2][2]}), ElementsAre(10, 20));
    const auto status = QueryStatus(2);
    EXPECT_EQ(+status[0].StatusReportFeedbackNumber, 30);
    EXPECT_EQ(+status[1].StatusReportFeedbackNumber, 10);
}

TEST_P(Mpeg2, KeepsTheMacroblocksOfAnIntraPictureIntra) {
    OpenDecoder(Media::DXVA2_ModeMPEG2_IDCT);
    const std::vector<DXVA_MBctrl_I> records{{3, 0xF220, 1, 0x0FC0, {1, 1}}};
    ASSERT_EQ(Decode(surfaces[0], Macroblocks(Picture(0), records)), S_OK);
    EXPECT_THAT(Commands("Macroblock").at(0).words,
        ElementsAre(0x7029000B, 0, 0, 8, 4, 0, 0, 0x02210FC8, 3, 0, 0, 0, 0));
}

TEST(Mpeg2Objects, CanTellWhereTheNextSliceBegins) {
    Media::CMpeg2Objects objects({.widthInMbs = 4, .heightInMbs = 2, .target = {}}, 0, true);
    std::array<uint32_t, 10> words{};
    V6HDL::CCommandWriter batch({reinterpret_cast<uint8_t*>(words.data()), sizeof words});
    const Media::SMpeg2Slice slices[] = {{0, 5, 0, 9, 0, 7}, {5, 3, 9, 9, 0, 7}};
    objects.WriteSlices(batch, slices, {});
    EXPECT_THAT((std::array{words[4], words[9]}), ElementsAre(0x07000101, 0x07000200));
}

TEST_P(Mpeg2, WritesMacroblocksWithTheirVectorsAndSkips) {
    SetFlag(PartialMpeg2Pictures);
    OpenDecoder(Media::DXVA2_ModeMPEG2_IDCT);
    const auto moving = [](uint16_t address, uint16_t type, uint32_t place) {
        return DXVA_MBctrl_P{
            {address, type, place, 0x0A80, {1, 0, 2, 0, 0, 0}}, {{1, -3}, {2, 4}, {3, 6}, {4, 8}}};
    };
    const std::vector records{moving(0, 0x0202, 2), moving(1, 0xA126, 5), moving(2, 0x0302, 0),
        moving(3, 0x0001, 0), moving(4, 0x0204, 2 << 24), moving(9, 0x0202, 0)};
    ASSERT_EQ(Decode(surfaces[0], Macroblocks(Picture(0, 1, 2), records)), S_OK);

    EXPECT_TRUE(Commands("PipeMode").at(0)[1] & 1 << 16);
    const auto objects = Commands("Macroblock");
    ASSERT_EQ(objects.size(), 16u);
    const auto inlineOf = [&](size_t i) { return std::span(objects[i].words).subspan(7); };
    EXPECT_THAT(inlineOf(0), ElementsAre(0x02020A80, 0, 0xFFFD0001, 0x00040002, 0, 0));
    EXPECT_THAT(
        inlineOf(1), ElementsAre(0xA1260A80, 1, 0xFFFE0001, 0x00020002, 0x00030003, 0x00040004));
    EXPECT_THAT(
        inlineOf(2), ElementsAre(0x03020A80, 2, 0xFFFE0001, 0x00020002, 0xFFFE0001, 0x00040004));
    EXPECT_THAT(inlineOf(3), ElementsAre(0x00010A88, 3, 0, 0, 0, 0));
    EXPECT_THAT(inlineOf(6), ElementsAre(0x02040000, 0x102, 0xFFFD0001, 0x00040002, 0, 0));
    EXPECT_THAT(inlineOf(7), ElementsAre(0x02040008, 0x103, 0xFFFD0001, 0x00040002, 0, 0));
    EXPECT_THAT(inlineOf(15), ElementsAre(0x02020008, 0x303, 0xFFFD0001, 0x00040002, 0, 0));
    EXPECT_THAT(objects[1].data, ElementsAre(20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31));
}

TEST_P(Mpeg2, RefusesWhatDoesNotFitAndSendsNothing) {
    OpenDecoder();
    const auto with = [](auto change) {
        DXVA_PictureParameters picture = Picture(0);
        change(picture);
        return Bitstream(picture);
    };
    const auto stating = [](size_t buffer, UINT size) {
        SBuffers buffers = Bitstream(Picture(0));
        buffers[buffer].statedSize = size;
        return buffers;
    };
    const SBuffers good = Bitstream(Picture(0));
    SBuffers tooShort = good;
    tooShort[0].bytes.resize(40);
    const std::pair<SBuffers, HRESULT> cases[] = {
        {{good[1], good[2]}, E_INVALIDARG}, // before any parameters
        {{good[2]}, E_INVALIDARG},
        {with([](auto& p) { p.wDecodedPictureIndex = 64; }), E_INVALIDARG},
        {{good[1], good[2]}, E_INVALIDARG}, // after refused ones
        {with([](auto& p) { p.wPicWidthInMBminus1 = 0xFFFF; }), E_INVALIDARG},
        {with([](auto& p) { p.wPicHeightInMBminus1 = kRows; }), E_INVALIDARG},
        {with([](auto& p) { p.bPicStructure = 1; }), E_INVALIDARG}, // twice as high
        {with([](auto& p) { p.bPicStructure = 0; }), E_INVALIDARG},
        {tooShort, E_INVALIDARG},
        {stating(1, 220), E_INVALIDARG},
        {stating(2, 16 * 512 + 1), E_OUTOFMEMORY},
        {Bitstream(Picture(0), Slices(std::vector<uint16_t>(17))), E_INVALIDARG},
        {Bitstream(Picture(0), Slices({3, 0, 3, 0, 3, 0, 3, 0, 3, 0, 3, 0, 3, 0, 3})),
            E_OUTOFMEMORY},
        {{good[0]}, S_OK},
    };
    for (int i = 0; const auto& [buffers, result] : cases) {
        EXPECT_EQ(Decode(surfaces[0], buffers), result) << "case " << i++;
        EXPECT_TRUE(Commands().empty());
    }
    EXPECT_EQ(Decode(NewSurface(16, 16), good), E_INVALIDARG);
    EXPECT_EQ(Decode(surfaces[0], good), S_OK);
}

TEST_P(Mpeg2, KeepsTheReferencesOfASecondFieldThatComesInSeveralCalls) {
    OpenDecoder();
    ASSERT_EQ(Decode(surfaces[0], Bitstream(Picture(0))), S_OK);
    DXVA_PictureParameters field = Picture(1, 1);
    field.wPicHeightInMBminus1 = kRows / 2 - 1;
    field.bPicStructure = 2;
    field.bSecondField = 1;
    BeginFrame(surfaces[1]);
    for (const uint16_t row : {0, 1}) {
        ASSERT_EQ(Execute(Bitstream(field, Slices({row}))), S_OK);
        EXPECT_EQ(Commands("PipeBuffers").at(row)[7], AddressOf(surfaces[1]));
        EXPECT_EQ(Commands("PipeBuffers").at(row)[9], AddressOf(surfaces[0]));
    }
}

// The simulator fails the test for any command that it doesn't accept.
TEST_P(Mpeg2, SurvivesDamagedBuffers) {
    std::vector<DXVA_MBctrl_P> records;
    for (uint16_t address = 0; address < kColumns * kRows; ++address)
        records.push_back({{address, 0x0202, address, 0x0FC0, {1}}, {}});
    for (const uint32_t variant : {0, 1, 2, 3}) {
        SetFlag(PartialMpeg2Pictures, variant & 1);
        SetFlag(TrimMpeg2Slices, variant & 1);
        Open();
        OpenDecoder(variant & 2 ? Media::DXVA2_ModeMPEG2_IDCT : Media::DXVA2_ModeMPEG2_VLD);
        const SBuffers good =
            variant & 2 ? Macroblocks(Picture(0, 1), records) : Bitstream(Picture(0, 1));
        const auto objectsOfGoodPicture = [&] {
            EXPECT_EQ(Decode(surfaces[0], good), S_OK);
            std::vector<std::vector<uint32_t>> objects;
            for (const auto& object : Commands(variant & 2 ? "Macroblock" : "Mpeg2SliceData"))
                objects.push_back(object.words);
            return objects;
        };
        const auto before = objectsOfGoodPicture();
        for (const uint32_t seed : GetSeeds(40)) {
            SCOPED_TRACE(testing::Message() << "variant " << variant << ", seed " << seed);
            std::mt19937 random(seed);
            BeginFrame(surfaces[0]);
            for (uint32_t calls = 1 + random() % 3; calls > 0; --calls) {
                SBuffers damaged = good;
                for (uint32_t changes = 1 + random() % 6; changes > 0; --changes) {
                    std::vector<uint8_t>& bytes = damaged[random() % 4 != 0].bytes;
                    bytes[random() % bytes.size()] = random() % 2 ? random() : random() % 5;
                }
                if (random() % 3 == 0)
                    damaged[1 + random() % 2].statedSize = random() % 100;
                Execute(damaged);
            }
            EndFrame();
            ASSERT_EQ(objectsOfGoodPicture(), before);
        }
    }
}

} // namespace
