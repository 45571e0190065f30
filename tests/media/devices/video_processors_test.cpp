// What only the video-process device has, and what only DXVA-HD has.
#include "driver/open_adapter.h"
#include "media/hw/common/hw_caps.h"
#include "media/hw/common/sampler_state.h"
#include "media/os/dxva_registry.h"
#include "media/os/media_escapes.h"
#include "services/adapter_flag.h"
#include "support/media/kernel_file.h"
#include "support/media/video_test.h"

namespace Media {
namespace {

using enum ERenderer;
using testing::ElementsAre;
using Funcs = D3DDDI_DEVICEFUNCS;

class VideoProcessors : public VideoTest {
protected:
    VideoProcessors() {
        kernel.answerEscape = [this](std::span<uint8_t> data) {
            MediaEscapePacket packet(EMediaEscape::StatusSlot);
            std::memcpy(&packet, data.data(), std::min(data.size(), sizeof packet));
            if (packet.function == EMediaEscape::RenderMode)
                told.push_back(packet.xvyccMatrix);
            if (packet.function == EMediaEscape::DisplayGamut) {
                packet.gamutMode = gamutMode;
                std::ranges::copy(
                    std::array{696, 328, 271, 707, 154, 61, 320, 337}, packet.gamutValues);
                std::memcpy(data.data(), &packet, sizeof packet);
            }
            if (packet.function != EMediaEscape::DecodeState)
                return S_OK;
            told.push_back(packet.isStarted);
            return notificationResult;
        };
    }
    ~VideoProcessors() override {
        CloseProcessor();
        kernel.answerEscape = nullptr;
    }

    HRESULT Send(const D3DDDIARG_VIDEOPROCESSBLT& blt) {
        return Record([&] { return device->Call(&Funcs::pfnVideoProcessBlt, &blt); });
    }
    HRESULT BltFormats(std::initializer_list<D3DDDIFORMAT> formats) {
        std::vector<DXVAHDDDI_STREAM_DATA> streams;
        for (const D3DDDIFORMAT format : formats)
            streams.push_back({TRUE, 0, 0, 0, 0, nullptr, {Surface(format)->handle, 0}, nullptr});
        return BltStreams(streams);
    }

