#include <random>

#include "media/hw/common/block_coverage.h"
#include "pass_test.h"

namespace Media {
namespace {

using enum EAdapterFlag;
using testing::ElementsAre;

class PassBlts : public PassTest {
protected:
    // How often each pixel of the screen is written, as far as the surface states let it be.
    std::vector<int> Coverage() const {
        std::vector<int> counts(kScreen.right * kScreen.bottom);
        for (const SSeenPass& pass : passes) {
            const sim::SBoundSurface& target = pass.surfaces.at(kTargetEntry);
            for (size_t number = 0; number < pass.objects.size(); ++number) {
                const SBlockObject object = pass.Object(number);
                for (uint32_t pixel = 0; pixel < 16 * 8; ++pixel) {
                    const uint32_t x = object.x + pixel % 16;
                    const uint32_t y = object.y + pixel / 16;
                    if (object.columns >> pixel % 16 & object.rows >> pixel / 16 & 1 &&
                        x < target.width && y < target.height)
                        ++counts.at(y * kScreen.right + x);
                }
            }
        }
        return counts;
    }
};
ON_EACH_GENERATION(PassBlts);

TEST_P(PassBlts, ScaleAndConvertInOnePass) {
    Start();
    ASSERT_EQ(Blt(), Names{"PL2_Scaling_RGB"});
    const SSeenPass& pass = passes[0];
    ASSERT_THAT(pass.Entries(), ElementsAre(1, 2, 7));
    const auto describe = [&](uint32_t entry) {
        const sim::SBoundSurface& surface = pass.surfaces.at(entry);
        return std::vector<uint32_t>{
            surface.format, surface.width, surface.height, surface.isWritten};
    };
    EXPECT_THAT(describe(1), ElementsAre(0x145, 64, 48, false));
    EXPECT_THAT(describe(2), ElementsAre(0x106, 32, 24, false));
    EXPECT_THAT(describe(7), ElementsAre(0xE9, 128, 96, true));
    EXPECT_THAT(std::span(pass.samplers).subspan(4, 4),
        GetParam() == sim::kGeneration6 ? ElementsAre(0x20024001, 0x92, 0, 0x7E000)
                                        : ElementsAre(0x20024000, 2, 0, 0x7E092));

    // Each pixel's centre lies at its own fraction of the source.
    ASSERT_EQ(pass.objects.size(), 8u * 12);
    for (size_t number = 0; number < pass.objects.size(); ++number) {
        const SBlockObject object = pass.Object(number);
        EXPECT_NEAR(object.sourceX, (object.x + 0.5) / 128 + 1.0 / 64 / 64, 1e-5);
        EXPECT_NEAR(object.sourceY, (object.y + 0.5) / 96 + 1.0 / 64 / 48, 1e-5);
        EXPECT_FLOAT_EQ(object.stepX, 1.0f / 128);
    }
    EXPECT_FLOAT_EQ(pass.Constant<float>(0x18), 1.0f / 96);
    EXPECT_EQ(pass.Constant<int16_t>(88), 204);
    EXPECT_EQ(pass.Constant<int16_t>(108), 67);

    const sim::SMediaBatch& batch = kernel.mediaBatches.at(0);
    EXPECT_THAT(batch.header, ElementsAre(testing::_, testing::_, 0, 0x14000 | 51));
    EXPECT_THAT(batch.Find("ConfigureComputeFrontEnd").at(0).words,
        ElementsAre(0x70000006, 0, 59 << 16 | 0x4000, 0, 0x20010, 0xFF, 0xFFF1F00F, 0xEFE1E01F));
    EXPECT_THAT(
        batch.Find("FlushAndWrite").at(0).words, ElementsAre(0x7A000003, 0x0010181C, 4, 0, 0));
    EXPECT_THAT(
        batch.Find("LoadComputeConstants").at(0).words, ElementsAre(0x70010002, 0, 0x80, 960));
    EXPECT_THAT(
        batch.Find("LoadComputeDescriptors").at(0).words, ElementsAre(0x70020002, 0, 32, 96));
}

TEST_P(PassBlts, FillWhatTheVideoLeavesInTheTargetsOwnColours) {
    Start();
    samples[0].DstRect = {21, 10, 101, 75};
    blt.BackgroundColor = {.Cr = 0xF000, .Cb = 0x5A00, .Y = 0x5100, .Alpha = 0xFFFF};
    const struct {
        D3DDDIFORMAT format;
        const char* kernel;
        uint32_t colour;
    } kCases[] = {{Format("YUY2"), "Colorfill_PA", 0xF0515A51},
        {Format("NV12"), "Colorfill_NV12", 0xF05A5151},
        {D3DDDIFMT_R5G6B5, "Colorfill_PA", 0xF800F800},
        {D3DDDIFMT_X8R8G8B8, "Colorfill_RGB", 0xFE0000},
        {D3DDDIFMT_A8R8G8B8, "Colorfill_RGB", 0xFFFE0000}};
    for (const auto& test : kCases) {
        SetTarget(test.format);
        ASSERT_GE(Blt().size(), 5u);
        for (const SSeenPass& pass : std::span(passes).first(4)) {
            EXPECT_EQ(pass.name, test.kernel);
            EXPECT_EQ(pass.Constant<uint32_t>(0x58), test.colour);
        }
    }
    EXPECT_THAT(Coverage(), testing::Each(1));

    samples[0].DstRect = {-200, 0, -100, 96};
    EXPECT_EQ(Blt(), Names{"Colorfill_RGB"});
    EXPECT_THAT(Coverage(), testing::Each(1));
}

TEST_P(PassBlts, ClipTheSourceWithTheDestination) {
    Start("YUY2");
    samples[0].DstRect = {-128, 0, 128, 192};
    ASSERT_EQ(Blt(), Names{"PA_Scaling_RGB"});
    EXPECT_NEAR(passes[0].Object(0).sourceX, 0.5 + 0.25 / 128 + 1.0 / 64 / 64, 1e-5);
    EXPECT_EQ(passes[0].surfaces.at(kSourceEntry).height, 24u);
}

TEST_P(PassBlts, ReadPackedFramesInWholeGroupsOfFourPixels) {
    SetFlag(ReferenceDeinterlace);
    Start();
    constexpr RECT kOdd = {0, 0, 70, 48};
    for (const auto& [format, width] : {std::pair("NV12", 70u), std::pair("YUY2", 68u)}) {
        samples = {MakeSample(Format(format), ESampleFormat::Progressive, 0, kOdd)};
        ASSERT_EQ(Blt().size(), 1u);
        EXPECT_EQ(passes[0].surfaces.at(kSourceEntry).width, width);
    }
    samples = {MakeSample(Format("YUY2"), ESampleFormat::EvenFieldFirst, 0, kOdd),
        MakeSample(Format("YUY2"), ESampleFormat::EvenFieldFirst, 1, kOdd)};
    blt.TargetFrame = kFrameTime;
    ASSERT_EQ(Blt(), (Names{"PA_DI_PA", "PA_Scaling_RGB"}));
    EXPECT_EQ(passes[0].surfaces.at(kDndiSourceEntry).width, 68u);
    EXPECT_EQ(passes[0].surfaces.at(kDndiReferenceEntry).width, 68u);
}

TEST_P(PassBlts, RewriteNothingForTheSameBltAndAllThatDiffers) {
    Start();
    samples[0].DstRect = {16, 8, 112, 88};
    Blt();
    const auto expectOnlySubmissions = [&] {
        const std::vector<SSeenPass> before = passes;
        const uint32_t locks = kernel.Calls(sim::ECallback::Lock);
        const uint32_t allocations = kernel.Calls(sim::ECallback::Allocate);
        ASSERT_EQ(Blt().size(), before.size());
        EXPECT_EQ(kernel.Calls(sim::ECallback::Lock), locks);
        EXPECT_EQ(kernel.Calls(sim::ECallback::Allocate), allocations);
        EXPECT_EQ(passes.back().objects, before.back().objects);
    };
    expectOnlySubmissions();

    blt.BackgroundColor = {.Cr = 0x8000, .Cb = 0x8000, .Y = 0xEB00, .Alpha = 0};
    samples[0].SampleFormat =
        MakeSampleFormat(ESampleFormat::Progressive, ETransferMatrix::Smpte240);
    ASSERT_EQ(Blt().size(), 5u);
    for (const SSeenPass& border : std::span(passes).first(4))
        EXPECT_EQ(border.Constant<uint32_t>(0x58), 0xFFFFFFu);
    EXPECT_EQ(passes[4].Constant<int16_t>(88), 229);
    EXPECT_EQ(passes[4].Constant<int16_t>(124), -144);
    expectOnlySubmissions();

    SetTarget(D3DDDIFMT_A8R8G8B8);
    Blt();
    EXPECT_EQ(passes[4].Constant<uint8_t>(8), 0xFF);

    samples[0].DstRect = {16, 8, 117, 50};
    samples[0].SrcRect.left = 32;
    Blt();
    EXPECT_THAT(Coverage(), testing::Each(1));
    EXPECT_GT(passes[4].Object(0).sourceX, 0.5f);
    expectOnlySubmissions();
}

TEST_P(PassBlts, LeaveASlotAloneUntilTheGpuHasReadIt) {
    Start();
    kernel.execution = sim::EExecution::Lagging;
    std::vector<std::pair<int, size_t>> seen;
    kernel.onMediaBatch = [&](const sim::SMediaBatch& batch) {
        const sim::SMediaDispatch& dispatch = batch.dispatches.at(0);
        seen.emplace_back(dispatch.constants.at(88), dispatch.objects.size());
    };
    for (const ETransferMatrix matrix : {ETransferMatrix::Bt601, ETransferMatrix::Bt709}) {
        samples[0].SampleFormat = MakeSampleFormat(ESampleFormat::Progressive, matrix);
        Blt();
        blt.TargetRect.bottom /= 2;
    }
    kernel.Finish();
    EXPECT_THAT(seen, ElementsAre(std::pair(204, 96), std::pair(229, 48)));
}

TEST_P(PassBlts, ApplyProcAmpFromTheBltUnlessTheSettingsInsist) {
    Start("UYVY", Format("YUY2"));
    blt.ProcAmpValues = {Fixed(10), Fixed(2), Fixed(90), Fixed(0.5f)};
    ASSERT_EQ(Blt(), Names{"PA_Scaling_Procamp_PA"});
    const auto values = [&] {
        std::vector<int> words;
        for (const size_t offset : {0, 12, 16, 32, 28, 44})
            words.push_back(passes.at(0).Constant<int16_t>(offset));
        return words;
    };
    EXPECT_THAT(values(), ElementsAre(512, -768, 0, 256, 256, 0));
    EXPECT_THAT(std::span(passes[0].constants).subspan(4, 7), ElementsAre(1, 0, 2, 0, 0, 1, 3));

    SetFloat("ProcAmpBrightness", 5);
    Set("ProcAmpApplyAlways", 1);
    Blt();
    EXPECT_THAT(values(), ElementsAre(256, 640, 256, 0, 0, 0));
}

TEST_P(PassBlts, BlendOneSubStreamWithTheVideoAndTheOthersOverIt) {
    Start("YUY2");
    const RECT inside = {21, 20, 53, 36};
    samples.push_back(MakeSubStream(inside));
    samples.push_back(MakeSubStream({100, 90, 164, 122}, "IA44"));
    ASSERT_EQ(Blt(), (Names{"PA_Scaling_Blending_RGB", "RGB_Scaling_Blending_RGB"}));
    const SSeenPass& video = passes[0];
    EXPECT_THAT(video.Entries(), ElementsAre(0, 1, 7));
    EXPECT_EQ(video.surfaces.at(kSubpictureEntry).format, 0x147u);
    EXPECT_THAT(std::span(video.palette).first(3), ElementsAre(0, 0xC880EB64, 0));
    for (size_t number = 0; number < video.objects.size(); ++number) {
        const SBlockObject object = video.Object(number);
        const uint32_t columns = GetCoverage(object.x, inside.left, inside.right);
        const uint32_t rows = GetCoverage(object.y, inside.top, inside.bottom) & 0xFF;
        EXPECT_EQ(object.subpictureColumns, columns);
        EXPECT_EQ(object.subpictureRows, rows);
        if (columns && rows) {
            EXPECT_NEAR(object.subpictureX, (object.x - inside.left + 1.0 / 64) / 32, 1e-5);
            EXPECT_NEAR(object.subpictureY, (object.y - inside.top + 1.0 / 64) / 16, 1e-5);
        }
    }

    const SSeenPass& overlay = passes[1];
    EXPECT_EQ(overlay.Address(kSourceEntry), video.Address(kTargetEntry));
    EXPECT_EQ(overlay.Address(kTargetEntry), video.Address(kTargetEntry));
    EXPECT_EQ(overlay.surfaces.at(kSubpictureEntry).format, 0x148u);
    EXPECT_EQ(overlay.palette[1], 0xFFFFC7u);
    EXPECT_EQ(overlay.objects.size(), 2u);
    EXPECT_EQ(overlay.samplers[4] & ~1u, 0x20000000u); // the target's own pixels are not filtered
}

TEST_P(PassBlts, TakeTheMatrixThatFitsTheSizeUnlessOneIsNamed) {
    constexpr RECT kPal = {0, 0, 720, 576}, kSquare = {0, 0, 768, 576};
    Start("YUY2");
    for (const auto& [size, redFromCr] : {std::pair(kPal, 204), {kSquare, 229}}) {
        samples = {MakeSample(Format("YUY2"), ESampleFormat::Progressive, 0, size)};
        ASSERT_EQ(Blt(), Names{"PA_Scaling_RGB"});
        EXPECT_EQ(passes[0].Constant<int16_t>(88), redFromCr);
    }
    // The subtitles are small, and come into the video's colours.
    SetTarget(Format("YUY2"));
    samples.push_back(MakeSubStream({0, 0, 32, 16}));
    samples[0].DstRect = blt.TargetRect;
    ASSERT_EQ(Blt(), Names{"PA_Scaling_Blending_PA"});
    EXPECT_EQ(
        passes[0].palette[1], ConvertPaletteEntry(0xC8EB6480, EColourConversion::Bt601ToBt709));
}

TEST_P(PassBlts, KeepTheSubpicturesPlaceInASurfaceBetweenTwoPasses) {
    Start("NV12", Format("NV12"));
    blt.TargetRect = samples[0].DstRect = {32, 16, 128, 96};
    samples.push_back(MakeSubStream({48, 16, 80, 32}));
    ASSERT_EQ(Blt(), (Names{"PL2_Scaling_Blending_PA", "PA_NV12"}));
    EXPECT_EQ(passes[0].Object(0).subpictureColumns, 0);
    EXPECT_EQ(passes[0].Object(1).subpictureColumns, 0xFFFF);
    EXPECT_EQ(passes[1].Address(kSourceEntry), passes[0].Address(kTargetEntry));
    EXPECT_THAT(passes[1].Entries(), ElementsAre(1, 7, 8));
    EXPECT_EQ(passes[1].Constant<int16_t>(0x54), -32);
    EXPECT_EQ(passes[1].Constant<int16_t>(0x56), -16);
}

TEST_P(PassBlts, PassThroughTheConstriction) {
    Start();
    blt.ConstrictionSize = {32, 24};
    ASSERT_EQ(Blt(), (Names{"PL2_Scaling_PA", "PA_Scaling_RGB"}));
    EXPECT_EQ(passes[0].objects.size(), 2u * 3);
    EXPECT_EQ(passes[1].surfaces.at(kSourceEntry).width, 32u);
    EXPECT_EQ(passes[1].surfaces.at(kSourceEntry).height, 24u);
}

TEST_P(PassBlts, ShowEachFieldOfAFrameInItsTurn) {
    Start();
    samples[0].SampleFormat = MakeSampleFormat(ESampleFormat::EvenFieldFirst);
    std::vector<float> origins;
    for (const uint32_t fieldBits : {0x1000, 0x1800}) {
        ASSERT_EQ(Blt(), Names{"PL2_Scaling_RGB"});
        for (const uint32_t entry : {1, 2}) {
            EXPECT_EQ(passes[0].surfaces.at(entry).words[0] & 0x1800, fieldBits);
            EXPECT_EQ(passes[0].surfaces.at(entry).height, 24 / entry);
        }
        origins.push_back(passes[0].Object(0).sourceY);
        ShowSecondField();
    }
    EXPECT_NEAR(origins[0] - origins[1], 0.5 / 24, 1e-6);

    const uint32_t locks = kernel.Calls(sim::ECallback::Lock);
    blt.TargetFrame = 0;
    Blt();
    EXPECT_EQ(passes.at(0).Object(0).sourceY, origins[0]);
    EXPECT_EQ(kernel.Calls(sim::ECallback::Lock), locks);
}

// The surface holds no rows of another field, so none is left out.
TEST_P(PassBlts, StretchAFieldThatStandsAloneOverTheWholeTarget) {
    Start();
    for (const auto& [format, offset] :
        {std::pair(ESampleFormat::SingleEvenField, 0.25), {ESampleFormat::SingleOddField, -0.25}}) {
        samples[0].SampleFormat = MakeSampleFormat(format);
        ASSERT_EQ(Blt(), Names{"PL2_Scaling_RGB"});
        EXPECT_EQ(passes[0].surfaces.at(kSourceEntry).height, 48u);
        const SBlockObject last = passes[0].Object(passes[0].objects.size() - 1);
        EXPECT_NEAR(last.sourceY, (last.y + 0.5) / 96 + (offset + 1.0 / 64) / 48, 1e-5);
    }
}

TEST_P(PassBlts, ShowTheFieldOfADeinterlacedFrameThatTheTimeAsksFor) {
    SetFlag(ReferenceDeinterlace);
    Start();
    // Into a target of its size the deinterlacer could write its first frame at once.
    for (const auto& [target, size] :
        {std::pair(D3DDDIFMT_X8R8G8B8, kScreen), {Format("YUY2"), kVideo}}) {
        SetTarget(target, size);
        uint32_t second = 0;
        const auto show = [&](int64_t frame, bool isSecond) {
            if (samples[samples.size() - 1].Start != frame * kFrameTime || samples.size() == 1)
                ShowFrame(frame);
            blt.TargetFrame = frame * kFrameTime + isSecond * kFrameTime / 2;
            const Names names = Blt();
            const bool hasRun = names.front() == "PL_DI_PA";
            if (hasRun)
                second = passes[0].Address(kSecondFrameEntry);
            const bool showsSecond =
                names.back() != "PL_DI_PA" && passes.back().Address(kSourceEntry) == second;
            EXPECT_EQ(showsSecond, isSecond) << "frame " << frame;
            return hasRun;
        };
        // A picture that stands still is made again; only the one behind it is there.
        EXPECT_TRUE(show(1, false));
        EXPECT_TRUE(show(1, false));
        EXPECT_FALSE(show(1, true));
        EXPECT_TRUE(show(1, true));
        EXPECT_TRUE(show(1, false));
        // Or only second fields are shown.
        EXPECT_TRUE(show(2, true));
        EXPECT_TRUE(show(3, true));
    }
}

TEST_P(PassBlts, DeinterlaceBothFieldsInOneRun) {
    SetFlags({ReferenceDeinterlace, EdgeFilteringDeinterlace});
    Start();
    ShowFrame(1);
    ASSERT_EQ(Blt(), (Names{"PL_DI_PA", "PA_Scaling_RGB"}));
    const SSeenPass first = passes[0];
    EXPECT_THAT(first.Entries(), ElementsAre(4, 5, 6, 10, 13, 20));
    const bool isSix = GetParam() == sim::kGeneration6;
    EXPECT_EQ(first.samplers[6], isSix ? 0x1064020Au : 0x1064028Au);
    EXPECT_EQ(first.samplers[7], isSix ? 0 : 0x005064A5u);
    EXPECT_EQ(first.objects.size(), 4u * 12);
    EXPECT_EQ(first.surfaces.at(kDndiHistoryEntry).memory[0], 0xFF);
    EXPECT_EQ(passes[1].Address(kSourceEntry), first.Address(kFirstFrameEntry));

    ShowSecondField();
    ASSERT_EQ(Blt(), Names{"PA_Scaling_RGB"});
    EXPECT_EQ(passes[0].Address(kSourceEntry), first.Address(kSecondFrameEntry));
    EXPECT_EQ(passes[0].surfaces.at(kSourceEntry).height, 48u);

    ShowFrame(2);
    ASSERT_EQ(Blt().size(), 2u);
    EXPECT_EQ(passes[0].Address(kDndiReferenceEntry), first.Address(kDndiSourceEntry));
    EXPECT_EQ(passes[0].Address(kDndiHistoryEntry), first.Address(kNewHistoryEntry));
    EXPECT_EQ(passes[0].Address(kNewHistoryEntry), first.Address(kDndiHistoryEntry));

    for (const auto& [gap, count] : {std::pair(600000, 2u), {700000, 1u}}) {
        ShowFrame(gap);
        samples[0].End -= gap;
        EXPECT_EQ(Blt().size(), count);
    }
}

TEST_P(PassBlts, WeaveTheFieldsOfAFilm) {
    SetFlags({ReferenceDeinterlace, FilmModeDetection});
    Start();
    // In film at the video's own rate, the fields of a frame belong together.
    const uint32_t statistics[] = {
        900000, 400000, 400000, 20000, 400000, 20000, 900000, 1000, 10, 900, 900};
    for (uint32_t number = 0; number < std::size(statistics); ++number)
        kernel.mediaRegisters[0x5000 + 4 * number] = statistics[number];
    std::vector<uint32_t> sets;
    for (int64_t frame = 1; frame < 50; ++frame) {
        ShowFrame(frame);
        ASSERT_EQ(Blt().size(), 2u);
        sets.push_back(passes[0].samplers[7] & 0x30300);
    }
    EXPECT_EQ(sets.front(), 0u);
    EXPECT_THAT(sets.back(), testing::AnyOf(0x20100u, 0x10200u));
}

TEST_P(PassBlts, DenoiseEachFrameAndFollowTheMeasuredNoise) {
    SetFlag(SamplerDenoise);
    Start();
    EXPECT_EQ(Blt(), Names{"PL2_Scaling_RGB"});
    blt.NoiseFilterLuma.Level = Fixed(1);
    kernel.mediaRegisters = {{0x5000 + 4 * 11, 2000}, {0x5000 + 4 * 12, 99}};
    ASSERT_EQ(Blt(), (Names{"NV12_DN_NV12", "PL2_Scaling_RGB"}));
    EXPECT_THAT(passes[0].Entries(), ElementsAre(2, 4, 5, 6, 7, 8, 20));
    EXPECT_EQ(passes[0].samplers[6] & 0x7F, 0x49u);
    EXPECT_EQ(passes[0].samplers[2] >> 24, 1u);
    const uint32_t output = passes[0].Address(kTargetEntry);
    EXPECT_EQ(passes[1].Address(kSourceEntry), output);
    // A frame that stands still takes the place of its last run.
    ASSERT_EQ(Blt().size(), 2u);
    EXPECT_EQ(passes[0].Address(kTargetEntry), output);

    samples[0].Start += kFrameTime;
    ASSERT_EQ(Blt().size(), 2u);
    EXPECT_EQ(passes[0].samplers[2] >> 24, 10u);
    EXPECT_EQ(passes[0].Address(kDndiReferenceEntry), output);
}

TEST_P(PassBlts, DenoiseWhileTheyDeinterlace) {
    SetFlags({SamplerDenoise, ReferenceDeinterlace});
    Set("NoiseReductionEnabledAlways", 1);
    Set("NoiseReductionAutoDetectEnabledAlways", 0);
    SetFloat("NoiseReductionFactor", 64);
    Start();
    ShowFrame(1, "YV12");
    ASSERT_EQ(Blt(), (Names{"PL3_DN_PL3", "PL3_DNDI_PA", "PA_Scaling_RGB"}));
    EXPECT_THAT(passes[1].Entries(), ElementsAre(2, 3, 4, 5, 6, 7, 8, 9, 10, 13, 20));
    EXPECT_THAT(std::span(passes[1].samplers).first(2), ElementsAre(0x90D00828, 0x0E084228));
    EXPECT_EQ(passes[1].samplers[2] >> 24, 0x10u);
    EXPECT_EQ(passes[1].Address(kDndiReferenceEntry), passes[0].Address(kTargetEntry));
    for (const int64_t frame : {2, 3}) {
        const uint32_t denoised = passes[passes.size() - 2].Address(kTargetEntry);
        ShowFrame(frame, "YV12");
        ASSERT_EQ(Blt(), (Names{"PL3_DNDI_PA", "PA_Scaling_RGB"}));
        EXPECT_EQ(passes[0].Address(kDndiReferenceEntry), denoised);
        EXPECT_NE(passes[0].Address(kTargetEntry), denoised);
    }
}

// The list of these generations has none of the kernels that such an adapter asks for.
TEST_P(PassBlts, LeaveOutFiltersThatHaveNoKernel) {
    SetFlags({SmallFrameDenoise, SmallFrameDetail, PolyphaseScaling, HighQualityScaling});
    Start();
    blt.NoiseFilterLuma.Level = Fixed(1);
    blt.DetailFilterLuma.Level = Fixed(20);
    EXPECT_EQ(Blt(), Names{"PL2_Scaling_RGB"});
    device->Call(&D3DDDI_DEVICEFUNCS::pfnDestroyVideoProcessDevice, blt.hVideoProcess);
    SetFlag(SamplerDenoise);
    Start();
    EXPECT_EQ(Blt(), (Names{"NV12_DN_NV12", "PL2_Scaling_RGB"}));
}

TEST_P(PassBlts, SharpenAndStretchInTheAdaptiveScaler) {
    SetFlags({AdaptiveScaler, ScalerSharpness, NonLinearStretch});
    SetFlag(MappedSharpness, false);
    Start();
    SetTarget(D3DDDIFMT_X8R8G8B8, {0, 0, 256, 144});
    samples[0].DstRect = blt.TargetRect;
    ASSERT_EQ(Blt(), Names{"NV12_AVS_IEF_RGB"});
    EXPECT_THAT(passes[0].Entries(), ElementsAre(1, 7));
    // The tuning of 7.5 is not known.
    const bool isSix = GetParam() == sim::kGeneration6,
               isLatest = GetParam() == sim::kGeneration7_5;
    EXPECT_THAT(std::span(passes[0].samplers).subspan(16, 2), ElementsAre(isSix      ? 0x28000000
                                                                          : isLatest ? 0x8040
                                                                                     : 0x20000000,
                                                                  0x540));
    EXPECT_EQ(passes[0].objects[0].size(), 8u);
    EXPECT_NE(passes[0].state.pass.scalerTable, VpPassState().scalerTable);

    blt.DetailFilterLuma.Level = Fixed(64);
    SetFloat("NLASHLinearRegion", 0.4f);
    Set("EnableNLAS", 1);
    ASSERT_EQ(Blt(), Names{"NV12_AVS_IEF_RGB"});
    const SSeenPass& pass = passes[0];
    EXPECT_EQ(isLatest ? pass.samplers[16] & 63 : pass.samplers[19] >> 14 & 63, 63u);
    EXPECT_EQ(pass.Constant<uint16_t>(0x68), 0x8000);
    EXPECT_EQ(pass.objects[0].size(), 16u);
    EXPECT_LT(pass.Object(0).stepX, 0.9f * pass.Object(8).stepX);
    const auto getEnd = [&] {
        const SBlockObject last = passes.at(0).Object(15);
        return last.sourceX + 16 * last.stepX;
    };
    EXPECT_NEAR(getEnd(), 1, 1e-3);
    // Chroma makes the surface a pixel wider than what is shown of it.
    samples[0].SrcRect.right = 63;
    Blt();
    EXPECT_NEAR(getEnd(), 63.0 / 64, 1e-3);

    // A subtitle is blended by a pass of its own, which scales nothing.
    samples.push_back(MakeSubStream({96, 80, 160, 112}));
    ASSERT_EQ(Blt().size(), 2u);
    EXPECT_EQ(MediaOs_ReadRegistryDword("Post-Processing Scaling Mode", 0, kReportKey), 1u);
}

TEST_P(PassBlts, DeriveTheGainsOfSharpnessWhereGeneration6MapsIt) {
    if (GetParam() != sim::kGeneration6)
        return;
    SetFlags({AdaptiveScaler, ScalerSharpness, MappedSharpness});
    Start();
    blt.DetailFilterLuma.Level = Fixed(44);
    ASSERT_EQ(Blt(), Names{"NV12_AVS_IEF_RGB"});
    // Gains of 5, 7 and 3; the strength itself stands nowhere.
    EXPECT_THAT(std::span(passes[0].samplers).subspan(16, 5),
        ElementsAre(0x08000000, 0x540, 0x81, 0x72100000 | 5 << 6 | 5,
            7 << 26 | 7 << 20 | 7 << 14 | 3 << 8 | 3 << 3));
}

TEST_P(PassBlts, EnhanceInTheUnitAndBendTheCurveByTheLastHistogram) {
    SetFlag(ColorControl);
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kMachineKeyPath, "Post-Processing IECP Mode", 1);
    Start();
    ASSERT_EQ(Blt(), Names{"PL2_Scaling_444CP"});
    EXPECT_EQ(passes[0].Constant<uint32_t>(0), 0x785u);
    EXPECT_EQ(passes[0].Enhancement(0), 0x9A6E39F0);
    EXPECT_THAT(std::span(passes[0].state.pass.enhancement.words).subspan(55, 6),
        ElementsAre(0x2545, 0x0950662, 0x3981E6F, 0x10224A8, 0, 0x3C0));
    // From generation 7 on more than 64 words are read.
    EXPECT_EQ(passes[0].Enhancement(64), 0x0CD2911Fu);

