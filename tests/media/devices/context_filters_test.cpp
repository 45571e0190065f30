// The filter stages of a hardware context, and what they make of the GPU's measurements.
#include <numeric>

#include "media/vp/sub_device/noise_query.h"
#include "support/allocation_failures.h"
#include "support/media/context_test.h"
#include "support/media/telecine.h"

namespace Media {
namespace {

using enum EInterface;
using testing::ElementsAre;
using testing::ElementsAreArray;

template <class Value, size_t Count>
std::array<Value, Count> ConstantsOf(const sim::SMediaDispatch& dispatch) {
    std::array<Value, Count> values{};
    std::memcpy(
        &values, dispatch.constants.data(), std::min(sizeof values, dispatch.constants.size()));
    return values;
}

class ContextFilters : public ContextTest {
protected:
    void Interlace() {
        scene.format = ESampleFormat::EvenFieldFirst;
        scene.previous = Surface(FourCc("NV12"));
    }
    void SwitchEverythingOn() {
        SetFlag(EAdapterFlag::ChromaDenoise);
        SetFlag(EAdapterFlag::ImageStabilization);
        SetSwitch("Image Stabilization Mode", 2);
        for (const char* name :
            {"NoiseReductionEnabledAlways", "NoiseReductionEnableChroma", "EnableACE", "EnableTCC"})
            Set(name, 1);
    }
    // The level, and the two differences that the previous frame may have.
    std::array<uint32_t, 3> Strength() const {
        return {dndiWords[2] >> 24 & 63, dndiWords[1] >> 16 & 63, dndiWords[1] >> 24 & 63};
    }
    uint32_t Weave() const { return dndiWords[7] >> 8 & 3; }
};
ON_EACH_GENERATION(ContextFilters);

TEST_P(ContextFilters, DenoiseAsHardAsTheUserSays) {
    Set("NoiseReductionEnabledAlways", 1);
    Set("NoiseReductionAutoDetectEnabledAlways", 0);
    SetFloat("NoiseReductionFactor", 56);
    Open(VideoProcess);
    ASSERT_EQ(BltNextFrame(), S_OK);
    EXPECT_THAT(Strength(), ElementsAre(14, 0, 0));
    ASSERT_EQ(BltNextFrame(), S_OK);
    EXPECT_THAT(Strength(), ElementsAre(14, 7, 13));
    EXPECT_EQ(dndiWords[0] & 0xFFFF0FFF, 142u << 24 | 200 << 16 | 7 << 8 | 39);
    SetFloat("NoiseReductionFactor", 47);
    ASSERT_EQ(BltNextFrame(), S_OK);
    EXPECT_THAT(Strength(), ElementsAre(11, 0, 0));
}

TEST_P(ContextFilters, DenoiseAsHardAsTheMeasuredNoiseNeeds) {
    Set("NoiseReductionEnabledAlways", 1);
    Open(VideoProcess);
    // Decoders want whole macroblocks, within which the picture may end.
    scene.video.surface = Surface(FourCc("NV12"), 1920, 1088);
    scene.video.source = {0, 0, 1910, 1080};
    measured = {.noiseSum = 700, .noiseCount = 99};
    // The smoothed noise is 0, 350, 525 and 613.
    for (const std::array<uint32_t, 3> expected :
        {std::array{1u, 0u, 0u}, {4, 0, 0}, {5, 6, 12}, {6, 6, 12}}) {
        ASSERT_EQ(BltNextFrame(), S_OK);
        EXPECT_EQ(Strength(), expected) << scene.frame;
    }
    // A sum that has run over: the picture is shown as it came.
    measured->noiseSum = ~0u;
    ASSERT_EQ(BltNextFrame(), S_OK);
    ASSERT_EQ(BltNextFrame(), S_OK);
    EXPECT_EQ(kernel.mediaBatches.size(), 1u);
    // But only once.
    for (int count = 0; count < 2; ++count) {
        ASSERT_EQ(BltNextFrame(), S_OK);
        EXPECT_EQ(kernel.mediaBatches.size(), 2u + !HasEngine());
        EXPECT_EQ(Strength()[0], 6u);
    }
}

// They read a frame through one state, which can't tell of all planes of these.
TEST_P(ContextFilters, LeaveFramesAsTheyAreWhoseChromaTheyCannotFind) {
    Set("NoiseReductionEnabledAlways", 1);
    SetFlag(EAdapterFlag::ChromaRowsInOwnPitch, false);
    Open(VideoProcess);
    for (const auto& [format, height, isFiltered] :
        {std::tuple("YV12", 576, true), {"YV12", 540, false}, {"YVU9", 576, false}}) {
        D3DDDIFORMAT fourCc;
        std::memcpy(&fourCc, format, sizeof fourCc);
        scene.video.surface = Surface(fourCc, kWidth, height);
        ASSERT_EQ(BltNextFrame(), S_OK);
        EXPECT_EQ(kernel.mediaBatches.size(), isFiltered && !HasEngine() ? 3u : 1u) << format;
    }
}

TEST_P(ContextFilters, BendTheToneCurveByTheLastHistogram) {
    const auto curve = [this] {
        return std::array{enhancementWords[30], enhancementWords[33] & 0xFFFFFF,
            enhancementWords[36], enhancementWords[37]};
    };
    Set("EnableACE", 1);
    Open(HighDefinition);
    measured = {.darkest = 40, .brightest = 120};
    ASSERT_EQ(BltNextFrame(), S_OK);
    EXPECT_EQ(enhancementWords[29] & 3, 3u);
    EXPECT_THAT(curve(), ElementsAre(0xB57E4710, 0xB57E47, 0x04000400, 0x04000400));
    ASSERT_EQ(BltNextFrame(), S_OK);
    // 16, 40, 56 and 145 become 16, 35, 50 and 160; finer bins move two of the points by one.
    if (HasEngine())
        EXPECT_THAT(curve(), ElementsAre(0x90372810, 0x9F3223, 1024 << 16 | 811, 855 << 16 | 1254));
    else
        EXPECT_THAT(curve(), ElementsAre(0x91382810, 0xA03223, 960 << 16 | 811, 853 << 16 | 1266));
}

// Enhanced pictures are in YUY2, whatever they were made of.
TEST_P(ContextFilters, TellKernelsInWhichOrderTheyWriteWhatTheyHaveEnhanced) {
    constexpr uint32_t kOrderOfYuy2 = 3 << 16 | 1 << 8;
    if (HasEngine())
        GTEST_SKIP() << "it is told the format itself";
    Set("EnableTCC", 1);
    Open(VideoProcess);
    for (const D3DDDIFORMAT format : {FourCc("NV12"), FourCc("UYVY"), FourCc("YV12")}) {
        scene.video.surface = Surface(format, kWidth, 576);
        for (const bool denoises : {false, true}) {
            Set("NoiseReductionEnabledAlways", denoises);
            ASSERT_EQ(BltNextFrame(), S_OK);
            EXPECT_EQ(dispatches.at(0).surfaces.at(denoises ? 27 : 24).address, ShownAddress());
            EXPECT_EQ((ConstantsOf<uint32_t, 16>(dispatches[0]))[15], kOrderOfYuy2)
                << std::hex << format << ", denoised: " << denoises;
        }
    }
}

TEST_P(ContextFilters, WeaveTheCombedFramesOfAFilmAndLetGoForVideo) {
    Open(VideoProcess);
    Interlace();
    const auto play = [this](CTelecine& film) {
        std::copy_n(film.Next().begin(), measured->fields.size(), measured->fields.begin());
        const uint32_t runs = runCount;
        const std::array<uint32_t, 2> before = fieldOutputs;
        EXPECT_EQ(BltNextFrame(), S_OK);
        const uint32_t first = ShownAddress();
        scene.isSecondField = true;
        EXPECT_EQ(Blt(), S_OK);
        EXPECT_EQ(runCount, runs + 1);
        return std::array{first, ShownAddress(), before[1]};
    };
    CTelecine film({3, 2}, false), video({1}, false);
    while (scene.frame < 25)
        play(film);
    while (scene.frame < 35) {
        const bool wasCombed = film.IsCombed();
        const auto [first, second, older] = play(film);
        // Fields of two frames belong together where either is combed.
        EXPECT_EQ(Weave(), wasCombed || film.IsCombed() ? 1 : 2) << scene.frame;
        // The kernels show a film one field later.
        EXPECT_EQ(first, HasEngine() ? fieldOutputs[0] : older);
        EXPECT_EQ(second, fieldOutputs[HasEngine()]);
    }
    while (scene.frame < 60)
        play(video);
    const auto [first, second, older] = play(video);
    EXPECT_EQ(Weave(), 0u);
    EXPECT_THAT(fieldOutputs, ElementsAre(first, second));
}

TEST_P(ContextFilters, RunAgainInTheSamePlaceForAFrameThatStandsStill) {
    Set("NoiseReductionEnabledAlways", 1);
    Set("NoiseReductionAutoDetectEnabledAlways", 0);
    SetFloat("NoiseReductionFactor", 56);
    for (const EInterface interface : {VideoProcess, HighDefinition, SubDevice}) {
        scene = {};
        Open(interface);
        Interlace();
        ASSERT_EQ(BltNextFrame(), S_OK);
        ASSERT_EQ(BltNextFrame(), S_OK);
        const uint32_t runs = runCount, shown = ShownAddress();
        const uint32_t strength = Strength()[0];
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(runCount, runs + 1);
        EXPECT_EQ(Strength()[0], strength);
        EXPECT_EQ(ShownAddress(), shown);
        SetFloat("NoiseReductionFactor", 47);
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(Strength()[0], 11u);
        EXPECT_EQ(ShownAddress(), shown);
        SetFloat("NoiseReductionFactor", 56);

        // Of a frame that comes alone each field is shown by itself.
        scene.previous = nullptr;
        ASSERT_EQ(BltNextFrame(), S_OK);
        EXPECT_EQ(dispatches.back().surfaces.at(0).height, kHeight / 2u);
    }
}

TEST_P(ContextFilters, DeinterlaceForAnEncoderOnlyWhereItAsks) {
    using enum VpStreamFilters::EDeinterlace;
    Open(Variant);
    Interlace();
    for (const auto mode : {None, Bob, Advanced}) {
        filters.flags = uint32_t(mode) << 3;
        runCount = 0;
        ASSERT_EQ(BltNextFrame(), S_OK);
        EXPECT_EQ(runCount, mode == Advanced);
        EXPECT_EQ(dispatches.back().surfaces.at(0).height, kHeight / (mode == Bob ? 2u : 1u));
    }
    // Each field scaled by itself: nothing here can do that.
    filters.control = 1 << 30;
    EXPECT_EQ(BltNextFrame(), E_FAIL);
    filters.flags = 0;
    EXPECT_EQ(BltNextFrame(), S_OK);
}

// As without a context: a blt shows the field before its own, which is held against the one before.
TEST_P(ContextFilters, TellAnEncoderTheNoiseOfEachField) {
    constexpr uint32_t kOwnFields = 2, kTopWithOther = 3;
    Open(Variant);
    Interlace();
    filters.flags = 4 | 2 << 3; // wants statistics and the best deinterlacer
    for (uint32_t frame = 0; frame < 4; ++frame) {
        for (const uint32_t sum : {kOwnFields, kTopWithOther})
            measured->fields[sum] = (10 * frame + sum) * kWidth * kHeight;
        ASSERT_EQ(BltNextFrame(), S_OK);
        scene.isSecondField = true;
        ASSERT_EQ(Blt(), S_OK);
    }
    for (const auto& [blt, noise] : {std::pair(4, 10 + kOwnFields), {5, 20 + kTopWithOther}}) {
        VpNoiseQuery query = {uint32_t(blt), 0, 0, 0};
        ASSERT_EQ(Send(EVpFunction::QueryNoiseLevel, query), S_OK);
        EXPECT_EQ(query.lumaStrength, GetNoiseStrength(noise)) << blt;
    }
}

TEST_P(ContextFilters, GoOnWhenNoMeasurementsCome) {
    sim::StopClock(0);
    SwitchEverythingOn();
    Open(VideoProcess);
    Interlace();
    measured.reset();
    for (uint32_t frame = 1; frame <= 3; ++frame) {
        ASSERT_EQ(BltNextFrame(), S_OK);
        EXPECT_EQ(runCount, frame);
    }
}

TEST_P(ContextFilters, GiveUpOnAGpuThatStandsStill) {
    sim::StopClock(0);
    Set("EnableTCC", 1);
    Open(VideoProcess);
    Interlace();
    D3DDDIARG_VIDEOPROCESSBLT blt = MakeVideoProcessBlt();
    blt.NumSrcSurfaces = 1;
    kernel.execution = sim::EExecution::Lagging;
    kernel.lag = 1000;
    // A lock would make it move again.
    ASSERT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnVideoProcessBlt, &blt), S_OK);
    kernel.FailCallback(1, sim::ECallback::Lock, D3DERR_WASSTILLDRAWING, 1000);
    HRESULT result = S_OK;
    for (int count = 0; count < 20 && result >= 0; ++count)
        result = device->Call(&D3DDDI_DEVICEFUNCS::pfnVideoProcessBlt, &blt);
    EXPECT_EQ(result, E_FAIL);
    kernel.StopFailingCallbacks();
    EXPECT_EQ(BltNextFrame(), S_OK);
    EXPECT_EQ(kernel.mediaBatches.size(), 2u + !HasEngine());
}