    std::vector<uint32_t> told;
    HRESULT notificationResult = S_OK;
    uint32_t gamutMode = 0;
};
ON_EACH_GENERATION(VideoProcessors);

TEST_P(VideoProcessors, ADeviceTellsOfItsLifeAndIsNotMadeOnARemovedAdapter) {
    SetFlag(EAdapterFlag::MediaStateNotification);
    ASSERT_EQ(OpenProcessor(EInterface::VideoProcess, Context), S_OK);
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(Reported("DXVA VPP Mode"), 1u);
    CloseProcessor();
    EXPECT_THAT(told, ElementsAre(1, 0));
    notificationResult = D3DERR_DEVICEREMOVED;
    EXPECT_EQ(OpenProcessor(EInterface::VideoProcess, Context), D3DERR_DEVICEREMOVED);
    EXPECT_FALSE(processor);
}

TEST_P(VideoProcessors, ADeviceRefusesBltsThatMakeNoSense) {
    ASSERT_EQ(OpenProcessor(EInterface::VideoProcess, Context), S_OK);
    scene.subStreams.assign(17, {Surface(FourCc("AYUV"))});
    const D3DDDIARG_VIDEOPROCESSBLT whole = MakeVideoProcessBlt();
    // Too many sub-streams, no samples, no video.
    for (const auto& [first, count] : {std::pair(0, 18), std::pair(0, 0), std::pair(1, 2)}) {
        D3DDDIARG_VIDEOPROCESSBLT blt = whole;
        blt.pSrcSurfaces += first;
        blt.NumSrcSurfaces = count;
        EXPECT_EQ(Send(blt), E_INVALIDARG);
        EXPECT_TRUE(kernel.mediaBatches.empty());
    }
    scene.subStreams.pop_back();
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(dispatches.size(), 3u);

    const D3DDDIARG_VIDEOPROCESSBLT last = MakeVideoProcessBlt();
    device->Destroy(scene.target);
    EXPECT_EQ(Send(last), E_INVALIDARG);
}

TEST_P(VideoProcessors, ADeviceTakesTheBltsOwnFiltersAndConstriction) {
    ASSERT_EQ(OpenProcessor(EInterface::VideoProcess, Context), S_OK);
    D3DDDIARG_VIDEOPROCESSBLT blt = MakeVideoProcessBlt();
    blt.ProcAmpValues = {{0x0CCC}, {0x10100}, {-0x0CCC}, {0xFF00}}; // next to nothing
    ASSERT_EQ(Send(blt), S_OK);
    EXPECT_EQ(Constants().coefficients, CscCoefficients{});
    EXPECT_FALSE(Constants().firstLayerControl & MediaCompositorConstants::kSharpens);

    blt.ProcAmpValues = {{0}, {0x8000}, {0}, {0x10000}};
    blt.DetailFilterLuma.Level = {20 << 16};
    blt.NoiseFilterLuma.Level = {1 << 16};
    ASSERT_EQ(Send(blt), S_OK);
    EXPECT_EQ(kernel.mediaBatches.size(), GetParam() == sim::kGeneration7_5 ? 2u : 3u);
    EXPECT_EQ(Constants().coefficients[0], 75);
    EXPECT_TRUE(Constants().firstLayerControl & MediaCompositorConstants::kSharpens);

    blt = MakeVideoProcessBlt();
    blt.ConstrictionSize = {32, 1000};
    ASSERT_EQ(Send(blt), S_OK);
    ASSERT_EQ(dispatches.size(), 2u);
    EXPECT_EQ(dispatches[0].objects.size(), 2u * 4);

    // What the target shows of an enlarged picture is no larger than this.
    scene.video = {Surface(FourCc("NV12"), 2 * kWidth, 2 * kHeight),
        {-kWidth, -kHeight, 2 * kWidth, 2 * kHeight}, {0, 0, 2 * kWidth, 2 * kHeight}};
    blt = MakeVideoProcessBlt();
    blt.ConstrictionSize = {kWidth, kHeight - 1};
    ASSERT_EQ(Send(blt), S_OK);
    EXPECT_EQ(dispatches.size(), 2u);
    ++blt.ConstrictionSize.cy;
    ASSERT_EQ(Send(blt), S_OK);
    EXPECT_EQ(dispatches.size(), 1u);
}

TEST_P(VideoProcessors, ADemonstrationSplitsTheScreenUntilItIsOnceOff) {
    ASSERT_EQ(OpenProcessor(EInterface::VideoProcess, Context), S_OK);
    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "Split-Screen Demo Parameters", 0xFF);
    for (const auto& [position, halves] : {std::pair(1, 2u), std::pair(5, 1u), std::pair(1, 1u)}) {
        sim::SetRegistryValue(
            HKEY_CURRENT_USER, kUserKeyPath, "Split-Screen Demo Position", position);
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(dispatches.size(), halves);
    }
}

TEST_P(VideoProcessors, OnlyADisplayWithPrimariesOfItsOwnGetsItsGamutCorrected) {
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kMachineKeyPath, "Gamut Correction", 1);
    OpenAs(kGeneration4);
    std::vector<std::vector<uint8_t>> constants;
    for (const uint32_t mode : {0, 4, 255}) {
        gamutMode = mode;
        ASSERT_EQ(OpenProcessor(EInterface::VideoProcess, Own), S_OK);
        ASSERT_EQ(Blt(), S_OK);
        constants.push_back(dispatches.at(0).constants);
    }
    EXPECT_EQ(constants[1], constants[0]);
    EXPECT_NE(constants[2], constants[0]);
}

