// What the MPEG-2 encoder's kernels are given.

#include "kernel_runs.h"
#include "mpeg2_pictures.h"

namespace {

using namespace Media;
using enum EPictureType;
using testing::_;
using testing::ElementsAre;
using testing::ElementsAreArray;

constexpr uint32_t kIFrame = 0, kBFrame = 2; // kernels

class Mpeg2Kernels : public Mpeg2EncodeTest {
protected:
    bool IsVorn6() const { return GetParam() == sim::kGeneration6; }
    bool IsVorn7_5() const { return GetParam() == sim::kGeneration7_5; }

    // An encoder that only searches has nothing to do for the I picture.
    void BeginSearching() {
        OpenMpeg2(kSearchOnly);
        EXPECT_EQ(EncodeMpeg2(Mpeg2Picture(I, 0, 0)), S_OK);
        EXPECT_TRUE(Submissions().empty());
    }
    SKernelRun Search(const SPicture& picture, const SSlices& slices = {},
        EEncodeFunction function = EEncodeFunction::Search) {
        EXPECT_EQ(Encode(function, picture.source.index, GetBuffers(picture, slices)), S_OK);
        EXPECT_EQ(GetKernelRuns(kernel.mediaBatches).size(), 1u);
        return GetKernelRuns(kernel.mediaBatches).at(0);
    }
    uint32_t DataOf(UINT index) {
        return AddressOf(videoBuffers[EEncodeBuffer::MacroblockData], index);
    }

