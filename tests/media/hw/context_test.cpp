#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <deque>
#include <random>

#include "media/hw/common/compositing_kernel.h"
#include "media/hw/hw_context.h"
#include "media/hw/interface/kernel_files.h"
#include "media/hw/kernels/rule_tables.h"
#include "services/adapter_flag.h"
#include "support/allocation_failures.h"
#include "support/media/kernel_file.h"
#include "support/seeds.h"

using namespace Media;
using enum EMediaFormat;

class HwContext : public MediaTest {
protected:
    void SetUp() override {
        using enum EAdapterFlag;
        for (const EAdapterFlag flag :
            {FullConfiguration, ChromaDenoise, ImageStabilization, FrameRateConversion})
            SetFlag(flag);
        PutKernelFiles();
        kernel.keepsSubmissions = true;
        Reopen(GetParam());
    }

    void Reopen(uint32_t generation, const MediaHwInitParams& params = {}) {
        context.reset();
        surfaces.clear();
        request = {};
        OpenAs(generation);
        ASSERT_TRUE(context = MediaHwContext::Create(GetMediaDevice(), params));
        request.target = Layer(X8R8G8B8, ELayerKind::Target, {0, 0, 128, 64});
    }

    VpLayer Layer(EMediaFormat format, ELayerKind kind, RECT destination) {
        EXPECT_EQ(
            surfaces.emplace_back().Create(GetMediaDevice(), format, 256, 256, kVideoTargetFlags),
            S_OK);
        VpLayer layer(surfaces.back());
        layer.kind = kind;
        layer.colourSpace = IsRgb(format) ? EColourSpace::Rgb : EColourSpace::Bt601;
        layer.destinationRect = destination;
        return layer;
    }
    VpLayer& Video() {
        return request.layers[0].emplace(Layer(NV12, ELayerKind::Primary, {0, 0, 128, 64}));
    }

    // The number of each kernel that a blt starts; a linked one begins with its set-up.
    std::vector<int> Blt() {
        kernel.mediaBatches.clear();
        dispatches.clear();
        EXPECT_EQ(context->Render(request), S_OK);
        MediaOs_TouchResource(request.target);
        std::vector<int> numbers;
        for (const sim::SMediaBatch& batch : kernel.mediaBatches) {
            for (const sim::SMediaDispatch& dispatch : batch.dispatches) {
                numbers.push_back(dispatch.kernel[0] | dispatch.kernel[1] << 8);
                dispatches.push_back(dispatch);
            }
        }
        return numbers;
    }
    MediaCompositorConstants Constants() const {
        MediaCompositorConstants constants{};
        std::memcpy(&constants, dispatches.back().constants.data(), sizeof constants);
        return constants;
    }

    static constexpr int kCompose = Component::kSetUp;
    std::deque<COwnedSurface> surfaces;
    std::unique_ptr<MediaHwContext> context;
    VpRenderParams request;
    std::vector<sim::SMediaDispatch> dispatches;
};
ON_EACH_GENERATION(HwContext);

TEST_P(HwContext, MasksCoverEachLayerExactly) {
    const RECT rects[] = {{3, 5, 100, 60}, {20, 17, 29, 19}};
    Video().destinationRect = rects[0];
    request.layers[2] = Layer(A8R8G8B8, ELayerKind::SubStream, rects[1]);
    ASSERT_EQ(Blt(), std::vector{kCompose});
    EXPECT_TRUE(dispatches[0].surfaces.at(24).isWritten);
    ASSERT_EQ(dispatches[0].objects.size(), 8u * 4);
    for (const std::vector<uint32_t>& object : dispatches[0].objects) {
        for (uint32_t layer = 0; layer < 2; ++layer) {
            for (int pixel = 0; pixel < 256; ++pixel) {
                const int x = (object[0] & 0xFFFF) + pixel % 16, y = (object[0] >> 16) + pixel / 16;
                const RECT& rect = rects[layer];
                ASSERT_EQ(bool(object[1 + layer] >> pixel % 16 &
                               object[1 + layer] >> (16 + pixel / 16) & 1),
                    x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom);
            }
        }
    }
}

