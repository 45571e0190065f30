// What the encoders can tell their kernels, though no request makes them do it yet.

#include "avc_pictures.h"
#include "kernel_runs.h"
#include "media/encode/avc/kernels/macroblock_constants.h"
#include "media/encode/avc/kernels/walker.h"
#include "media/encode/avc/rate_control/rate_constants.h"
#include "media/encode/mpeg2/header_writer.h"
#include "media/encode/mpeg2/mpeg2_kernels.h"
#include "media/encode/mpeg2/scaled_pictures.h"
#include "media/encode/packing/packer.h"
#include "mpeg2_pictures.h"

namespace {

using namespace Media;
using testing::ElementsAre;

TEST(Mpeg2SliceHeader, ExtendsThePositionInTallPictures) {
    const auto write = [](uint16_t row, uint32_t height) {
        std::vector<uint8_t> bytes(8);
        CBitWriter bits(bytes);
        const SBitRun run = CodecHal_Mpeg2WriteSliceHeader(bits, {1, 0, row, 1, 17, 0}, height);
        return std::pair(run.bitCount, SWords{bytes[2], bytes[3], bytes[4], bytes[5]});
    };
    EXPECT_EQ(write(128, 2800), std::pair(47u, SWords{1, 129, 0x8E, 0}));
    EXPECT_EQ(write(127, 2816), std::pair(50u, SWords{1, 128, 0x11, 0xC0}));
    EXPECT_EQ(write(128, 2816), std::pair(50u, SWords{1, 1, 0x31, 0xC0}));
}

TEST(BlockOrder, GoesByPairsInListAndWalker) {
    CBlockSorter sorter;
    ASSERT_TRUE(sorter.Create({2, 4}));
    EXPECT_THAT(sorter.Sort({2, 4}, EBlockOrder::Pairs), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7));
    EXPECT_TRUE(sorter.Sort({3, 4}, EBlockOrder::Pairs).empty());
    const auto walk = CodecHal_AvcSetupWalker({.grid = {2, 4}, .order = EBlockOrder::Pairs}, 4);
    EXPECT_THAT((SWords{walk.words[5], walk.words[6], walk.words[12]}),
        ElementsAre(0xFF, 0x20011000, 0x203FE));
}

class KernelParts : public Mpeg2EncodeTest {
protected:
    void SetUp() override { MakeContext(kSearchOnly); }

    void MakeContext(uint16_t functions) {
        OpenMpeg2(functions);
        DXVADDI_VIDEODESC video{};
        video.SampleWidth = video.SampleHeight = 64;
        SEncoderSetup setup;
        ASSERT_EQ(
            MakeEncoderSetup(GetMediaDevice(), EEncodeCodec::Mpeg2, {&video, functions, {}}, setup),
            S_OK);
        context.emplace(GetMediaDevice(), setup);
        ASSERT_EQ(context->OpenGpuContexts(), S_OK);
        ASSERT_EQ(context->AllocateBuffers(), S_OK);
        ASSERT_TRUE(table.Open(setup.caps.kernelTable, EKernelTableKind::Plain));
        picture.size = {64, 64, 4, 4};
        picture.source = Source(0);
    }

    MediaOsSurface Source(UINT index) {
        return MediaOsSurface::FromHandle(GetMediaDevice(), sources->handle, index);
    }
    std::vector<SKernelRun> TakeRuns() {
        batches_ = std::exchange(kernel.mediaBatches, {});
        return GetKernelRuns(batches_);
    }

    std::optional<CEncodeContext> context;
    CKernelTable table;
    SEncodePicture picture;

private:
    std::vector<sim::SMediaBatch> batches_;
};
ON_EACH_GENERATION(KernelParts);