TEST_P(ContextFilters, LeaveTheStatusSlotsToThoseThatMeasure) {
    Open(HighDefinition);
    const HANDLE measuring = processor;
    std::vector<HANDLE> others;
    for (int count = 0; count < 3; ++count) {
        D3DDDIARG_CREATEVIDEOPROCESSOR arguments = {&kVideoProcessorGuid, nullptr};
        ASSERT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnCreateVideoProcessor, &arguments), S_OK);
        others.push_back(processor = arguments.hVideoProcessor);
        EXPECT_EQ(Blt(), S_OK);
    }
    processor = measuring;
    Set("NoiseReductionEnabledAlways", 1);
    EXPECT_EQ(Blt(), S_OK);
    EXPECT_EQ(runCount, 1u);
    for (const HANDLE other : others)
        device->Call(&D3DDDI_DEVICEFUNCS::pfnDestroyVideoProcessor, other);
}

TEST_P(ContextFilters, AllocateNothingOnceTheyRun) {
    SwitchEverythingOn();
    Open(VideoProcess);
    Interlace();
    ASSERT_EQ(BltNextFrame(), S_OK);
    const uint32_t allocations = kernel.Calls(sim::ECallback::Allocate);
    for (int count = 0; count < 12; ++count) {
        ASSERT_EQ(BltNextFrame(), S_OK);
        scene.isSecondField = true;
        ASSERT_EQ(Blt(), S_OK);
    }
    EXPECT_EQ(kernel.Calls(sim::ECallback::Allocate), allocations);
}