TEST_P(HwContext, NineLayersAndConstrictionTakeTwoPhases) {
    Video().scalingMode = EScalingMode::Adaptive;
    for (uint32_t slot = 1; slot < 9; ++slot)
        request.layers[slot] =
            Layer(slot % 2 ? YUY2 : A8R8G8B8, ELayerKind::SubStream, {0, 0, 32, 32});
    ASSERT_EQ(Blt(), (std::vector{kCompose, kCompose}));
    EXPECT_EQ(dispatches[1].surfaces.at(0).address, dispatches[0].surfaces.at(24).address);
    EXPECT_EQ(context->GetResults().scalingMode, EScalingMode::Adaptive);
    request.layers[8].reset();
    request.constriction = SSurfaceSize{32, 16};
    ASSERT_EQ(Blt(), (std::vector{kCompose, kCompose}));
    EXPECT_EQ(dispatches[0].objects.size(), 2u);
    EXPECT_EQ(dispatches[1].objects.size(), 32u);
}

TEST_P(HwContext, ProcAmpChangesTheCoefficientsAtTheNextBlt) {
    Video().procAmp.emplace();
    Blt();
    EXPECT_EQ(Constants().coefficients,
        (CscCoefficients{149, 0, 204, -111, 149, -50, -104, 68, 149, 258, 0, -138}));
    request.layers[0]->procAmp->saturation = 0;
    Blt();
    EXPECT_EQ(
        Constants().coefficients, (CscCoefficients{149, 0, 0, -9, 149, 0, 0, -9, 149, 0, 0, -9}));
}

TEST_P(HwContext, DeinterlacesOnceForBothFields) {
    VpLayer previous = Layer(NV12, ELayerKind::Reference, {});
    VpLayer& video = Video();
    video.names.frame.time = 400000;
    video.names.before.emplace();
    video.reference = &previous;
    video.frameKind = EFrameKind::EvenFirstEvenField;
    video.deinterlace = SDeinterlaceOptions{.isAdaptive = true};
    EXPECT_EQ(Blt(), GetMediaDevice().GetGeneration() == 10 ? std::vector{kCompose}
                                                            : (std::vector{301, kCompose}));
    EXPECT_EQ(kernel.mediaBatches.size(), 2u);
    EXPECT_EQ(context->GetResults().deinterlace, EDeinterlaceMethod::Adaptive);
    const uint32_t firstField = dispatches.back().surfaces.at(0).address;
    video.frameKind = EFrameKind::EvenFirstOddField;
    Blt();
    ASSERT_EQ(kernel.mediaBatches.size(), 1u);
    EXPECT_NE(dispatches.back().surfaces.at(0).address, firstField);
    EXPECT_EQ(context->GetRenderCount(), 2u);
    EXPECT_EQ(context->GetLastStatisticsId(), 1u);
}

TEST_P(HwContext, OnlyGeneration7StabilizesAndConvertsRates) {
    VpLayer second = Layer(NV12, ELayerKind::Reference, {}), first = second;
    first.reference = &second;
    Video().reference = &first;
    const auto expect = [this](std::vector<int> kernels) {
        return GetMediaDevice().GetGeneration() == 9 ? kernels : std::vector{kCompose};
    };
    request.stabilizationMode = 2;
    EXPECT_EQ(Blt(), expect({64, 69, 70, 65, kCompose}));
    request.stabilizationMode = 0;
    request.frameRate = SFrameRateRequest{0, 0, 0};
    Blt();
    request.frameRate->outputIndex = 1;
    EXPECT_EQ(Blt(), expect({104, 304, 102, 94, 101, 93, 100, 92, 99, 91, 95, kCompose}));
}

TEST_P(HwContext, LeavesThreadsToOthersWhileAVideoAloneIsOnTheScreen) {
    const auto countThreads = [this] {
        Blt();
        const sim::SMediaBatch& batch = kernel.mediaBatches.back();
        return (batch.Find("ConfigureComputeFrontEnd").at(0).words[2] >> 16) + 1;
    };
    Video();
    const uint32_t all = countThreads();
    request.target.isOverlay = true;
    EXPECT_EQ(countThreads(), GetParam() == sim::kGeneration6 ? 30 : all);
    request.layers[1] = Layer(A8R8G8B8, ELayerKind::SubStream, {0, 0, 8, 8});
    EXPECT_EQ(countThreads(), all);
}

