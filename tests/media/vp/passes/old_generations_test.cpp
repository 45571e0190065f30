#include "pass_test.h"

namespace Media {
namespace {

using enum EAdapterFlag;
using testing::ElementsAre;

class OldPasses : public PassTest {};
INSTANTIATE_TEST_SUITE_P(, OldPasses, testing::Values(sim::kGeneration6), NameOfGeneration);

TEST_P(OldPasses, MaskThePixelsOutsideTheTargetAndTakeFloats) {
    SetFlags(
        {MediaNeedsPipelinedState, RepeatConstantUrbState, IdleAfterMediaBatch, PadMediaBatches});
    Start("NV12", Format("YUY2"), Dovr3D::kGeneration5_75);
    blt.TargetRect = samples[0].DstRect = {3, 0, 36, 11};
    blt.ProcAmpValues = {Fixed(10), Fixed(2), Fixed(0), Fixed(1)};
    ASSERT_EQ(Blt(), Names{"PL2_Scaling_Procamp_PA"});
    const SSeenPass& pass = passes[0];
    std::vector<std::vector<int>> blocks;
    for (size_t number = 0; number < pass.objects.size(); ++number) {
        const SBlockObject object = pass.Object(number);
        blocks.push_back({object.x, object.y, object.columns, object.rows});
    }
    EXPECT_EQ(blocks, (std::vector<std::vector<int>>{{2, 0, 0xFFFE, 0xFF}, {18, 0, 0xFFFF, 0xFF},
                          {34, 0, 3, 0xFF}, {2, 8, 0xFFFE, 7}, {18, 8, 0xFFFF, 7}, {34, 8, 3, 7}}));
    EXPECT_NEAR(pass.Object(0).sourceX, -0.5 / 33 + 1.0 / 64 / 64, 1e-6);
    EXPECT_EQ(pass.Constant<float>(0), 2);
    EXPECT_EQ(pass.Constant<float>(12), -6);
    EXPECT_THAT(pass.state.frontEnds[1].state.words, ElementsAre(0, 71u << 25 | 0x24000, 128));
    EXPECT_THAT(pass.surfaces.at(kTargetEntry).words,
        ElementsAre(0x20000000 | 0x182 << 18, testing::_, 10 << 19 | 17 << 6, 0, 0x88, 0));
    EXPECT_EQ(pass.surfaces.at(kSourceEntry + 1).words[3], 2u << 1);

    const sim::SMediaBatch& batch = kernel.mediaBatches.at(0);
    EXPECT_THAT(
        batch.Find("StagedTable").at(0).words, ElementsAre(0x78010004, 0x15000003, 0, 0, 0, 0));
    EXPECT_EQ(batch.Find("SetHeapBases").at(0).words.size(), 8u);
    EXPECT_EQ(batch.Find("PointToFixedStates").at(0).words[1], 53248u);
    EXPECT_EQ(batch.Find("ReserveConstantUrb").at(1).words[1], 0xF1u);
}

TEST_P(OldPasses, StoreTheDeinterlacersRegisters) {
    SetFlag(ReferenceDeinterlace);
    Start("NV12", D3DDDIFMT_X8R8G8B8, Dovr3D::kGeneration5_75);
    ShowFrame(1);
    ASSERT_EQ(Blt(), (Names{"PL_DI_PA", "PA_Scaling_RGB"}));
    const auto stores = kernel.mediaBatches.at(1).Find("SaveRegister");
    ASSERT_EQ(stores.size(), 13u);
    EXPECT_EQ(stores[12].words[1], 0x140C0u);
    EXPECT_EQ(stores[12].words[2] % 64, 56u);
}

TEST_P(OldPasses, ChooseTheScalerByTheRatio) {
    SetFlag(PolyphaseScaling);
    Start("YUY2", Format("YUY2"), Dovr3D::kGeneration5);
    const std::pair<LONG, const char*> kCases[] = {{16, "PA_Scaling_0X_0_34X_PA"},
        {28, "PA_Scaling_PA"}, {80, "PA_PolyScaling_0_85X_1_5X_PA"},
        {96, "PA_PolyScaling_1_5X_Up_PA"}};
    for (const auto& [width, name] : kCases) {
        blt.TargetRect = samples[0].DstRect = {0, 0, width, width * 3 / 4};
        ASSERT_EQ(Blt(), Names{name});
    }
    EXPECT_THAT(passes[0].Entries(), ElementsAre(1, 2, 7, 19));
    EXPECT_THAT(passes[0].surfaces.at(kTableEntry).memory.first(4), ElementsAre(0, 2, 3, 4));
    EXPECT_EQ(passes[0].Constant<uint32_t>(0x24), 48u << 16 | 64);
    EXPECT_EQ(passes[0].Constant<float>(0x38), 0.5f / 48);
}

TEST_P(OldPasses, ScaleInPixelsWithHighQuality) {
    SetFlag(HighQualityScaling);
    Start("NV12", D3DDDIFMT_X8R8G8B8, kGeneration4);
    ASSERT_EQ(Blt(), Names{"NV12_HQScaling_RGB"});
    EXPECT_EQ(passes[0].objects.size(), 16u * 96);
    EXPECT_EQ(passes[0].Object(17).sourceX, 3.75f);
    EXPECT_EQ(passes[0].Object(17).sourceY, 0.25f);
    EXPECT_FLOAT_EQ(passes[0].Constant<float>(88), 1.596027f);
}

TEST_P(OldPasses, DenoiseDeinterlaceAndSharpenWithKernels) {
    SetFlags({SmallFrameDenoise, SmallFrameDetail, EdgeFilteringDeinterlace});
    Start("NV12", D3DDDIFMT_X8R8G8B8, Dovr3D::kGeneration5);
    blt.NoiseFilterLuma.Level = Fixed(1);
    blt.DetailFilterLuma.Level = Fixed(20);
    ASSERT_EQ(Blt(), (Names{"NV12_Denoise_PL3", "PL3_Detail_PL3", "PL3_Scaling_RGB"}));
    EXPECT_THAT(passes[0].Entries(), ElementsAre(1, 2, 4, 7, 8, 9, 16, 17));
    EXPECT_THAT(std::span(passes[0].constants).subspan(0x0C, 14),
        ElementsAre(8, 184, 1, 20, 32, 32, 4, 0, 6, 12, 1, 128, 1, 3));
    EXPECT_EQ(passes[1].Constant<uint16_t>(0x18), 20);

    ShowFrame(5);
    ASSERT_EQ(Blt(), (Names{"NV12_Denoise_PL3", "NV12_Denoise_PL3", "PL3_MODEAST_PA",
                         "PA_Detail_PA", "PA_Scaling_RGB"}));
    const uint32_t earlier = passes[0].Address(kTargetEntry);
    const uint32_t later = passes[1].Address(kTargetEntry);
    EXPECT_EQ(passes[2].Address(kSourceEntry), earlier);
    EXPECT_EQ(passes[2].Address(kReferenceEntry), later);
    EXPECT_EQ(passes[2].surfaces.at(kTableEntry).memory[0], 0xAE);
    EXPECT_EQ(passes[2].Constant<uint16_t>(0x68), 0);
    EXPECT_NE(passes[3].Address(kTargetEntry), passes[3].Address(kSourceEntry));

    ShowSecondField();
    ASSERT_EQ(
        Blt(), (Names{"NV12_Denoise_PL3", "PL3_MODEAST_PA", "PA_Detail_PA", "PA_Scaling_RGB"}));
    EXPECT_EQ(passes[1].Address(kSourceEntry), later);
    EXPECT_EQ(passes[1].Address(kReferenceEntry), earlier);
    EXPECT_EQ(passes[1].Constant<uint16_t>(0x68), 0x40C0);
}

TEST_P(OldPasses, LookForFilmBeforeTheyDeinterlace) {
    SetFlags({EdgeFilteringDeinterlace, FilmModeDetection});
    Start("NV12", D3DDDIFMT_X8R8G8B8, Dovr3D::kGeneration5);
    ShowFrame(1);
    EXPECT_EQ(Blt(), (Names{"PL_FMD", "NV12_MODEAST_PA", "PA_Scaling_RGB"}));
    ShowSecondField();
    EXPECT_EQ(Blt(), (Names{"NV12_MODEAST_PA", "PA_Scaling_RGB"}));
}

TEST_P(OldPasses, DeinterlaceLargeFramesFast) {
    SetFlag(FastDeinterlace);
    Start("NV12", D3DDDIFMT_X8R8G8B8, Dovr3D::kGeneration5);
    samples.clear();
    for (const int64_t frame : {0, 1})
        samples.push_back(
            MakeSample(Format("YV12"), ESampleFormat::EvenFieldFirst, frame, {0, 0, 800, 32}));
    blt.TargetFrame = kFrameTime;
    ASSERT_EQ(Blt(), (Names{"PL3_FastDI_PL3", "PL3_Scaling_0X_0_34X_PA", "PA_RGB"}));
    const SSeenPass fast = passes[0];
    EXPECT_THAT(fast.Entries(), ElementsAre(1, 2, 3, 4, 5, 6, 10, 11, 12, 13, 14, 15, 18));
    EXPECT_EQ(fast.Object(99).number, 99u);
    EXPECT_EQ(passes[1].Address(kSourceEntry), fast.Address(kFirstFrameEntry));
    EXPECT_EQ(passes[1].Address(kSourceEntry + 1), fast.Address(kReferenceEntry + 1));

    ShowSecondField();
    ASSERT_EQ(Blt().size(), 2u);
    EXPECT_EQ(passes[0].Address(kSourceEntry), fast.Address(kSecondFrameEntry));
}

} // namespace
} // namespace Media