    const SPicture predicted = Mpeg2Picture(P, 1, 3, 0);
    const SPicture between = Mpeg2Picture(B, 2, 1, 0, 1);
};
ON_EACH_GENERATION(Mpeg2Kernels);

TEST_P(Mpeg2Kernels, GetTheConstantsOfThePicture) {
    BeginSearching();
    SPicture picture = predicted;
    picture.quantiserScaleType = picture.allowsFourVectors = true;
    picture.fCodes = 0xFF33;
    const SKernelRun ofP = Search(picture, RowSlices(31));
    EXPECT_EQ(ofP.Binary(), IsVorn6() ? 28 : IsVorn7_5() ? 26 : 27);
    EXPECT_THAT(
        ofP.descriptor, ElementsAre(512, 0, 0x870, 28, (IsVorn7_5() ? 6 : 2) << 16, 0, 0, 0));
    EXPECT_THAT(ofP.Command("ConfigureComputeFrontEnd"),
        ElementsAre(_, 0, _, 0, IsVorn7_5() ? 0x80006 : 0x80002, 0x800000FF, 0x000EF00F, 0));
    const SKernelRun ofB = Search(between, RowSlices(0));
    EXPECT_EQ(ofB.Number(), kBFrame);
    EXPECT_EQ((SWords{ofP.samplers[3], ofB.samplers[3]}), (SWords{0x2EDD06FC, 0x000D02D1}));
    if (!IsVorn7_5()) {
        EXPECT_THAT(
            ofP.Constants(), ElementsAreArray<uint32_t>({0x473, 0x1E200004, 0x1009, 0x00AF0000,
                                 IsVorn6() ? 0xA1040200 : 0x21040200, 0, 0, 0x50066, 0, 0x7EA01000,
                                 0x28300000, 31 << 24 | 112, 0, 0xFFFF0000, 0x00200020, 0}));
        EXPECT_THAT(ofB.Constants(),
            ElementsAreArray<uint32_t>(
                {0x473, 0x0E200001, 0x1005, 0x00AF0000, 0x41040200, 0, 0, 0x50066, 0, 0x7EA01700,
                    0x20200000, 1 << 24 | 2, 21 << 16, 0xFFFF0000, 0x00200020, 0x00200020}));
        return;
    }
    EXPECT_THAT(ofP.Constants(0, 17),
        ElementsAreArray<uint32_t>({0x21, 0x00200020, 0x1009, 0xFE0C0000, 0x21040200, 0x34262410,
            0x46454436, 0xFF050066, 0x41, 0x7EA41000, 0x28300000, 0x5A325370, 0, 0xFFFF0000,
            0x00200020, 0, 0x1F11F10F}));
    EXPECT_THAT(ofB.Constants(5, 5), ElementsAre(0x44363410, 0x56555446, _, _, 0x7EA01700));
    EXPECT_THAT(ofB.Constants(30, 3), ElementsAre(131, 0x41, 0x120FF10F));
    EXPECT_THAT(ofB.Constants(46), ElementsAre(0x34262410, 0x46454436));
}

TEST_P(Mpeg2Kernels, ExpectAsManyBPicturesAsTheRunBeforeHad) {
    BeginSearching();
    const auto positions = [&](size_t count) {
        Search(predicted);
        SWords found;
        while (found.size() < count)
            found.push_back(Search(between).Constants()[12] >> 16);
        return found;
    };
    EXPECT_THAT(positions(3), ElementsAre(21, 43, 64));
    positions(0);
    EXPECT_THAT(positions(1), ElementsAre(16));
    EXPECT_THAT(positions(1), ElementsAre(32));
    EXPECT_EQ(EncodeMpeg2(Mpeg2Picture(I, 0, 0)), S_OK);
    EXPECT_EQ(Search(between).Constants()[12] >> 16, 32u) << "it ends the run unsearched";
}

TEST_P(Mpeg2Kernels, SeeTheReferencesAndTheLastAnchorsData) {
    sequence.isProgressive = false;
    BeginSearching();
    SKernelRun run = Search(predicted);
    EXPECT_EQ(
        run.Entries(), (IsVorn6() ? SWords{0, 3, 4, 5, 9, 10} : SWords{0, 1, 3, 4, 5, 9, 10}));
    EXPECT_EQ(run.surfaces.at(0).width, 64u);
    EXPECT_EQ(run.surfaces.at(0).words[0] & 0xE7FC0000, 0x835C0000);

    SPicture interlaced = between;
    interlaced.isInterlaced = interlaced.lastPictureInGop = true;
    run = Search(interlaced);
    const uint32_t source = AddressOf(sources, 2), forward = AddressOf(sources, 0),
                   backward = AddressOf(sources, 1);
    std::map<uint32_t, uint32_t> expected = {{0, DataOf(2)}, {1, DataOf(1)}, {3, source},
        {4, run.Address(4)}, {5, forward}, {6, backward}, {9, source}, {10, forward},
        {11, backward}, {12, source}, {13, backward}, {14, forward}};
    if (IsVorn7_5()) {
        std::swap(expected[12], expected[14]);
        expected[15] = expected[17] = backward;
    }
    EXPECT_EQ(run.surfaces.size(), expected.size());
    for (const auto& [entry, address] : expected)
        EXPECT_EQ(run.Address(entry), address) << entry;
    const SWords byFields = run.Constants();
    interlaced.framePredictionOnly = true;
    run = Search(interlaced);
    EXPECT_EQ(run.Entries(), (SWords{0, 1, 3, 4, 5, 6, 9, 10, 11}));
    const uint32_t word = IsVorn7_5() ? 0 : 9, flag = IsVorn7_5() ? 1 << 3 : 1 << 18;
    EXPECT_EQ((byFields[word] ^ run.Constants()[word]) & flag, flag);

    run = Search(Mpeg2Picture(P, 3, 6, 1));
    EXPECT_EQ(run.Address(1), DataOf(1));
    EXPECT_EQ(run.Address(10), AddressOf(reconstructed, 1));
}

TEST_P(Mpeg2Kernels, HaveBothPlanesMarkedAsAPictures) {
    if (IsVorn7_5())
        GTEST_SKIP() << "it has no records of surfaces";
    BeginSearching();
    Search(predicted);
    const SWords& words = Submissions().front().words;
    std::map<uint32_t, uint32_t> flags;
    for (size_t at = 0; at < words.size(); ++at) {
        if (words[at] == 0xF8FF0002 && words[at + 1] >> 16)
            flags[(words[at + 1] & 0xFFFF) - 14] = words[at + 3];
    }
    EXPECT_THAT((SWords{flags.at(0), flags.at(3), flags.at(4), flags.at(5), flags.at(9)}),
        ElementsAre(1, 2, 2, 2, 0xA));
}

TEST_P(Mpeg2Kernels, TakeTheMacroblocksBehindTheirNeighbours) {
    sequence = Mpeg2Sequence(48, 32);
    BeginSearching();
    const auto masks = [](const SKernelRun& run) {
        SWords found;
        for (const SWords& head : run.objectHeads)
            found.push_back(head[5]);
        return found;
    };
    SKernelRun run = Search(predicted);
    const uint32_t batch = run.Command("JumpToBatch")[1];
    EXPECT_EQ(run.Blocks(), (SBlocks{{0, 0}, {1, 0}, {0, 1}, {2, 0}, {1, 1}, {2, 1}}));
    EXPECT_THAT(masks(run), ElementsAre(0, 1, 2, 1, 3, 3));
    EXPECT_THAT(run.objectHeads[5], ElementsAre(0x71000007, 0, 1 << 21, 0, _, _));
    EXPECT_THAT(run.objects[5], ElementsAre(0x0102, 0, 0));
    run = Search(between);
    EXPECT_EQ(run.Blocks(), (SBlocks{{0, 0}, {0, 1}, {1, 0}, {1, 1}, {2, 0}, {2, 1}}));
    EXPECT_THAT(masks(run), ElementsAre(0, 0, 1, 1, 1, 1));
    EXPECT_EQ(Search(predicted).Command("JumpToBatch")[1], batch);

    // As many macroblocks, but another shape.
    sequence = Mpeg2Sequence(32, 16);
    EncodeMpeg2(Mpeg2Picture(I, 0, 0));
    Search(predicted);
    sequence = Mpeg2Sequence(16, 32);
    EncodeMpeg2(Mpeg2Picture(I, 0, 0));
    EXPECT_THAT(masks(Search(predicted)), ElementsAre(0, 2));
}

TEST_P(Mpeg2Kernels, WantTheRangesOfTheirWidth) {
    for (const auto& [width, codes] :
        {std::pair(192, 0x33), {193, 0x44}, {512, 0x55}, {1408, 0x56}}) {
        sequence = Mpeg2Sequence(width, 16);
        BeginSearching();
        SPicture picture = between;
        picture.fCodes = codes | 0x2200;
        EXPECT_EQ(EncodeMpeg2(picture), E_INVALIDARG);
        picture.fCodes = codes * 0x101;
        EXPECT_EQ(EncodeMpeg2(picture), S_OK) << width;
    }
}

class Mpeg2KernelsThatPack : public Mpeg2Kernels {};
ON_GENERATIONS_THAT_PACK_MPEG2(Mpeg2KernelsThatPack);

TEST_P(Mpeg2KernelsThatPack, AreToldWhereSlicesAndGroupsEnd) {
    sequence = Mpeg2Sequence(48, 32);
    OpenMpeg2(kSearchThenPack);
    SKernelRun run =
        Search(Mpeg2Picture(I, 0, 0), {{2, 0, 0, 1, 4, 0}, {1, 2, 0, 1, 4, 0}, {3, 0, 1, 1, 5, 0}});
    EXPECT_EQ(run.Number(), kIFrame);
    EXPECT_EQ(run.Constants()[9], IsVorn7_5() ? 0x7EA41000u : 0x00400000u);
    EXPECT_THAT(run.objectHeads[4], ElementsAre(_, 0, 0, 0, 0, 0));
    EXPECT_THAT(run.objects, ElementsAre(SWords{0, 0x40000100, 0}, SWords{1, 0x800000, 0},
                                 SWords{2, 0x40800004, 0x05000000}, SWords{0x100, 0x40000100, 0},
                                 SWords{0x101, 0, 0}, SWords{0x102, 0x800004, 0x05000000}));

    run = Search(Mpeg2Picture(I, 0, 0), {{6, 0, 0, 1, 4, 0}});
    EXPECT_EQ(run.objects[2][1], 0x800000u) << "a slice goes no further than its row";
    EXPECT_EQ(run.objects[3][1], 0x40000000u);
}

TEST_P(Mpeg2KernelsThatPack, WriteWhatIsPackedAndNeverOverTheAnchorsData) {
    constexpr auto kBoth = EEncodeFunction::SearchAndPack;
    sequence = Mpeg2Sequence(1920, 1080);
    OpenMpeg2(kFull);
    const uint32_t anchor = Search(Mpeg2Picture(I, 0, 0), {}, kBoth).Address(0);
    EXPECT_THAT(Stages(), ElementsAre(0, 4, 4));
    SPicture picture = between;
    picture.fCodes = 0x5656;
    for (int count = 0; count < 7; ++count) {
        const SKernelRun run = Search(picture, {}, kBoth);
        EXPECT_EQ(run.surfaces.at(0).height, 8160u);
        EXPECT_EQ(run.surfaces.at(0).words[0], 0x835C0400u);
        EXPECT_EQ(run.Address(0), Commands("JumpToBatch").at(0)[1]);
        EXPECT_NE(run.Address(0), anchor);
        EXPECT_EQ(run.Address(1), anchor);
    }
}

} // namespace