    blt.ProcAmpValues = {Fixed(-1), Fixed(1), Fixed(0), Fixed(2)};
    Set("SatFactorRed", 200);
    Set("SatFactorBlue", 100);
    for (const char* setting : {"EnableSTE", "EnableTCC", "EnableACE"})
        Set(setting, 1);
    for (uint32_t bin = 8; bin < 24; ++bin)
        kernel.mediaRegisters[0x5080 + 4 * bin] = 1000 * 0x10001;
    // Without memory for the histogram one blt goes without contrast.
    kernel.FailCallback(1, sim::ECallback::Allocate, E_OUTOFMEMORY, 100);
    ASSERT_EQ(Blt(), Names{"PL2_Scaling_444CP"});
    EXPECT_TRUE(kernel.StopFailingCallbacks());
    EXPECT_EQ(passes[0].Enhancement(29) & 3, 0u);
    ASSERT_EQ(Blt(), Names{"PL2_Scaling_444CP"});
    const SSeenPass first = passes[0];
    EXPECT_EQ(first.Enhancement(0), 0x9A6E39F3);
    EXPECT_EQ(first.Enhancement(29) & 3, 3u);
    EXPECT_EQ(first.Enhancement(42), 0xA0C8A080);
    EXPECT_EQ(first.Enhancement(43), 0x64A0A000u);
    EXPECT_EQ(first.Enhancement(53), 0x01001FE1u);
    EXPECT_EQ(first.Enhancement(54), 0x02000000u);
    Blt();
    EXPECT_NE(passes.at(0).state.pass.enhancement, first.state.pass.enhancement);