TEST_P(KernelParts, ScaleOnlyTheMpeg2ReferencesThatHaveNoCopy) {
    CKernelStage stage(*context);
    ASSERT_EQ(stage.Initialize(table, Mpeg2Kernel::kCount), S_OK);
    ASSERT_TRUE(CodecHal_Mpeg2EncInitKernelStates(stage));
    CMpeg2ScaledPictures pool(stage);
    ASSERT_EQ(pool.ScaleFrames(picture, std::array{Source(1), Source(2)}), S_OK);
    const std::vector<SKernelRun> first = TakeRuns();
    ASSERT_EQ(first.size(), 3u);
    EXPECT_EQ(first[0].Number(), Mpeg2Kernel::kScaling);
    EXPECT_THAT(first[0].Entries(), ElementsAre(0, 24));
    constexpr uint32_t kClampsAllAxes = 0x92;
    EXPECT_EQ(
        first[0].samplers.at(GetParam() == sim::kGeneration6 ? 1 : 3) & 0x1FF, kClampsAllAxes);
    EXPECT_THAT(first[0].Command("ConfigureComputeFrontEnd"),
        ElementsAre(0x70000006, 0, testing::_, 0, 6 << 16 | 8, 0xC00000FF, 0x000EF00F, 0));

    picture.source = Source(3);
    ASSERT_EQ(pool.ScaleFrames(picture, std::array{Source(0), Source(2)}), S_OK);
    const std::vector<SKernelRun> second = TakeRuns();
    ASSERT_EQ(second.size(), 1u);
    EXPECT_EQ(second[0].Address(0), AddressOf(sources, 3));
    EXPECT_EQ(second[0].Address(24), first[0].Address(24));
}

TEST_P(KernelParts, SetTheCacheLayoutBeforeGeneration7_5) {
    CKernelStage stage(*context);
    ASSERT_EQ(stage.Initialize(table, Mpeg2Kernel::kCount), S_OK);
    ASSERT_EQ(stage.SubmitKernelBatch(EEncodeStage::Macroblocks, EPictureType::I,
                  {.kernel = 0,
                      .constants = {0, 32},
                      .frontEnd = stage.MakeFrontEnd({1, 1, 1}),
                      .surfaces = stage.NewSurfaces({0, 0, 0}),
                      .threads = SKernelLaunch::SOneThread(),
                      .cacheLayout = ECacheLayout::ThreeReadParts}),
        S_OK);
    EXPECT_EQ(kernel.mediaRegisters[0xB024], GetParam() == sim::kGeneration7_5 ? 0u : 0xE0408u);
}

TEST_P(KernelParts, HaveOtherSkipCostsWhereEachAvcMacroblockHasItsQp) {
    const CKernelStage stage(*context);
    const SAvcSequenceParameters avcSequence = AvcSequence(64, 64);
    SAvcRequest request(EPictureType::P, 1, 1, 1, {0});
    request.picture.isWeighted = true;
    picture.type = EPictureType::P;
    SAvcEncodedPicture encoded;
    encoded.common = &picture;
    encoded.sequence = &avcSequence;
    encoded.parameters = &request.picture;
    encoded.slices = {&request.slice, 1};
    encoded.kernelMode = uint32_t(ESearchMode::Thorough);
    SAvcKernelPicture described(stage, encoded);
    described.choosesMacroblockQp = true;
    if (GetParam() != sim::kGeneration7_5) {
        const SMacroblockConstants constants = FillMbEncCurbe(described, false);
        EXPECT_EQ(constants.words[1], 0x80000000 | 42 << 8 | 8);
        EXPECT_EQ(constants.words[9], 0x00A83000u);
    }
    if (GetParam() != sim::kGeneration6) {
        EXPECT_EQ(CodecHal_AvcFillBrcConstantData(described)[576 + 25], 93);
    }
}