// A watch that stayed armed would keep its key, its event and its wait.
TEST_P(ContextFilters, LeaveNothingBehindWhateverFails) {
    SwitchEverythingOn();
    Open(VideoProcess);
    Interlace();
    CloseProcessor();
    const size_t handles = sim::CountOpenHandles();
    const size_t objects = kernel.CountOpenObjects();
    const auto live = [&] {
        if (OpenProcessor(VideoProcess, ERenderer::Context) >= 0) {
            BltNextFrame();
            EXPECT_TRUE(BltNextFrame() < 0 || Kernels().back() == kCompose);
        }
        CloseProcessor();
        EXPECT_EQ(sim::CountOpenHandles(), handles);
        EXPECT_EQ(kernel.CountOpenObjects(), objects);
    };
    EXPECT_GT(WithEachAllocationFailing(live), 20u);
    for (const sim::ECallback kind :
        {sim::ECallback::Allocate, sim::ECallback::Lock, sim::ECallback::Render}) {
        for (uint32_t number = 1; number == 1 || kernel.StopFailingCallbacks(); ++number) {
            kernel.FailCallback(number, kind);
            live();
        }
    }
}

class EngineFilters : public ContextFilters {};
INSTANTIATE_TEST_SUITE_P(, EngineFilters, testing::Values(sim::kGeneration7_5), NameOfGeneration);