    constexpr uint32_t kConverts = 1;
    EXPECT_TRUE(first.Enhancement(55) & kConverts);
    SetTarget(Format("YUY2"));
    ASSERT_EQ(Blt(), Names{"PL2_Scaling_422CP"});
    EXPECT_EQ(passes[0].Enhancement(0), 0x9A6E39F3);
    EXPECT_FALSE(passes[0].Enhancement(55) & kConverts);
}

// It takes pairs of pixels, so a row may begin with the one before the video.
TEST_P(PassBlts, CountFromWhereTheEnhancementUnitBegins) {
    SetFlags({ColorControl, AdaptiveScaler, NonLinearStretch});
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kMachineKeyPath, "Post-Processing IECP Mode", 1);
    SetFloat("NLASHLinearRegion", 0.4f);
    Set("EnableNLAS", 1);
    Start();
    std::vector<float> steps[2];
    for (const LONG left : {20, 21}) {
        samples[0].DstRect = {left, 8, left + 96, 62};
        ASSERT_EQ(Blt().back(), "NV12_AVS_IEF_444CP");
        for (uint32_t number = 0; passes.back().Object(number).y == 8; ++number)
            steps[left - 20].push_back(passes.back().Object(number).stepX);
    }
    steps[1].resize(steps[0].size());
    EXPECT_EQ(steps[0], steps[1]);