TEST_P(VideoProcessors, HdStateIsCheckedAndTheDisplayToldOfExtendedGamut) {
    ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, Own), S_OK);
    const auto setRate = [&](UINT from) {
        return SetStreamState(0, DXVAHD_STREAM_STATE_OUTPUT_RATE,
            DXVAHD_STREAM_STATE_OUTPUT_RATE_DATA{FALSE, 2, {60, from}});
    };
    EXPECT_EQ(setRate(25), E_INVALIDARG);
    EXPECT_EQ(setRate(24), S_OK);
    EXPECT_EQ(SetStreamState(0, DXVAHD_STREAM_STATE_D3DFORMAT, UINT{}), E_INVALIDARG);
    EXPECT_EQ(SetStreamState(8, DXVAHD_STREAM_STATE_FRAME_FORMAT, UINT{}), E_INVALIDARG);
    EXPECT_EQ(SetStreamState(0, DXVAHD_STREAM_STATE_SOURCE_RECT, RECT{}), E_INVALIDARG);
    EXPECT_EQ(SetBltState(DXVAHD_BLT_STATE_ALPHA_FILL, DXVAHD_BLT_STATE_ALPHA_FILL_DATA{1, 8}),
        E_INVALIDARG);
    const UINT palette[256] = {};
    EXPECT_EQ(SetStreamState(7, DXVAHD_STREAM_STATE_PALETTE,
                  DXVAHD_STREAM_STATE_PALETTE_DATA{0x40000001, palette}),
        S_OK);

    DXVAHD_PRIVATE_STATE answer{};
    for (const UINT stream : {5, 6}) {
        EXPECT_EQ(SetStreamState(stream, DXVAHD_STREAM_STATE_PRIVATE,
                      DXVAHD_PRIVATE_STATE{kJpegGuid, stream, nullptr}),
            E_FAIL);
        D3DDDIARG_GETVIDEOPROCESSSTREAMSTATEPRIVATE get = {processor, stream, &answer};
        EXPECT_EQ(device->Call(&Funcs::pfnGetVideoProcessStreamStatePrivate, &get),
            stream < 6 ? S_OK : E_INVALIDARG);
    }
    EXPECT_EQ(answer.DataSize, 5u);

    for (const UINT space : {0x4, 0x8, 0x9, 0xC, 0x4, 0xC})
        EXPECT_EQ(SetBltState(DXVAHD_BLT_STATE_OUTPUT_COLOR_SPACE, space), S_OK);
    CloseProcessor();
    EXPECT_THAT(told, ElementsAre(1, 2, 0, 2, 0));
}

TEST_P(VideoProcessors, HdStreamsThatDoNotFitTakeAPassOverWhatIsDrawn) {
    constexpr D3DDDIFORMAT kVideo = FourCc("NV12");
    ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, Own), S_OK);
    SetStreamState(2, DXVAHD_STREAM_STATE_DESTINATION_RECT,
        DXVAHD_STREAM_STATE_DESTINATION_RECT_DATA{TRUE, {0, 0, 16, 16}});
    ASSERT_EQ(BltFormats({kVideo, kVideo, kVideo}), S_OK);
    ASSERT_EQ(dispatches.size(), 2u);
    EXPECT_EQ(dispatches[1].surfaces.at(0).address, dispatches[0].surfaces.at(24).address);
    EXPECT_TRUE(dispatches[1].surfaces.contains(4));

    // The first is the background, and so not scaled as the video is.
    ASSERT_EQ(BltFormats({D3DDDIFMT_X8R8G8B8, kVideo, D3DDDIFMT_A8R8G8B8, D3DDDIFMT_P8,
                  D3DDDIFMT_A8R8G8B8}),
        S_OK);
    ASSERT_EQ(dispatches.size(), 1u);
    EXPECT_FALSE(dispatches[0].surfaces.at(0).isMediaForm);
    EXPECT_TRUE(dispatches[0].surfaces.at(3).isMediaForm);
    EXPECT_TRUE(dispatches[0].surfaces.contains(12));

    EXPECT_EQ(BltFormats({}), E_FAIL);
    EXPECT_EQ(BltFormats({kVideo, kVideo, kVideo, kVideo, kVideo, kVideo, kVideo, kVideo}), E_FAIL);
    EXPECT_TRUE(kernel.mediaBatches.empty());
}

TEST_P(VideoProcessors, HdDrawsAllStreamsOnceWithAContext) {
    constexpr D3DDDIFORMAT kVideo = FourCc("NV12");
    ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, Context), S_OK);
    Set("NoiseReductionEnabledAlways", 1);
    for (int blt = 0; blt < 4; ++blt)
        ASSERT_EQ(BltFormats({kVideo, kVideo, kVideo, kVideo, kVideo, kVideo}), S_OK);
    EXPECT_EQ(kernel.mediaBatches.size(), GetParam() == sim::kGeneration7_5 ? 2u : 3u);
    EXPECT_TRUE(dispatches.back().surfaces.contains(15));
}