TEST_P(EngineFilters, DenoiseChromaByItsOwnNoise) {
    Set("NoiseReductionEnabledAlways", 1);
    Set("NoiseReductionEnableChroma", 1);
    Open(VideoProcess);
    measured = {.noiseSum = 600, .noiseCount = 99};
    // The smoothed noise is 0, 300 and 450.
    for (const uint32_t expected :
        {1 << 12, 128 << 16 | 1 << 12 | 12 << 6 | 6, 144 << 16 | 1 << 12 | 14 << 6 | 8}) {
        ASSERT_EQ(BltNextFrame(), S_OK);
        EXPECT_EQ(dndiWords[8], expected);
        EXPECT_EQ(dndiWords[7] >> 23, expected >> 16 ? 32u : 0u);
    }
}

TEST_P(EngineFilters, HaveAnOutputWhereTheyOnlyDenoise) {
    Set("NoiseReductionEnabledAlways", 1);
    Open(VideoProcess);
    ASSERT_EQ(BltNextFrame(), S_OK);
    EXPECT_NE(fieldOutputs[1], 0u);
    EXPECT_NE(fieldOutputs[1], ShownAddress());
}

// Its unit has no tables here.
TEST_P(EngineFilters, CompressNoGamut) {
    SetFlag(EAdapterFlag::GamutCompression);
    Set("GCompMode", 2);
    Open(HighDefinition);
    SetStreamState(0, DXVAHD_STREAM_STATE_INPUT_COLOR_SPACE, UINT{DXVAHD_COLOR_SPACE::XvYcc});
    for (const bool enhances : {false, true}) {
        Set("EnableACE", enhances);
        const auto* surface = scene.video.surface;
        ASSERT_EQ(BltStreams({{TRUE, 0, 0, 0, 0, nullptr, {surface->handle, 0}, nullptr}}), S_OK);
        ASSERT_EQ(runCount, enhances);
    }
    EXPECT_EQ(kernel.mediaBatches.at(0).Find("BindVeboxTables").at(0).words[1],
        V6HDL::BindVeboxTables::kEnhance | V6HDL::BindVeboxTables::kNoReference);
}