    Set("EnableNLAS", 0);
    samples.push_back(MakeSubStream({36, 16, 68, 32}));
    for (const LONG left : {20, 21}) {
        samples[0].DstRect = {left, 8, left + 96, 62};
        ASSERT_EQ(Blt().back(), "NV12_AVS_IEF_Blending_444CP");
        const SSeenPass& pass = passes.back();
        uint32_t first = 0;
        while (!pass.Object(first).subpictureColumns || !pass.Object(first).subpictureRows)
            ++first;
        EXPECT_EQ(pass.Object(first).x, 36);
        EXPECT_NEAR(pass.Object(first).subpictureX, 0, 1.0 / 32);
    }
}

TEST_P(PassBlts, GoOnInTheNextBufferWithoutABatch) {
    SetFlag(KeptMediaBatches, false);
    SetFlag(StallOnUnpipelinedState);
    Start();
    SetTarget(D3DDDIFMT_X8R8G8B8, {0, 0, 1920, 1080});
    samples[0].DstRect = blt.TargetRect;
    ASSERT_GT(Blt().size(), 1u);
    uint32_t count = 0;
    for (const SSeenPass& pass : passes) {
        EXPECT_EQ(pass.Object(0).x, count % 120 * 16);
        EXPECT_EQ(pass.Object(0).y, count / 120 * 8);
        count += pass.objects.size();
    }
    EXPECT_EQ(count, 16200u);
    EXPECT_EQ(kernel.mediaBatches.back().Find("FlushAndWrite").size(), 3u);
}

