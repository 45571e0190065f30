// VC-1 from macroblocks that the application has parsed.
#include "media/decode/vc1_pictures.h"

namespace {

using namespace Media;
using testing::ElementsAre;

class Vc1Macroblocks : public Vc1Test {
protected:
    std::vector<sim::SVideoCommand> Objects(const SBuffers& buffers) {
        EXPECT_EQ(Decode(surfaces[0], buffers), S_OK);
        return Commands("Macroblock");
    }
    // A record for each type, from address 0 on.
    static std::vector<DXVA_MBctrl_P> Records(const std::vector<uint16_t>& types) {
        std::vector<DXVA_MBctrl_P> records;
        for (const uint16_t type : types)
            records.push_back({{uint16_t(records.size()), type, 0, 0, {}}, {}});
        return records;
    }
};
ON_EACH_GENERATION(Vc1Macroblocks);

TEST_P(Vc1Macroblocks, FillsInThoseThatACallLeavesOut) {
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

TEST_P(Vc1Macroblocks, TellsTheKindOfPicture) {
    OpenDecoder(DXVA2_ModeVC1_C);
    const struct {
        DXVA_PictureParameters picture;
        uint32_t type, codingMode;
        uint32_t missing; // behind an intra macroblock
    } cases[] = {{Frame(0), 0, 0, 0x00010000}, {Interlaced(Frame(0, 1)), 1, 1, 0x02020000},
        {Frame(0, 1, 2), 2, 0, 0x02020000}, {Field(Frame(0, 1), kTop), 3, 2, 0x01020000},
        {Field(Frame(0, 1, 2), kBottom), 4, 3, 0xF1020000}};
    for (auto [picture, type, codingMode, missing] : cases) {
        SCOPED_TRACE(type);
        picture.bReservedBits = 13;
        picture.bMVprecisionAndChromaRelation = 0x0D;
        const uint32_t rows = codingMode < 2 ? 4 : 2;
        const auto objects = Objects(Parsed(picture, Records({1})));
        ASSERT_EQ(objects.size(), 4 * rows);
        EXPECT_EQ(objects[1][7] & 0xF3070000, missing);
        if (IsSix()) {
            EXPECT_THAT(Commands("Vc1Picture").at(0).words,
                ElementsAre(0x72000004, rows << 16 | 4, 0x202D0100 | type << 2 | codingMode,
                    0x7F0000, 0, 0));
        } else {
            const uint32_t vectors = codingMode == 1 ? 1 : 9;
            EXPECT_THAT(Commands("Vc1Picture").at(0).words,
                ElementsAre(0x72210004, (rows - 1) << 16 | 3, 0x4001 | vectors << 8,
                    type << 26 | codingMode << 24 | 0x0D00, 1, 0x7F000000));
        }
    }
}

TEST_P(Vc1Macroblocks, ArrangesTheVectors) {
    OpenDecoder(DXVA2_ModeVC1_C);
    constexpr DXVA_MVvalue a{1, 2}, b{7, 5}, c{10, -6}, d{-3, 12}, zero{};
    const DXVA_PictureParameters p = Frame(0, 1), bi = Frame(0, 1, 2);
    DXVA_PictureParameters fast = Field(bi, kTop);
    fast.bMVprecisionAndChromaRelation = 1;
    const struct {
        const char* what;
        DXVA_PictureParameters picture;
        uint16_t type;
        uint32_t kinds;
        std::array<DXVA_MVvalue, 5> vectors; // the last is the chroma's
        std::array<DXVA_MVvalue, 4> given{a, b, c, d};
    } cases[] = {
        {"no direction", p, 0x0200, 0x02020000, {}},
        {"both directions", bi, 0x0206, 0x02060000, {a, c, a, c}},
        {"four vectors", p, 0x020A, 0x020A0000, {a, b, c, d, {2, 2}}},
        {"field, one vector", Field(p, kTop), 0x1102, 0xF1220000, {a, a, a, a}},
        {"field, backward", Field(bi, kTop), 0x2104, 0x21240000, {a, b, a, b, {4, 2}}},
        {"field, fast chroma", fast, 0x0104, 0x01240000, {a, {6, -6}, a, {6, -6}, {2, -2}},
            {a, {6, -6}}},
        {"three blocks from the other field", Field(p, kTop), 0x700A, 0x752A0000,
            {a, b, c, d, {4, 2}}},
        {"two blocks from each field", Field(p, kBottom), 0x300A, 0x352A0000, {a, b, c, d, {2, 2}}},
        {"frame motion", Interlaced(p), 0x0222, 0x02220000, {a, a, a, a}},
        {"frame motion, both directions", Interlaced(bi), 0x0206, 0x02060000, {a, b, a, b}},
        {"field motion", Interlaced(p), 0x0102, 0x01020000, {a, a, {10, -2}, {10, -2}}},
        {"field motion, switched", Interlaced(p), 0xB102, 0xF1420000, {a, a, d, d}},
        {"field motion, no bottom vector", Interlaced(p), 0x1102, 0x31020000, {a, a, a, a},
            {a, b, {}}},
        {"field motion, four vectors", Interlaced(p), 0x410A, 0x410A0000, {a, b, c, {-3, 16}}},
        {"field motion, both directions", Interlaced(bi), 0x8106, 0x81060000, {a, b, {10, -2}, d}},
        {"backward, switched", Interlaced(bi), 0x7104, 0xA1440000, {a, b, c, {-3, 16}}},
        {"backward, switched to nothing", Interlaced(bi), 0x7104, 0xA1440000, {a, b, c, c},
            {a, b, c, zero}},
        {"forward, switched to nothing", Interlaced(bi), 0xB102, 0x51420000, {a, b, d, d},
            {a, b, zero, d}},
    };
    for (const auto& [what, picture, type, kinds, vectors, given] : cases) {
        SCOPED_TRACE(what);
        std::vector<DXVA_MBctrl_P> records = Records({type});
        std::ranges::copy(given, records[0].MVector);
        const sim::SVideoCommand object = Objects(Parsed(picture, records)).at(0);
        EXPECT_EQ(object[7], kinds);
        for (uint32_t word = 9; const DXVA_MVvalue vector : vectors)
            EXPECT_EQ(object[word++], std::bit_cast<uint32_t>(vector));
    }
}

TEST_P(Vc1Macroblocks, TakesFourIntraBlocksForAnIntraMacroblock) {
    OpenDecoder(DXVA2_ModeVC1_C);
    const auto objects =
        Objects(Parsed(Frame(0, 1), {{{0, 0x020A, 0, 0xE040, {}}, {{}, {}, {}, {8, 8}}},
                                        {{1, 0x020A, 0, 0xF000, {}}, {{4, 4}}}}));
    EXPECT_THAT(std::span(objects.at(0).words).subspan(7, 7),
        ElementsAre(0x020AEE60, 0, 0, 0, 0, 0x80008, 0));
    EXPECT_THAT(
        std::span(objects.at(1).words).subspan(7, 7), ElementsAre(0x0009FF20, 1, 0, 0, 0, 0, 0));
}

TEST_P(Vc1Macroblocks, SmoothsTheEdgesBetweenIntraBlocks) {
    OpenDecoder(DXVA2_ModeVC1_C);
    constexpr uint16_t kSmooth = 0x11, kSharp = 0x01, kMixed = 0x021A, kMoving = 0x0212,
                       kNewSlice = 0x0800;
    std::vector<DXVA_MBctrl_P> records =
        Records({kSmooth, kSmooth, kMixed, kSharp, kSmooth, kSmooth | kNewSlice, kSmooth, kMoving});
    records[2].wPatternCode = 0xA000; // its left half is intra
    // The luma's edges, and above them the chroma's top and left one.
    const auto edges = [&](const DXVA_PictureParameters& picture) {
        std::vector<uint32_t> found;
        for (const sim::SVideoCommand& object : Objects(Parsed(picture, records))) {
            found.push_back(object[8] >> 16);
            EXPECT_EQ(object[7] >> 20 & 1, found.back() != 0);
        }
        found.resize(records.size());
        return found;
    };
    EXPECT_THAT(edges(Frame(0, 1)), ElementsAre(0xAC, 0x2FC, 0x54, 0, 0x1AF, 0x2FC, 0x2FD, 0));
    EXPECT_THAT(
        edges(Interlaced(Frame(0, 1))), ElementsAre(0xAC, 0x2FC, 0, 0, 0xAC, 0x2FC, 0x2FC, 0));
    EXPECT_THAT(edges(Frame(0, 1, 2)), testing::Each(0));

    // A run of three, which have one record, lies between the first and the one below it.
    records = {{{0, kSmooth, 0, 0, {}}, {}}, {{1, kMoving, 2 << 24, 0, {}}, {}},
        {{4, kSmooth, 0, 0, {}}, {}}, {{5, kSmooth, 0, 0, {}}, {}}};
    const auto objects = Objects(Parsed(Frame(0, 1), records));
    EXPECT_EQ(objects.at(4)[8] >> 16, 0x1AFu);
    EXPECT_EQ(objects.at(5)[8] >> 16, 0x2FCu);
}

TEST_P(Vc1Macroblocks, CopiesTheLoopFilterOfEachAddress) {
    OpenDecoder(DXVA2_ModeVC1_C);
    DXVA_PictureParameters picture = Frame(0, 1);
    picture.bPicDeblocked = 2;
    SBuffers buffers = Parsed(picture, {{{5, 0x0202, 1 << 24, 0, {}}, {}}});
    EXPECT_EQ(Objects(buffers).at(5)[16], 0u);
    EXPECT_EQ(Commands("PipeMode").at(0)[1] & 0x10303, 0x10101u) << "no data, no filter";

    buffers.emplace_back(D3DDDIFMT_DEBLOCKINGDATA, Data(6 * 16));
    const auto objects = Objects(buffers);
    EXPECT_THAT(std::span(objects.at(5).words).last(2), ElementsAre(0x21201F1E, 0x2322));
    EXPECT_THAT(std::span(objects.at(6).words).last(2), ElementsAre(0x27262524, 0x2928));
    EXPECT_EQ(Commands("PipeMode").at(0)[1] & 0x10303, 0x10201u);
    EXPECT_EQ(Commands("PipeBuffers").at(0)[2], AddressOf(surfaces[0]));
}

TEST_P(Vc1Macroblocks, TellsTheTransformsInTheOrderOfTheAdapter) {
    for (const bool reorders : {false, true}) {
        SetFlag(EAdapterFlag::ReorderVc1SubBlocks, reorders);
        Open();
        OpenDecoder(DXVA2_ModeVC1_C);
        const auto objects = Objects(Parsed(Interlaced(Frame(0, 1)),
            {{{0, 0x0202, 0, 0x0FC0, {0x84, 0x09, 0x06, 0x23, 0x0F, 0x3C}}, {}},
                {{1, 1, 0, 0, {}}, {}}}));
        EXPECT_EQ(objects.at(0)[14], reorders ? 0x070A0504u : 0x23060984u);
        EXPECT_EQ(objects.at(0)[15], reorders ? 0x0433u : 0x3C0Fu);
        EXPECT_THAT(std::span(objects.at(1).words).subspan(14, 2), ElementsAre(0x04040404, 0x0404));
    }
}

TEST_P(Vc1Macroblocks, SkipsTheLastOneOfAScaledPictureWhenItsLengthIsUnknown) {
    OpenDecoder(DXVA2_ModeVC1_C);
    DXVA_PictureParameters picture = Frame(0, 1);
    picture.bPicBinPB = 1;
    for (const uint32_t lastBytes : {32, 36}) {
        SBuffers buffers =
            Parsed(picture, {{{0, 0x020A, 0, 0x0800, {}}, {}}, {{1, 0x020A, 4, 0x0800, {}}, {}}});
        buffers[2].statedSize = 16 + lastBytes;
        BeginFrame(surfaces[0], surfaces[1]);
        ASSERT_EQ(Execute(buffers), S_OK);
        ASSERT_EQ(EndFrame(), S_OK);
        const sim::SVideoCommand last = Commands("Macroblock").at(1);
        EXPECT_EQ(last[3], lastBytes == 32 ? 32u : 0u);
        EXPECT_EQ(last[7], lastBytes == 32 ? 0x020A0800u : 0x020A0000u);
    }
}

} // namespace