TEST_P(EngineFilters, LeaveTheirTablesToKernelsWhereThatIsSwitchedOn) {
    SetSwitch("VEBOX Kernel Update", 5);
    Set("NoiseReductionEnabledAlways", 1);
    Open(VideoProcess);
    for (const uint32_t isFirst : {1, 0}) {
        ASSERT_EQ(BltNextFrame(), S_OK);
        ASSERT_THAT(Kernels(), ElementsAre(46, 433, kCompose));
        const sim::SMediaDispatch &copy = dispatches[0], &amend = dispatches[1];
        const uint32_t tables = kernel.mediaBatches[2].Find("BindVeboxTables").at(0).words[2];
        EXPECT_EQ(copy.surfaces.at(1).address, tables);
        EXPECT_EQ(copy.surfaces.at(1).height * copy.surfaces.at(1).pitch, 4u * 4096);
        EXPECT_EQ(copy.surfaces.at(0).memory[4], 32);
        ASSERT_EQ(copy.objects.size(), 11u);
        EXPECT_THAT(copy.objects[1], ElementsAre(24 << 16 | 24));
        EXPECT_THAT(copy.objects[10], ElementsAre(240 << 16 | 16));
        EXPECT_EQ(amend.surfaces.at(2).address, tables);
        EXPECT_THAT((ConstantsOf<uint32_t, 3>(amend)), ElementsAre(2048, 3200, isFirst));
    }
}

class ExtraFilters : public ContextFilters {};
INSTANTIATE_TEST_SUITE_P(, ExtraFilters, testing::Values(sim::kGeneration7), NameOfGeneration);