TEST_P(PassBlts, RefuseWrongRequestsBeforeAnythingIsDrawn) {
    Start();
    samples[0].DstRect = {16, 8, 112, 88};
    const Names expected = Blt();
    const std::vector sound = samples;
    const DXVADDI_VIDEOSAMPLE stream = MakeSubStream({0, 0, 32, 16});
    const std::function<void()> kFaults[] = {
        [&] { samples.resize(1 + 17, stream); },
        [&] { samples = {stream}; },
        [&] { samples[0].SrcResource = nullptr; },
        [&] { samples[0].SrcSubResourceIndex = 1; },
        [&] {
            blt.ConstrictionSize = {8, 8},
            samples[0].SrcResource = MakeSurface(Format("AYUV"), kVideo);
        },
    };
    for (const auto& fault : kFaults) {
        fault();
        EXPECT_EQ(TryBlt(), E_INVALIDARG) << "fault " << &fault - kFaults;
        EXPECT_TRUE(kernel.mediaBatches.empty());
        samples = sound;
        blt.ConstrictionSize = {};
        EXPECT_EQ(Blt(), expected);
    }

    // These have no kernel.
    for (const char* format : {"AYUV", "YUY2"}) {
        samples.push_back(MakeSubStream({32, 32, 64, 48}, format));
        EXPECT_EQ(TryBlt(), E_FAIL);
        samples = sound;
        EXPECT_EQ(Blt(), expected);
    }
    blt.TargetRect = {};
    EXPECT_EQ(Blt(), Names());
}