TEST_P(KernelParts, SearchMpeg2FieldsWithKernelsOfTheirOwnOnGeneration6) {
    if (GetParam() != sim::kGeneration6)
        GTEST_SKIP();
    CMpeg2Kernels kernels(*context);
    ASSERT_EQ(kernels.Initialize(table), S_OK);
    picture.macroblockData = MediaOsResource::FromHandle(
        GetMediaDevice(), videoBuffers[EEncodeBuffer::MacroblockData]->handle, 0);
    SPicture parameters{};
    const SMpeg2CodedSlice slice{{8, 0, 0, 0, 1, 0}, 0, true, true};
    const std::array<MediaOsSurface, 2> references{};
    const SMpeg2SearchedPicture searched{picture, parameters, {&slice, 1}, references, {}};
    using enum EEncodeStructure;
    using enum EPictureType;
    constexpr uint32_t kIField = Mpeg2Kernel::kFirstOfFields, kPField = kIField + 1,
                       kBField = kIField + 2;
    for (const auto& [type, structure, number] :
        {std::tuple(I, TopField, kIField), {P, BottomField, kIField}, {P, TopField, kPField},
            {P, BottomField, kPField}, {B, TopField, kBField}}) {
        picture.type = type;
        picture.structure = structure;
        ASSERT_EQ(kernels.Run(searched), S_OK);
        kernels.Commit(searched);
        const SKernelRun run = TakeRuns().at(0);
        EXPECT_EQ(run.Number(), number);
        EXPECT_EQ(run.Constants()[9], type == I ? 0x004080C0 : type == P ? 0x7CA090C0 : 0x7EA097C0);
    }
}

class Mpeg2Passes : public KernelParts {
protected:
    void SetUp() override { MakeContext(kPackOnly); }
};
ON_GENERATIONS_THAT_PACK_MPEG2(Mpeg2Passes);

TEST_P(Mpeg2Passes, BehindTheFirstReadWhatItHasFoundOfEachMacroblock) {
    const auto bytesOf = [](auto& record) {
        return std::span(reinterpret_cast<uint8_t*>(&record), sizeof record);
    };
    const auto buffer = [&](EEncodeBuffer type) {
        return MediaOsResource::FromHandle(GetMediaDevice(), videoBuffers[type]->handle, 0);
    };
    const std::unique_ptr<IEncodeCodec> codec = NewMpeg2Codec(*context);
    SPicture parameters = Mpeg2Picture(EPictureType::I, 0, 0);
    parameters.hasConcealmentVectors = true;
    SMpeg2SliceParameters slice{12, 0, 0, 1, 8, 0};
    ASSERT_EQ(codec->Initialize(table), S_OK);
    ASSERT_EQ(codec->SetSequenceParams(bytesOf(sequence)), S_OK);
    ASSERT_EQ(codec->SetPictureParams(bytesOf(parameters)), S_OK);
    ASSERT_EQ(codec->SetSliceParams(bytesOf(slice)), S_OK);
    picture.function = EEncodeFunction::Pack;
    picture.bitstream = buffer(EEncodeBuffer::Bitstream);
    picture.macroblockData = buffer(EEncodeBuffer::MacroblockData);
    picture.reconstructedPictures = reconstructed->handle;
    ASSERT_EQ(codec->PreparePicture(picture), S_OK);

    picture.packing.extraPasses = 2;
    OverflowEachPass();
    CPacker packer(*context);
    ASSERT_EQ(packer.Initialize(), S_OK);
    ASSERT_EQ(packer.Pack(*codec, picture), S_OK);

    const auto states = Commands("Mpeg2Picture"), modes = Commands("PipeMode");
    ASSERT_EQ(states.size(), 3u);
    for (uint32_t pass = 0; pass < 3; ++pass) {
        EXPECT_THAT(states[pass].words,
            ElementsAre(0x7300000B, 0x33333600, 0x200, 0x20003, pass ? 0x8000 : 0,
                pass ? 0x10200 : 0, 0x0FFF0FFF, 0, 0, 0, 0x8FFF0000, 0, 0));
        EXPECT_EQ(modes.at(pass)[1], pass < 2 ? 0x20000510u : 0x20000110u);
        EXPECT_EQ(Commands("InsertBits").at(pass).words, Commands("InsertBits")[0].words);
    }
}

} // namespace