TEST_P(VideoProcessors, HdChromaIsReadWhereItLiesAndInItsOwnPitch) {
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, renderer), S_OK);
        for (const D3DDDIFORMAT format : {FourCc("YV12"), FourCc("I420")}) {
            ASSERT_EQ(BltFormats({format}), S_OK);
            const auto& surfaces = dispatches.at(0).surfaces;
            for (const uint32_t entry : {1, 2})
                EXPECT_EQ(surfaces.at(entry).pitch, surfaces.at(0).pitch / 2);
        }
        // The second plane lies to the right of the first, in tiles of its own.
        scene.video.surface = Surface(FourCc("IMC4"), 2 * kWidth);
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(
            dispatches[0].surfaces.at(2).address, dispatches[0].surfaces.at(1).address + 4096);
    }
}

TEST_P(VideoProcessors, ALaterHdPassReadsTheTargetInTheYuvThatWasWritten) {
    constexpr D3DDDIFORMAT kVideo = FourCc("NV12");
    constexpr UINT kBt601 = 0, kBt709 = DXVAHD_COLOR_SPACE::Matrix709;
    ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, Own), S_OK);
    scene.target = Surface(FourCc("YUY2"));
    SetStreamState(2, DXVAHD_STREAM_STATE_DESTINATION_RECT,
        DXVAHD_STREAM_STATE_DESTINATION_RECT_DATA{TRUE, {0, 0, 16, 16}});
    // Both passes write the first video's. The second adds a stream in BT.601, which must be
    // converted where that is another.
    for (const auto& [video, output] : {std::pair(kBt601, kBt709), std::pair(kBt709, kBt601)}) {
        SetStreamState(0, DXVAHD_STREAM_STATE_INPUT_COLOR_SPACE, video);
        SetBltState(DXVAHD_BLT_STATE_OUTPUT_COLOR_SPACE, output);
        ASSERT_EQ(BltFormats({kVideo, kVideo, kVideo}), S_OK);
        ASSERT_EQ(dispatches.size(), 2u);
        EXPECT_EQ(std::ranges::count(Components(), Component::kConvert + 1), video == kBt709);
        EXPECT_EQ(dispatches[1].surfaces.at(24).width, kWidth / 2u);
    }
}

TEST_P(VideoProcessors, ALaterHdPassLeavesWhatIsDrawnWhereItIs) {
    ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, Own), S_OK);
    scene.target = Surface(FourCc("YUY2"));
    scene.rect.left = 3;
    scene.subStreams.assign(4, {Surface(D3DDDIFMT_A8R8G8B8)});
    ASSERT_EQ(Blt(), S_OK);
    ASSERT_GT(dispatches.size(), 1u);
    EXPECT_NEAR(Constants().horizontalOrigins[0] * kWidth, 0.516, 0.001);
}

// Generation 7.5 counts in bytes, also in the kernel file that it shares with 7.
TEST_P(VideoProcessors, ACompositionJumpsToWhatItCalls) {
    constexpr MediaKernelLinkEntry kCall[] = {
        {Component::kSetUp, 3, 0}, {200, 3, MediaKernelLinkEntry::kExport | 16}};
    const std::vector<uint8_t> file = MakeKernelFile(kCall);
    PutSystemFile("fenra600m.bin", file);
    PutSystemFile("fenra700m.bin", Sign(file));
    ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, Own), S_OK);
    ASSERT_EQ(Blt(), S_OK);
    uint32_t distance;
    std::memcpy(&distance, &dispatches[0].kernel.at(12), sizeof distance);
    const uint32_t unit = GetParam() == sim::kGeneration7_5 ? 1 : 8;
    EXPECT_EQ(distance * unit, Components().size() * kComponentBytes);
}