TEST_P(PassBlts, LeaveOutWhatHasNothingToShow) {
    Start();
    samples[0].DstRect = {16, 8, 112, 88};
    const Names expected = Blt();
    samples.push_back(MakeSubStream({32, 32, 64, 48}));
    samples[1].SrcRect = {};
    EXPECT_EQ(Blt(), expected);
    samples[1] = MakeSubStream({32, 32, 64, 48});
    samples[1].Pal[1] = {};
    EXPECT_EQ(Blt(), expected);

    samples.resize(1);
    for (const RECT& nothing : {RECT{0, 0, 0, 48}, {64, 0, 128, 48}}) {
        samples[0].SrcRect = nothing;
        EXPECT_EQ(Blt(), Names{"Colorfill_RGB"});
    }
}

TEST_P(PassBlts, NeedSoundKernelTables) {
    OpenDevice();
    const EKernelTableIndex index = MediaHw_InitCaps(GetMediaDevice().GetAdapterInfo()).kernelTable;
    for (const EKernelTableKind kind : {EKernelTableKind::Plain, EKernelTableKind::Packed}) {
        PutSystemFile(CKernelTable::GetFileName(index, kind), std::vector<uint8_t>(600));
        EXPECT_EQ(CreateProcessor(), E_OUTOFMEMORY);
        PutPassKernels();
    }
    // Tables without recipes.
    PutKernelTables();
    Start();
    EXPECT_EQ(TryBlt(), E_FAIL);
    EXPECT_TRUE(kernel.mediaBatches.empty());
}