TEST_P(HwContext, ReportsAFinishedBltOnce) {
    request.background = SBackground{};
    request.statusId = 7;
    EXPECT_EQ(Blt(), std::vector{kCompose});
    SRenderStatus entries[2];
    context->QueryRenderStatus(entries);
    EXPECT_EQ(entries[0].id, 7u);
    EXPECT_EQ(entries[0].state, SRenderStatus::EState::Done);
    EXPECT_EQ(entries[1].state, SRenderStatus::EState::NotSubmitted);
    context->QueryRenderStatus(entries);
    EXPECT_EQ(entries[0].state, SRenderStatus::EState::NotSubmitted);
}

TEST_P(HwContext, RefusesAKernelFileThatIsCutOrUnsigned) {
    std::vector<uint8_t> file = MakeKernelFile();
    if (GetMediaDevice().GetGeneration() == 8)
        file.pop_back();
    PutSystemFile(GetKernelFileName(GetMediaDevice().GetGeneration()), file);
    EXPECT_FALSE(MediaHwContext::Create(GetMediaDevice()));
}

TEST_P(HwContext, DenoisesAndEnhancesInEachHalfOfASplitScreen) {
    VpLayer& video = Video();
    video.names.frame.isTimed = true;
    video.denoise = SDenoiseOptions{.denoisesChroma = true, .strength = 60};
    video.enhancement = SEnhancementOptions{.controlsColours = true};
    request.splitScreen = {SSplitScreen::EPosition::Top, SSplitScreen::kColourControl};
    const std::vector<int> kernels[] = {{109, kCompose, 110, kCompose},
        {108, 109, kCompose, 108, 110, kCompose}, {kCompose, kCompose}};
    EXPECT_EQ(Blt(), kernels[GetMediaDevice().GetGeneration() - 8]);
    EXPECT_TRUE(context->GetResults().wasDenoised);
    EXPECT_FALSE(context->GetResults().wasEnhanced);
    EXPECT_EQ(dispatches.back().objects.size(), 8u * 2);
}

TEST_P(HwContext, SurvivesEachAllocationFailing) {
    Video().denoise.emplace();
    WithEachAllocationFailing([&] {
        if (const auto other = MediaHwContext::Create(GetMediaDevice()))
            other->Render(request);
    });
    request.layers[0]->denoise.reset();
    EXPECT_EQ(Blt(), std::vector{kCompose});
}

TEST_P(HwContext, DrawsEachViewFromItsHalfOfTheSource) {
    const auto origins = [this] {
        std::vector<std::pair<float, float>> all;
        for (const sim::SMediaDispatch& dispatch : dispatches) {
            MediaCompositorConstants constants;
            std::memcpy(&constants, dispatch.constants.data(), sizeof constants);
            const sim::SBoundSurface& plane = dispatch.surfaces.at(0);
            all.emplace_back(std::floor(constants.horizontalOrigins[0] * plane.width),
                std::floor(constants.verticalOrigins[0] * plane.height));
        }
        return all;
    };
    using Origins = decltype(origins());
    VpLayer& video = Video();
    video.sourceRect = {8, 16, 256, 128};
    video.views = {.isStereo = true, .layout = EViewLayout::TopAndBottom};
    Blt();
    EXPECT_EQ(origins(), (Origins{{8, 136}}));

    request.hasTwoViews = true;
    video.views.layout = EViewLayout::SideBySide;
    Blt();
    EXPECT_EQ(origins(), (Origins{{132, 16}, {4, 16}}));
    video.views.isFirstHalfFirstView = true;
    request.layers[1] = Layer(A8R8G8B8, ELayerKind::SubStream, {0, 0, 8, 8});
    request.layers[1]->views = {.isStereo = true, .layout = EViewLayout::OneView, .view = 1};
    Blt();
    EXPECT_EQ(origins(), (Origins{{4, 16}, {132, 16}}));
    EXPECT_FALSE(dispatches[0].surfaces.contains(3));
    EXPECT_TRUE(dispatches[1].surfaces.contains(3));
}