TEST_P(VideoProcessors, ACompositionIsTaggedWithTheLayersThatItWasGiven) {
    const auto getTag = [&] { return kernel.mediaBatches.back().header.at(3) & 0xFFFF; };
    ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, Own), S_OK);
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(getTag(), 0x5003u);

    // A fill is no background of the client's; one that is hidden is.
    ASSERT_EQ(OpenProcessor(EInterface::SubDevice, Own), S_OK);
    VpExtensionRequest request = MakeRequest();
    request.secondTarget = Register(Surface(D3DDDIFMT_X8R8G8B8));
    ASSERT_EQ(VideoTest::Send(EVpFunction::Blt, request), S_OK);
    EXPECT_EQ(getTag(), 0x5003u);
    scene.video.destination = {16, 16, 64, 48};
    scene.subStreams = {{Surface(FourCc("AYUV"))}};
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(getTag(), 0x500Au);
    EXPECT_EQ(GetMediaDevice().GetDevice().GetGuest()->GetWorkloadTag() & 0xFFFF, getTag());
}

TEST_P(VideoProcessors, InterpolateTheColoursOfVideoInItsOwnSize) {
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(EInterface::SubDevice, renderer), S_OK);
        ASSERT_EQ(Blt(), S_OK);
        const sim::SMediaDispatch& run = dispatches.back();
        AvsState table;
        std::memcpy(&table, &run.heap[run.samplers[17] & ~31u], sizeof table);
        EXPECT_EQ(table.phases[16].horizontalChroma[3], 36); // half of a pixel further
    }
}

TEST_P(VideoProcessors, HdStreamsHaveAlphaKeysAndFiltersOfTheirOwn) {
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, renderer), S_OK);
        scene.subStreams = {{Surface(D3DDDIFMT_A8R8G8B8)}, {Surface(FourCc("YUY2"))}};
        SetStreamState(
            0, DXVAHD_STREAM_STATE_FILTER_SATURATION, DXVAHD_STREAM_STATE_FILTER_DATA{TRUE, 50});
        SetStreamState(0, DXVAHD_STREAM_STATE_FILTER_NOISE_REDUCTION,
            DXVAHD_STREAM_STATE_FILTER_DATA{TRUE, 1});
        SetStreamState(1, DXVAHD_STREAM_STATE_ALPHA, DXVAHD_STREAM_STATE_ALPHA_DATA{TRUE, 0.25f});
        SetStreamState(
            2, DXVAHD_STREAM_STATE_LUMA_KEY, DXVAHD_STREAM_STATE_LUMA_KEY_DATA{TRUE, 0.1f, 0.5f});
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_GT(kernel.mediaBatches.size(), 1u);
        const MediaCompositorConstants constants = Constants();
        EXPECT_EQ(constants.coefficients[2], 102); // half of that from Cr to red
        EXPECT_EQ(constants.alphas[0], 64);
        EXPECT_EQ(constants.lumaKeyLow, 25);
        EXPECT_EQ(constants.lumaKeyHigh, 127);
    }
}

TEST_P(VideoProcessors, HdStreamsAreBlackWithoutContrastAndSaturation) {
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, renderer), S_OK);
        const DXVAHD_STREAM_STATE_FILTER_DATA lowest = {TRUE, 0};
        SetStreamState(0, DXVAHD_STREAM_STATE_FILTER_CONTRAST, lowest);
        ASSERT_EQ(Blt(), S_OK);
        const std::vector<int> adjusting = Components();
        SetStreamState(0, DXVAHD_STREAM_STATE_FILTER_SATURATION, lowest);
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(Components(), adjusting);
    }
}

TEST_P(VideoProcessors, HdStreamsTakeAPassMoreForWhatTheConstantsHaveNoRoomFor) {
    using Keys = std::vector<std::pair<uint8_t, uint8_t>>;
    const struct {
        const char* name;
        float alpha; // of the lowest stream
        Keys keys;   // of the upper streams
        Keys told;   // in each pass
    } kCases[] = {
        {"one key", 1, {{10, 20}, {10, 20}}, {{10, 20}}},
        {"two keys", 1, {{10, 20}, {200, 240}}, {{10, 20}, {200, 240}}},
        {"the lowest stream has an alpha", 0.5f, {{10, 20}}, {{0, 0}, {10, 20}}},
        {"the lowest stream is not seen", 0, {{10, 20}}, {{10, 20}}},
    };
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, renderer), S_OK);
        sim::SResource* const stream = Surface(FourCc("YUY2"));
        for (const D3DDDIFORMAT lowest : {FourCc("NV12"), D3DDDIFMT_X8R8G8B8}) {
            scene.video.surface = Surface(lowest);
            for (const auto& [name, alpha, keys, told] : kCases) {
                SCOPED_TRACE(testing::Message() << name << ", renderer " << int(renderer));
                scene.video.alpha = alpha;
                scene.subStreams.clear();
                for (const auto& key : keys)
                    scene.subStreams.push_back({.surface = stream, .lumaKey = key});
                ASSERT_EQ(Blt(), S_OK);
                Keys found;
                for (const sim::SMediaDispatch& pass : dispatches)
                    found.emplace_back(pass.constants[56], pass.constants[57]);
                EXPECT_EQ(found, told);
                EXPECT_EQ(Constants().alphas[0], alpha == 0.5f ? 128 : 0);
            }
        }
    }
}