TEST_P(PassBlts, SurviveEachFailureAndNeverCallItASuccess) {
    SetFlags({SamplerDenoise, ReferenceDeinterlace, AdaptiveScaler});
    Start();
    blt.NoiseFilterLuma.Level = Fixed(1);
    ShowFrame(1);
    samples[1].DstRect.top = 8;
    const HANDLE target = MakeSurface(D3DDDIFMT_X8R8G8B8, kScreen);
    const auto drawAnew = [&](const auto& stopFailing) {
        device->Call(&D3DDDI_DEVICEFUNCS::pfnDestroyVideoProcessDevice, blt.hVideoProcess);
        if (CreateProcessor() < 0)
            return stopFailing();
        const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET arguments = {blt.hVideoProcess, target, 0};
        device->Call(&D3DDDI_DEVICEFUNCS::pfnSetVideoProcessRenderTarget, &arguments);
        const HRESULT result = TryBlt();
        const bool hasFailed = stopFailing();
        if (result >= 0) {
            EXPECT_EQ(passes.at(0).name, "Colorfill_RGB");
            EXPECT_EQ(passes.back().name, "PA_AVS_IEF_RGB");
        }
        samples[1].Start += 1;
        EXPECT_THAT(Blt(),
            testing::AllOf(testing::Contains("NV12_DNDI_PA"), testing::Contains("PA_AVS_IEF_RGB")));
        return hasFailed;
    };
    for (const sim::ECallback kind :
        {sim::ECallback::Allocate, sim::ECallback::Lock, sim::ECallback::Render}) {
        uint32_t number = 0;
        do
            kernel.FailCallback(++number, kind);
        while (drawAnew([&] { return kernel.StopFailingCallbacks(); }));
        EXPECT_GT(number, 3u);
    }
    uint32_t number = 0;
    do
        sim::FailAllocation(++number);
    while (drawAnew(sim::StopFailingAllocations));
}