TEST_P(HwContext, MovesAnOddSourceAsItsFormatNeedsIt) {
    const struct {
        EMediaFormat format;
        int left, top;
    } kCases[] = {{NV12, 8, 16}, {YUY2, 8, 17}, {I420, 9, 16}, {IMC3, 9, 16}, {Planar411, 9, 17},
        {Planar422H, 9, 17}, {Planar422V, 9, 17}, {Planar444, 9, 17}, {A8R8G8B8, 9, 17}};
    for (const auto& [format, left, top] : kCases) {
        if (format >= Planar422H && format <= Planar411 && GetParam() == sim::kGeneration6)
            continue; // it has no layout for them
        VpLayer& video =
            request.layers[0].emplace(Layer(format, ELayerKind::Primary, {0, 0, 128, 64}));
        video.sourceRect = {9, 17, 137, 81};
        ASSERT_EQ(Blt(), std::vector{kCompose});
        const MediaCompositorConstants constants = Constants();
        const sim::SBoundSurface& plane = dispatches[0].surfaces.at(0);
        EXPECT_EQ(int(constants.horizontalOrigins[0] * plane.width), left) << int(format);
        EXPECT_EQ(int(constants.verticalOrigins[0] * plane.height), top) << int(format);
    }
}

TEST_P(HwContext, BindsTheOtherFieldOfALayerThatIsScaledByFields) {
    VpLayer& video = Video();
    const VpLayer other = video;
    video.frameKind = EFrameKind::EvenFirstEvenField;
    video.scalingMode = EScalingMode::Adaptive;
    video.isScaledByFields = true;
    video.otherField = &other;
    Blt();
    const auto &top = dispatches.at(0).surfaces.at(0), &bottom = dispatches[0].surfaces.at(27);
    EXPECT_EQ(top.height, 128u);
    EXPECT_EQ(top.words[0] >> 11 & 3, 2u);
    EXPECT_EQ(bottom.words[0] >> 11 & 3, 3u);
    EXPECT_EQ(context->GetResults().scalingMode, EScalingMode::Bilinear);
}

TEST_P(HwContext, ReducingKernelsFindChromaInAPlaneOfItsOwn) {
    VpLayer& video = Video();
    video.sourceRect = video.destinationRect = {0, 0, 64, 64};
    Blt();
    EXPECT_EQ(dispatches.at(0).surfaces.contains(1), GetParam() != sim::kGeneration7_5);
    video.sourceRect = {0, 0, 192, 192};
    Blt();
    EXPECT_TRUE(dispatches.at(0).surfaces.contains(1));
}

// In its own size, too, and then without a softer luma, whose sampler RGB layers share.
TEST_P(HwContext, WidensChromaWhereTheTargetHasMore) {
    constexpr uint32_t kLuma = 4, kChroma = 8, kScaler = 16, kFilters = 0x3F << 14;
    for (const EMediaFormat format : {NV12, IMC3, YUY2}) {
        for (const EMediaFormat target : {X8R8G8B8, YUY2, NV12}) {
            SCOPED_TRACE(testing::Message() << int(format) << " into " << int(target));
            const bool isWidened = target != (format == YUY2 ? YUY2 : NV12);
            const bool hasChromaSampler =
                format == IMC3 || (format == NV12 && GetParam() != sim::kGeneration7_5);
            request.target = Layer(target, ELayerKind::Target, {0, 0, 128, 64});
            VpLayer& video =
                request.layers[0].emplace(Layer(format, ELayerKind::Primary, {0, 0, 128, 64}));
            video.sourceRect = video.destinationRect;
            video.scalingMode = EScalingMode::Adaptive;
            Blt();
            const sim::SMediaDispatch& scaled = dispatches.at(0);
            AvsState table;
            std::memcpy(&table, &scaled.heap[scaled.samplers[kScaler + 1] & ~31u], sizeof table);
            EXPECT_EQ(table.phases[16].verticalChroma[3], isWidened ? 36 : 64);
            EXPECT_EQ(bool(scaled.samplers[kScaler] >> 31),
                !isWidened && format != IMC3 && GetParam() == sim::kGeneration6);

            video.scalingMode = EScalingMode::Bilinear;
            Blt();
            const auto filters = [&](uint32_t sampler) {
                const uint32_t word = dispatches.at(0).samplers[sampler];
                return !(word >> 31) && word & kFilters;
            };
            const bool isFiltered = isWidened && hasChromaSampler;
            EXPECT_FALSE(filters(kLuma));
            EXPECT_EQ(filters(kChroma), isFiltered);
            // The filter counts from the centre of a pixel.
            EXPECT_NEAR(Constants().horizontalOrigins[0] * 128, isFiltered ? 0.516 : 0.016, 0.001);
        }
    }
}