TEST_P(ExtraFilters, DenoiseLumaAndChromaByTheNoiseOfTheirBlocks) {
    SetFlag(EAdapterFlag::ChromaDenoise);
    Set("NoiseReductionEnabledAlways", 1);
    Set("NoiseReductionEnableChroma", 1);
    kernel.onMediaBatch = [before = kernel.onMediaBatch](const sim::SMediaBatch& batch) {
        before(batch);
        // Every other block has measured nothing.
        constexpr uint8_t kBlocks[] = {4, 3, 255, 255};
        for (const sim::SMediaDispatch& run : batch.dispatches) {
            if (!run.surfaces.contains(35))
                continue;
            for (uint32_t index = 0; uint8_t & byte : run.surfaces.at(35).memory)
                byte = kBlocks[index++ % 4];
        }
    };
    Open(VideoProcess);
    ASSERT_EQ(BltNextFrame(), S_OK);
    ASSERT_THAT(Kernels(), ElementsAre(108, 110, kCompose));
    EXPECT_THAT((ConstantsOf<uint32_t, 4>(dispatches[0])),
        ElementsAre(0x01011414, 0xC0C08080, 0x00000808, 0));
    EXPECT_EQ(dispatches[0].objects.size(), 4u * 2);
    const uint32_t denoised = dispatches[0].surfaces.at(24).address;
    EXPECT_EQ(dispatches[1].surfaces.at(3).address, denoised);

    // Sixteen blocks: luma has 376 and chroma 282.
    ASSERT_EQ(BltNextFrame(), S_OK);
    EXPECT_THAT((ConstantsOf<uint32_t, 4>(dispatches[0])),
        ElementsAre(0x01011414, 0xC0C08080, 0x80900808, 0x06080C0E));
    EXPECT_EQ(dispatches[0].surfaces.at(0).address, denoised);
    // A frame that stands still is denoised again, in the same place.
    const uint32_t shown = dispatches[0].surfaces.at(24).address;
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(dispatches[0].surfaces.at(24).address, shown);
    EXPECT_EQ(dispatches[0].surfaces.at(0).address, denoised);
}

TEST_P(ExtraFilters, ShareTheDeinterlacersBlocksBetweenTheSlices) {
    SetFlag(EAdapterFlag::DeinterlaceWalker);
    for (const bool isHalf : {false, true}) {
        CloseProcessor();
        SetFlag(EAdapterFlag::FullConfiguration, !isHalf);
        SetFlag(EAdapterFlag::HalfConfiguration, isHalf);
        MediaTest::Open();
        scene = {};
        Open(VideoProcess);
        scene.format = ESampleFormat::EvenFieldFirst;
        scene.video.surface = Surface(FourCc("NV12"), 48, 12);
        scene.previous = Surface(FourCc("NV12"), 48, 12);
        ASSERT_EQ(Blt(), S_OK);
        std::vector<uint32_t> slices;
        for (const std::vector<uint32_t>& head : dispatches.at(0).objectHeads)
            slices.push_back(head[2] >> 17 & 3);
        EXPECT_EQ(slices,
            isHalf ? std::vector(9, 1u) : (std::vector{1u, 2u, 1u, 2u, 1u, 2u, 1u, 1u, 1u}));
        EXPECT_EQ(dndiWords[0] >> 12 & 7, isHalf ? 0u : 5u);
        // The sampler walks over three columns.
        EXPECT_EQ(dndiWords[7] & 0xFF840000, 2u << 23 | 1 << 18);
    }
}

TEST_P(ExtraFilters, StabilizeOverMoreAndMoreFrames) {
    SetFlag(EAdapterFlag::ImageStabilization);
    SetSwitch("Image Stabilization Mode", 2);
    Open(VideoProcess);
    scene.video.surface = Surface(FourCc("YUY2"), 256, 128);
    uint32_t shrunk = 0;
    for (uint32_t frame = 0; frame < 7; ++frame) {
        ASSERT_EQ(BltNextFrame(), S_OK);
        ASSERT_THAT(Kernels(), ElementsAre(63, 69, 70, 67, kCompose));
        EXPECT_THAT((ConstantsOf<float, 2>(dispatches[0])), ElementsAre(4.0f / 256, 4.0f / 128));

        const auto weights = ConstantsOf<float, 8>(dispatches[1]);
        const uint32_t count = frame ? std::min(frame, 5u) + 2 : 0;
        EXPECT_EQ(7 - std::ranges::count(weights, 0), count);
        EXPECT_NEAR(std::accumulate(&weights[0], &weights[7], 0.0) * weights[7], frame > 0, 0.001);
        EXPECT_EQ((ConstantsOf<uint32_t, 10>(dispatches[1]))[9], 0x00040004u);

        const uint32_t before = std::exchange(shrunk, dispatches[0].surfaces.at(24).address);
        EXPECT_EQ(dispatches[2].surfaces.at(1).address, frame ? before : shrunk);
        EXPECT_NE(shrunk, before);
        EXPECT_THAT((ConstantsOf<uint32_t, 4>(dispatches[3])),
            ElementsAre(std::bit_cast<uint32_t>(240.0f / 65536),
                std::bit_cast<uint32_t>(112.0f / 16384), 0x80008, 128 << 16 | 256));
        EXPECT_EQ(ShownAddress(), dispatches[3].surfaces.at(24).address);
    }
}