TEST_P(VideoProcessors, HdFillsATargetInYuvWithoutAnyStream) {
    ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, Own), S_OK);
    scene.target = Surface(FourCc("YUY2"));
    ASSERT_EQ(BltStreams({{}}), S_OK);
    EXPECT_THAT(Constants().background, ElementsAre(128, 16, 128, 255));

    SetBltState(
        DXVAHD_BLT_STATE_TARGET_RECT, DXVAHD_BLT_STATE_TARGET_RECT_DATA{TRUE, {8, 0, 20, 4}});
    SetBltState(DXVAHD_BLT_STATE_BACKGROUND_COLOR,
        DXVAHD_BLT_STATE_BACKGROUND_COLOR_DATA{FALSE, {1, 0, 0, 0}});
    ASSERT_EQ(BltStreams({{}}), S_OK);
    EXPECT_THAT(Constants().background, ElementsAre(89, 81, 240, 255)); // and opaque
    // It begins with the rectangle, and so writes nothing before it.
    ASSERT_EQ(dispatches[0].objects.size(), 1u);
    EXPECT_EQ(dispatches[0].objects[0][0], 8u);
    EXPECT_EQ(dispatches[0].objects[0][1], 0x000F0FFFu);
}

TEST_P(VideoProcessors, HdConvertsRatesFromTheFramesAhead) {
    SetFlag(EAdapterFlag::FrameRateConversion);
    ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, Context), S_OK);
    SetStreamState(0, DXVAHD_STREAM_STATE_OUTPUT_RATE,
        DXVAHD_STREAM_STATE_OUTPUT_RATE_DATA{FALSE, 2, {60, 24}});
    DXVAHDDDI_SURFACE frames[4];
    for (DXVAHDDDI_SURFACE& frame : frames)
        frame = {Surface(FourCc("NV12"), 256, 256)->handle, 0};
    for (const UINT index : {0, 1})
        ASSERT_EQ(BltStreams({{TRUE, index, 0, 0, 3, nullptr, frames[0], frames + 1}}), S_OK);
    EXPECT_EQ(dispatches.size(), GetParam() == sim::kGeneration7 ? 12u : 1u);
}

// Whoever has kept something of a frame compares the count. Draws are marked late.
TEST_P(VideoProcessors, CountWhatIsDrawnIntoAFrameAtOnceAndOnce) {
    Open();
    sim::SResource* frame = device->CreateResource({.format = FourCc("UYVY"),
        .width = 64,
        .height = 64,
        .flags = D3DDDI_RESOURCEFLAGS::RenderTarget});
    const auto surface = MediaOsSurface::FromHandle(GetMediaDevice(), frame->handle, 0);
    device->SetRenderTarget(0, frame);
    const uint32_t before = surface.GetWriteCount();
    device->Clear(D3DCLEAR_TARGET, 0);
    const uint32_t drawn = surface.GetWriteCount();
    EXPECT_NE(drawn, before);
    device->Flush();
    EXPECT_EQ(surface.GetWriteCount(), drawn);
}

TEST_P(VideoProcessors, AnOlderRuntimeGetsNoHdEntries) {
    Open();
    EXPECT_TRUE(device->Functions().pfnVideoProcessBltHD);
    device.reset();
    sim::SRuntimeVersion version;
    version.version = 12;
    adapter.emplace(kernel, version, OpenAdapter);
    EXPECT_FALSE(device.emplace(*adapter).Functions().pfnVideoProcessBltHD);
}

} // namespace
} // namespace Media