// The simulator refuses a surface or a block of state that reaches outside its allocation.
TEST_P(HwContext, DrawsWhateverItIsAsked) {
    constexpr EMediaFormat kFormats[] = {
        NV12, YUY2, X8R8G8B8, A8R8G8B8, UYVY, AYUV, YV12, IMC3, R5G6B5, AI44, P8, Planar422H};
    constexpr float kFloats[] = {0, 0.25f, 0.9f, 1, 60, -3, 1e30f, NAN};
    const uint32_t palette[16] = {};
    std::vector<VpLayer> pool;
    for (const EMediaFormat format : kFormats) {
        if (format == Planar422H && GetParam() == sim::kGeneration6)
            continue; // it has no layout for that
        pool.push_back(Layer(format, ELayerKind::SubStream, {}));
        pool.back().colours = {palette, EColourSpace::Bt601};
    }
    for (const uint32_t seed : GetSeeds(40)) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto often = [&] { return random() % 2 == 0; };
        const auto anyFloat = [&] { return kFloats[random() % std::size(kFloats)]; };
        const auto anyRect = [&](LONG first, LONG size) {
            const LONG x = first + random() % size, y = first + random() % size;
            return RECT{x, y, x + 1 + LONG(random() % (first + size - x)),
                y + 1 + LONG(random() % (first + size - y))};
        };
        request = {};
        request.target = pool[1 + random() % 5];
        request.target.destinationRect = anyRect(-8, 280);
        request.background = SBackground{uint32_t(random()), often()};
        request.stabilizationMode = random() % 8;
        request.splitScreen = {SSplitScreen::EPosition(random() % 8), uint32_t(random())};
        if (random() % 4 == 0)
            request.constriction = SSurfaceSize{uint32_t(random() % 300), uint32_t(random() % 300)};
        for (uint32_t count = random() % 18; count > 0; --count) {
            VpLayer& layer = request.layers[random() % 17].emplace(pool[random() % pool.size()]);
            layer.kind = random() % 4 ? ELayerKind::SubStream : ELayerKind::Primary;
            if (!IsRgb(layer.format))
                layer.colourSpace = EColourSpace(3 + random() % 4);
            layer.sourceRect = often() ? anyRect(0, 256) : RECT{0, 0, 256, 192};
            layer.destinationRect = often() ? anyRect(-100, 400) : RECT{-16, 0, 272, 162};
            layer.frameKind = EFrameKind(random() % 7);
            layer.scalingMode = random() % 4 ? EScalingMode::Bilinear : EScalingMode::Adaptive;
            layer.blend = {EBlendMode(random() % 4), anyFloat()};
            layer.sharpness = anyFloat();
            layer.stretch = SStretchOptions{anyFloat(), anyFloat(), anyFloat()};
            layer.deinterlace = SDeinterlaceOptions{often(), false, often()};
            layer.denoise = SDenoiseOptions{often(), often(), false, anyFloat()};
            layer.enhancement = SEnhancementOptions{false, often(), false, uint32_t(random() % 12)};
            if (random() % 4 == 0)
                layer.procAmp = MediaProcAmpParams{anyFloat(), anyFloat(), anyFloat(), anyFloat()};
        }
        Blt();
    }
}

class KernelContext : public HwContext {};
INSTANTIATE_TEST_SUITE_P(, KernelContext, testing::Values(sim::kGeneration6), NameOfGeneration);