TEST_P(ExtraFilters, MakeFiveFramesOfTwo) {
    SetFlag(EAdapterFlag::FrameRateConversion);
    Open(HighDefinition);
    SetStreamState(0, DXVAHD_STREAM_STATE_OUTPUT_RATE,
        DXVAHD_STREAM_STATE_OUTPUT_RATE_DATA{FALSE, 2, {60, 24}});
    // Whole frames are converted, whatever is shown of them.
    SetStreamState(0, DXVAHD_STREAM_STATE_SOURCE_RECT,
        DXVAHD_STREAM_STATE_SOURCE_RECT_DATA{TRUE, {0, 32, 256, 224}});
    sim::SResource* surfaces[6];
    DXVAHDDDI_SURFACE film[6];
    for (int frame = 0; frame < 6; ++frame) {
        surfaces[frame] = Surface(FourCc("NV12"), 256, 256);
        film[frame] = {surfaces[frame]->handle, 0};
    }
    const auto show = [&](UINT frame, UINT index) {
        EXPECT_EQ(
            BltStreams({{TRUE, index, frame, 0, 3, nullptr, film[frame], film + frame + 1}}), S_OK);
    };

    // The first two frames are only taken in.
    show(0, 0);
    ASSERT_THAT(Kernels(),
        ElementsAreArray({104, 304, 104, 304, 102, 94, 101, 93, 100, 92, 99, 91, kCompose}));
    EXPECT_EQ(ShownAddress(), dispatches[0].surfaces.at(2).address);
    // A search may take any of the four sets of costs.
    for (uint32_t set = 0; set < 4; ++set)
        EXPECT_EQ(dispatches[4].samplers[18 + 4 * set], 0x18110800u);
    std::vector copies = {
        dispatches[0].surfaces.at(32).address, dispatches[2].surfaces.at(32).address};
    for (const auto& [index, positions] :
        {std::pair(1, std::array{0.4f, 0.8f}), {3, {0.2f, 0.6f}}}) {
        show(0, index);
        const sim::SMediaDispatch blend = dispatches.at(10);
        EXPECT_THAT((ConstantsOf<float, 6>(blend)),
            ElementsAre(positions[0], positions[1], 0, 0, 1.0f / 256, 1.0f / 256));
        EXPECT_EQ(blend.samplers[0] >> 14 & 0x3F, 0u); // no filter
        EXPECT_EQ(blend.surfaces.at(16).address, copies[index / 2]);
        EXPECT_EQ(blend.surfaces.at(14).address, copies[index / 2 + 1]);
        EXPECT_EQ(ShownAddress(), blend.surfaces.at(19).address);
        copies.push_back(dispatches[0].surfaces.at(32).address);
        show(0, index + 1);
        EXPECT_EQ(dispatches.size(), 1u);
        EXPECT_EQ(ShownAddress(), blend.surfaces.at(22).address);
    }
    show(2, 0);
    EXPECT_EQ(dispatches.size(), 1u);
    EXPECT_EQ(ShownAddress(), copies[2]);

    // After a seek nothing of the old film is shown, wherever in the round it lands.
    uint32_t decoded = 0;
    for (const UINT index : {0, 1, 2, 3, 4}) {
        device->Lock(surfaces[1]);
        device->Unlock(surfaces[1]);
        show(1, index);
        EXPECT_EQ(dispatches.size(), index ? 1u : 13u);
        decoded = index ? decoded : dispatches[0].surfaces.at(2).address;
        EXPECT_EQ(ShownAddress(), decoded) << index;
    }
}

TEST_P(ExtraFilters, DeinterlaceWhatTheyCannotConvert) {
    SetFlag(EAdapterFlag::FrameRateConversion);
    Open(HighDefinition);
    SetStreamState(0, DXVAHD_STREAM_STATE_OUTPUT_RATE,
        DXVAHD_STREAM_STATE_OUTPUT_RATE_DATA{FALSE, 2, {60, 30}});
    Interlace();
    ASSERT_EQ(BltNextFrame(), S_OK);
    EXPECT_THAT(Kernels(), ElementsAre(301, kCompose));
}

} // namespace
} // namespace Media