TEST_P(PassBlts, StayInsideTheirSurfacesWhateverTheRectangles) {
    SetFlags(
        {SamplerDenoise, ReferenceDeinterlace, AdaptiveScaler, ScalerSharpness, NonLinearStretch});
    Set("EnableNLAS", 1);
    Start();
    std::mt19937 random(GetParam());
    const auto edge = [&] {
        constexpr LONG kFar[] = {INT32_MIN, INT32_MAX, -100000, 100000};
        return random() % 12 ? LONG(random() % 150) - 10 : kFar[random() % 4];
    };
    const auto rect = [&] {
        const auto [left, right] = std::minmax({edge(), edge()});
        const auto [top, bottom] = std::minmax({edge(), edge()});
        return random() % 20 ? RECT{left, top, right, bottom} : RECT{right, bottom, left, top};
    };
    const D3DDDIFORMAT targets[] = {
        D3DDDIFMT_A8R8G8B8, D3DDDIFMT_R5G6B5, Format("YUY2"), Format("NV12")};
    const char* const sources[] = {"NV12", "YV12", "UYVY", "IMC3"};
    for (uint32_t round = 0; round < 160; ++round) {
        SetTarget(targets[round % 4]);
        samples.clear();
        ShowFrame(round + 1, sources[round / 4 % 4]);
        samples.push_back(MakeSubStream(rect()));
        samples[1].SrcRect = random() % 2 ? kVideo : rect();
        samples[1].DstRect = rect();
        blt.TargetRect = random() % 2 ? kScreen : rect();
        blt.ConstrictionSize = random() % 4 ? SIZE{} : SIZE{edge(), edge()};
        blt.NoiseFilterLuma.Level = Fixed(random() % 2);
        blt.DetailFilterLuma.Level = Fixed(random() % 2 * 20);
        if (random() % 3 == 0)
            samples.erase(samples.begin());
        for (uint32_t field = 0; field < 2; ++field, ShowSecondField())
            ASSERT_THAT(TryBlt(), testing::AnyOf(S_OK, E_INVALIDARG)) << "round " << round;
    }
}

} // namespace
} // namespace Media