TEST_P(KernelContext, FiltersAndComposesOnGeneration5_75) {
    Reopen(Dovr3D::kGeneration5_75);
    const VpLayer previous = Layer(NV12, ELayerKind::Reference, {});
    VpLayer& video = Video();
    video.names.frame.time = 400000;
    video.names.before.emplace();
    video.reference = &previous;
    video.frameKind = EFrameKind::EvenFirstEvenField;
    video.scalingMode = EScalingMode::Adaptive;
    video.deinterlace = SDeinterlaceOptions{.isAdaptive = true};
    video.denoise.emplace();
    ASSERT_EQ(Blt(), (std::vector{107, kCompose}));
    const sim::SMediaDispatch& run = dispatches[0];
    for (const uint32_t entry : {1, 4, 5, 6, 7, 10, 13, 20})
        EXPECT_EQ(run.surfaces.at(entry).isWritten, entry > 6) << entry;
    ASSERT_EQ(run.constants.size(), 128u);
    EXPECT_THAT(std::span(run.constants).subspan(8, 3), testing::ElementsAre(0, 1, 3));
    EXPECT_EQ(run.constants[27], 1);
    ASSERT_EQ(run.objects.size(), 16u * 64);
    EXPECT_THAT(run.objects[17], testing::ElementsAre(4 << 16 | 16, ~0u, 0, 0, 0, 0, 0, 0));
    EXPECT_EQ(dispatches[1].surfaces.at(0).address, run.surfaces.at(10).address);
    EXPECT_EQ(dispatches[1].objects.size(), 8u * 4);

    // It has no kernels for this layout, and none that measure.
    video.SetMemory(Layer(UYVY, ELayerKind::Primary, {}));
    EXPECT_EQ(Blt(), std::vector{kCompose});
    Video().denoise = SDenoiseOptions{.isAutomatic = true};
    EXPECT_EQ(Blt(), std::vector{kCompose});
}

TEST_P(KernelContext, StoresWhatTheDeinterlacerHasMeasured) {
    kernel.mediaRegisters = {{0x5000, 7}, {0x5030, 9}};
    Video().isSingleField = true;
    request.layers[0]->names.frame.time = 33;
    ASSERT_EQ(Blt(), (std::vector{301, kCompose}));
    const sim::SMediaBatch& batch = kernel.mediaBatches[1];
    ASSERT_EQ(batch.Find("SaveRegister").size(), 13u);
    uint32_t stored[15];
    std::memcpy(
        stored, batch.MemoryAt(batch.Find("SaveRegister")[0].words[2] - 8).data(), sizeof stored);
    EXPECT_THAT(stored, testing::ElementsAre(33, 0, 7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9));
}

TEST_P(KernelContext, KeepsAScratchSurfaceUntilAnotherSizeIsWanted) {
    MediaOsSurface first, second;
    ASSERT_EQ(context->GetScratchSurface(60, 32, first), S_OK);
    EXPECT_EQ(first.format, NV12);
    EXPECT_EQ(MediaHw_GetAlignedRowBytes(first, 3), 3u * 256);
    ASSERT_EQ(context->GetScratchSurface(60, 32, second), S_OK);
    EXPECT_EQ(second.GetAllocationHandle(), first.GetAllocationHandle());
    ASSERT_EQ(context->GetScratchSurface(60, 48, second), S_OK);
    EXPECT_EQ(second.height, 48u);
}

TEST_P(KernelContext, TellsOfFilmOnlyWhereTheAdapterDetectsIt) {
    for (const bool detects : {false, true}) {
        SetFlag(EAdapterFlag::FilmModeDetection, detects);
        Reopen(GetParam());
        SFilmModeResult result;
        EXPECT_EQ(context->GetFilmModeResult(result), detects ? S_OK : E_FAIL);
    }
}

TEST_P(KernelContext, LoadsOneTableOfKernelsFromAnyFile) {
    constexpr char kPath[] = R"(C:\Windows\system32\fenra600m.bin)";
    CKernelFileTable table;
    EXPECT_FALSE(table.LoadKernelTable(R"(C:\none.bin)", 439, 85));
    ASSERT_TRUE(table.LoadKernelTable(kPath, 439, 85));
    EXPECT_EQ(table.GetKernels()[7].code.size(), kComponentBytes);
    EXPECT_EQ(table.GetKernels()[7].code[0], 7);
    EXPECT_FALSE(table.LoadKernelTable(kPath, 439, 85));
}
