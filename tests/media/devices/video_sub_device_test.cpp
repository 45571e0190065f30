#include "d3d9/resources/resource.h"
#include "media/devices/sub_devices/hub.h"
#include "media/hw/render_results.h"
#include "media/os/dxva_registry.h"
#include "media/vp/plugins/standalone_requests.h"
#include "media/vp/sub_device/frame_history.h"
#include "media/vp/sub_device/noise_query.h"
#include "media/vp/vp_colours.h"
#include "services/adapter_flag.h"
#include "support/media/video_test.h"

namespace Media {
namespace {

using enum EInterface;
using enum ERenderer;
using testing::ElementsAre;

constexpr D3DDDIFORMAT kNv12 = FourCc("NV12");

class VideoSubDevice : public VideoTest {
protected:
    template <class Payload>
    HRESULT Query(EVpQuery code, Payload& payload) {
        VpQueryRecord record = {code, 0, {}};
        std::memcpy(record.payload, &payload, sizeof payload);
        const HRESULT result =
            CallExtension(processor, UINT(EVpFunction::Query), {}, BytesOf(record));
        std::memcpy(&payload, record.payload, sizeof payload);
        return result;
    }
    bool IsVorn6() const { return GetParam() == sim::kGeneration6; }
};
ON_EACH_GENERATION(VideoSubDevice);

TEST_P(VideoSubDevice, TellsItsCapsAndFormats) {
    ASSERT_EQ(OpenProcessor(SubDevice, Own), S_OK);
    std::array<uint8_t, 100> tooShort{};
    UINT size;
    EXPECT_EQ(
        CallExtension(processor, UINT(EVpFunction::Query), {}, BytesOf(tooShort), &size), S_FALSE);
    EXPECT_EQ(size, 168u);

    const int w = IsVorn6() ? 1920 : 4096, h = IsVorn6() ? 1200 : 4096;
    std::array<int, 40> caps{};
    EXPECT_EQ(Query(EVpQuery::Caps, caps), S_OK);
    EXPECT_EQ(caps, (std::array{0, 2, 0, 7, 0, 0, 2, w, h, 1, 0, 1, 1, 3, 1, 1, w, h, 0, 0, 2, 0, 3,
                        1, 0, w, h, 0, 0, 3, 0, 3, 1, 0, w, h, 0, 0, w, h}));
    EXPECT_EQ(Query(EVpQuery::VariantCaps, caps), S_OK);
    EXPECT_EQ(caps, (std::array{0, 1, 0, 799, 0, 0, 0, w, h, 1, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0,
                        1, 0, 0, w, h, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0, w, h}));

    struct {
        std::array<uint32_t, 6> sizes;
        std::array<D3DDDIFORMAT*, 6> buffers;
    } lists{};
    EXPECT_EQ(Query(EVpQuery::FormatCounts, lists), S_OK);
    EXPECT_THAT(lists.sizes, ElementsAre(4, 4, 6, 6, 3, 2));
    D3DDDIFORMAT targets[3] = {};
    lists.buffers[4] = targets;
    EXPECT_EQ(Query(EVpQuery::Formats, lists), E_INVALIDARG);
    lists.sizes.fill(24);
    EXPECT_EQ(Query(EVpQuery::Formats, lists), S_OK);
    EXPECT_THAT(targets, ElementsAre(D3DDDIFMT_A8R8G8B8, D3DDDIFMT_X8R8G8B8, FourCc("YUY2")));
    EXPECT_EQ(Query(EVpQuery::StandaloneVersion, caps), E_FAIL);
}

TEST_P(VideoSubDevice, OpensOnlyForWhatItsCapsAllow) {
    Open();
    const UINT widest = IsVorn6() ? 1920 : 4096;
    const struct {
        UINT width;
        D3DDDIFORMAT format, target;
        uint32_t flags;
        HRESULT result;
    } kCases[] = {
        {widest, kNv12, FourCc("YUY2"), 2, S_OK},
        {widest + 1, kNv12, FourCc("YUY2"), 2, E_INVALIDARG},
        {64, kNv12, FourCc("YUY2"), 3, E_INVALIDARG},
        {64, kNv12, kNv12, 0, E_INVALIDARG},
        {64, FourCc("YV12"), kNv12, 0x101, S_OK},
        {64, FourCc("I420"), kNv12, 0x101, S_OK},
        {64, FourCc("IYUV"), kNv12, 0x101, S_OK},
        {64, FourCc("AYUV"), kNv12, 0x101, E_INVALIDARG},
        {64, kNv12, kNv12, 0x201, E_INVALIDARG},
    };
    for (const auto& [width, format, target, flags, result] : kCases) {
        description.SampleWidth = width;
        description.Format = format;
        VpCreateDesc wanted = {&description, target, flags};
        HANDLE hub;
        EXPECT_EQ(OpenSubDevice(kVideoProcessorGuid, BytesOf(wanted), hub), result)
            << width << " " << flags;
    }
}

TEST_P(VideoSubDevice, RefusesBadRequestsAndDrawsTheNext) {
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(SubDevice, renderer), S_OK);
        const auto expect = [&](HRESULT result, auto change) {
            VpExtensionRequest request = MakeRequest();
            change(request);
            EXPECT_EQ(Send(EVpFunction::Blt, request), result);
            EXPECT_EQ(dispatches.size(), result == S_OK);
        };
        std::array<uint8_t, 79> tooShort{};
        EXPECT_EQ(Send(EVpFunction::Blt, tooShort), E_INVALIDARG);
        EXPECT_EQ(Send(EVpFunction::QueryNoiseLevel, tooShort), E_FAIL);
        expect(E_INVALIDARG, [](auto& request) { request.samples = nullptr; });
        expect(E_INVALIDARG, [](auto& request) { request.sampleCount = -1; });
        expect(E_FAIL, [](auto& request) { request.target = 0; });
        expect(E_FAIL, [&](auto& request) { request.target = samples[0].surface; });
        expect(E_FAIL, [&](auto&) {
            sim::SResource* gone = Surface(kNv12);
            samples[0].surface = Register(gone);
            device->Destroy(gone);
        });
        scene.subStreams.assign(3, {Surface(FourCc("AYUV"))});
        expect(S_OK, [](auto&) {});
        EXPECT_TRUE(dispatches[0].surfaces.contains(6));
        EXPECT_FALSE(dispatches[0].surfaces.contains(9));
    }
}

TEST_P(VideoSubDevice, ComposesEveryKindOfStreamAndAnswersTheTargetsMatrix) {
    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "Phase2RenderTarget", 1);
    ASSERT_EQ(OpenProcessor(SubDevice, Own), S_OK);
    scene.target = Surface(FourCc("YUY2"));
    scene.video.destination = {0, 0, 64, 64};
    scene.subStreams = {{Surface(D3DDDIFMT_P8)}, {Surface(FourCc("IA44"))}};
    VpExtensionRequest request = MakeRequest();
    sim::SResource* second = Surface(FourCc("YUY2"));
    samples.push_back(MakeSample({Surface(D3DDDIFMT_A8R8G8B8)}, EStreamKind::Graphics));
    samples.push_back(MakeSample({second}, EStreamKind::SecondVideo));
    samples.back().planarAlpha = 0.5f;
    samples[0].flags = VpSample::kExtendedGamut;
    request.sampleCount = samples.size();
    request.secondTarget = Register(Surface(D3DDDIFMT_X8R8G8B8));
    D3d::D3DRESOURCE::FromHandle(scene.video.surface->handle)->SetContentTag(1);
    D3d::D3DRESOURCE::FromHandle(second->handle)->SetContentTag(3);

    for (const uint32_t escapes : {1, 0}) {
        const uint32_t before = kernel.Calls(sim::ECallback::Escape);
        ASSERT_EQ(Send(EVpFunction::Blt, request), S_OK);
        EXPECT_EQ(kernel.Calls(sim::ECallback::Escape) - before, escapes);
    }
    EXPECT_EQ(request.flags, 2 << 1 | VpExtensionRequest::kExtendedGamut);
    EXPECT_THAT(Constants().alphas, ElementsAre(0, 128, 0, 0, 0, 0, 0));
    EXPECT_TRUE(dispatches[0].surfaces.contains(15));
    EXPECT_EQ(dispatches[0].surfaces.at(24).words[5] >> 16 & 3, IsVorn6() ? 2u : 0u);
    EXPECT_EQ(kernel.mediaBatches[0].header[3] & 0xFFFF, 0x509Fu);
    EXPECT_EQ(kernel.mediaBatches[0].Find("LoadPalette0").at(0).words.size(), 257u);
    EXPECT_EQ(kernel.mediaBatches[0].Find("LoadPalette1").at(0).words.size(), 17u);
    EXPECT_EQ(Reported("Dual Dxva Decode"), 0x301u);
    EXPECT_EQ(Reported("Fast Compositing Mode"), 1u);
}

TEST_P(VideoSubDevice, HasItsBackgroundBehindWhateverLiesLowest) {
    ASSERT_EQ(OpenProcessor(SubDevice, Own), S_OK);
    VpExtensionRequest request = MakeRequest();
    request.sampleCount = 1;
    const SLayer plate = {Surface(D3DDDIFMT_X8R8G8B8), {8, 8, 64, 32}};
    samples[0] = MakeSample(plate, EStreamKind::Background);
    ASSERT_EQ(Send(EVpFunction::Blt, request), S_OK);
    EXPECT_EQ(Components()[1], Component::kFill);

    // The lowest layer's own alpha is in no constant.
    samples[0] = MakeSample(plate, EStreamKind::SubStream);
    samples[0].planarAlpha = 0.5f;
    ASSERT_EQ(Send(EVpFunction::Blt, request), S_OK);
    EXPECT_EQ(dispatches.size(), 2u);
    EXPECT_EQ(Constants().alphas[0], 128);
}

TEST_P(VideoSubDevice, DrawsAThirdPalettedStreamOverTheOthers) {
    for (const ERenderer renderer : {Context, Own}) {
        ASSERT_EQ(OpenProcessor(SubDevice, renderer), S_OK);
        scene.subStreams.assign(3, {Surface(FourCc("AI44")), {8, 8, 40, 24}});
        scene.subStreams[2].kind = EStreamKind::Graphics;
        ASSERT_EQ(Blt(), S_OK);
        ASSERT_EQ(dispatches.size(), 2u);
        EXPECT_TRUE(dispatches[0].surfaces.contains(6));
        EXPECT_TRUE(dispatches[1].surfaces.contains(3));
        EXPECT_FALSE(dispatches[1].surfaces.contains(6));
    }
}

TEST_P(VideoSubDevice, ScalesWithTheClientsOwnTapsUntilItTakesThemBack) {
    SetFlag(EAdapterFlag::StandaloneKernels);
    ASSERT_EQ(OpenProcessor(SubDevice, Own), S_OK);
    const std::vector<int32_t> taps(2 * AvsState::kPhaseCount * 8, 8);
    const DpiArg argument = {kDpiLumaCoefficients, DpiType::Buffer, 1088, 0, {taps.data()}};
    for (const uint8_t isEnabled : {1, 0}) {
        SFilterRequest filter = {SFilterRequest::EKind::Scaler, 0, isEnabled, 1, &argument, {}};
        std::array payload = {uint64_t{1}, uint64_t(&filter)};
        ASSERT_EQ(Query(EVpQuery::StandaloneFilters, payload), S_OK);
        ASSERT_EQ(Blt(), S_OK);
        AvsState table;
        std::memcpy(&table, &dispatches[0].heap[dispatches[0].samplers[17] & ~31u], sizeof table);
        EXPECT_EQ(table.phases[0].verticalLuma[3], isEnabled ? 8 : 64);
    }
}

TEST_P(VideoSubDevice, RegistersSurfacesUntilItsTableIsFull) {
    using enum VpRegistration::EOperation;
    ASSERT_EQ(OpenProcessor(SubDevice, Own), S_OK);
    VpSurfaceTable* table = nullptr;
    ASSERT_EQ(Query(EVpQuery::SurfaceTable, table), S_OK);
    ASSERT_EQ(table->count, 64u);
    VpRegistration::SRequest request;
    const auto send = [&](VpRegistration::SRequest wanted) {
        request = wanted;
        return RegisterSurface(table, request, scene.target->handle);
    };
    for (uint64_t key = 1; key <= 64; ++key)
        ASSERT_EQ(send({Add, key}), S_OK);
    EXPECT_EQ(send({Add, 100}), E_INVALIDARG);
    EXPECT_EQ(send({Add, 64}), S_OK);
    EXPECT_EQ(send({Remove, 100}), S_OK);
    EXPECT_EQ(send({Remove, 8}), S_OK);
    EXPECT_EQ(send({Add, 0}), E_INVALIDARG);
    EXPECT_EQ(send({AddAndTellIndex, 100}), S_OK);
    EXPECT_EQ(request.key, 7u);

    // A client may clear and rename its entries by itself. Of all else that it writes nothing is
    // believed.
    table->count = 1000;
    table->entries = nullptr;
    table->storage[9] = {};
    table->storage[10] = {200, &table, 77};
    EXPECT_EQ(send({AddAndTellIndex, 101}), S_OK);
    EXPECT_EQ(request.key, 9u);
    EXPECT_EQ(send({Add, 102}), E_INVALIDARG);
    table->storage[20] = table->storage[21] = {};
    VpExtensionRequest blt = MakeRequest();
    for (const auto& [key, result] : {std::pair(200, S_OK), {11, E_FAIL}, {101, S_OK}}) {
        blt.target = key;
        EXPECT_EQ(Send(EVpFunction::Blt, blt), result) << key;
    }

    CloseProcessor();
    EXPECT_EQ(send({Add, 1}), E_INVALIDARG);
    table = nullptr;
    EXPECT_EQ(send({Add, 1}), E_INVALIDARG);
}

TEST_P(VideoSubDevice, TheVariantFiltersAsEachRequestSaysAndTellsWhenItIsDone) {
    Set("NoiseReductionEnabledAlways", 1);
    for (const ERenderer renderer : {Own, Context}) {
        ASSERT_EQ(OpenProcessor(Variant, renderer), S_OK);
        filters = {};
        ASSERT_EQ(Blt(), S_OK);
        const size_t plainWork = dispatches.size() + kernel.mediaBatches.size();
        EXPECT_GT(plainWork, 0u);
        filters.noiseLevel = 60;
        ++scene.frame;
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_GT(dispatches.size() + kernel.mediaBatches.size(), plainWork);

        for (const auto& [frame, strength] : {std::pair(0u, 255), std::pair(40u, 0xFFFF)}) {
            VpNoiseQuery query = {frame, 0, 0, 0};
            Send(EVpFunction::QueryNoiseLevel, query);
            EXPECT_EQ(query.lumaStrength, strength);
        }
    }
    const uint32_t id[2] = {77};
    filters.extension = id;
    EXPECT_EQ(Blt(), E_INVALIDARG);
    filters.extensionKind = 2;
    filters.extensionSize = sizeof id;
    ASSERT_EQ(Blt(), S_OK);
    SRenderStatus status;
    ASSERT_EQ(
        CallExtension(processor, UINT(EVpFunction::QueryRenderStatus), {}, BytesOf(status)), S_OK);
    EXPECT_EQ(status.id, 77u);
    EXPECT_EQ(status.state, SRenderStatus::EState::Done);
}

TEST_P(VideoSubDevice, TheVariantTellsTheNoiseThatWasMeasured) {
    constexpr uint32_t kFirstRegister = 0x5000;
    ASSERT_EQ(OpenProcessor(Variant, Own), S_OK);
    filters.flags = 4;
    scene.previous = Surface(kNv12);
    kernel.mediaRegisters[kFirstRegister] = 34 * kWidth * kHeight;
    for (; scene.frame < 4; ++scene.frame)
        ASSERT_EQ(Blt(), S_OK);
    VpNoiseQuery query = {2, 0, 0, 0};
    ASSERT_EQ(Send(EVpFunction::QueryNoiseLevel, query), S_OK);
    EXPECT_EQ(query.lumaStrength, 127);

    // The first field of a frame is judged by the frame before, the second by its own.
    scene.format = ESampleFormat::EvenFieldFirst;
    filters.flags = 4 | 2 << 3;
    for (; scene.frame < 8; ++scene.frame) {
        for (const uint32_t sum : {2, 3})
            kernel.mediaRegisters[kFirstRegister + 4 * sum] =
                (6 * scene.frame + sum) * kWidth * kHeight;
        std::swap(scene.previous, scene.video.surface);
        for (const bool isSecondField : {false, true}) {
            scene.isSecondField = isSecondField;
            ASSERT_EQ(Blt(), S_OK);
        }
    }
    for (const auto& [blt, noise] : {std::pair(9, 6 * 6 + 2), {10, 6 * 7 + 3}}) {
        query = {uint32_t(blt), 0, 0, 0};
        ASSERT_EQ(Send(EVpFunction::QueryNoiseLevel, query), S_OK);
        EXPECT_EQ(query.lumaStrength, GetNoiseStrength(noise)) << blt;
    }
}

TEST_P(VideoSubDevice, FastCopyRunsAKernelOnlyToScale) {
    for (const ERenderer renderer : {Context, Own}) {
        scene = {};
        ASSERT_EQ(OpenProcessor(Variant, renderer), S_OK);
        const auto copy = [&] {
            VpExtensionRequest request = MakeRequest();
            request.flags = request.kFastCopy;
            return Send(EVpFunction::Blt, request);
        };
        const std::vector<BYTE> picture(kWidth * kHeight * 3 / 2, 0x5A);
        device->Write(scene.video.surface, picture);
        ASSERT_EQ(copy(), S_OK);
        EXPECT_TRUE(dispatches.empty());
        EXPECT_EQ(device->ReadBytes(scene.target), picture);
        EXPECT_EQ(Reported("FastCopy Mode"), 1u);

        scene.video.source = {0, 0, 64, 32};
        ASSERT_EQ(copy(), S_OK);
        EXPECT_FALSE(dispatches.empty());
        const size_t allocations = kernel.CountAllocations();
        ASSERT_EQ(copy(), S_OK);
        EXPECT_EQ(kernel.CountAllocations(), allocations);

        scene.video.surface = Surface(FourCc("YUY2"));
        EXPECT_EQ(copy(), E_FAIL);
    }
}

class OldVideoSubDevice : public VideoSubDevice {};
INSTANTIATE_TEST_SUITE_P(, OldVideoSubDevice, testing::Values(sim::kGeneration6), NameOfGeneration);

TEST_P(OldVideoSubDevice, ComposesInTheBlocksOfItsKernels) {
    const struct {
        uint32_t generation, kernelMode, rows, videoEntry, targetEntry;
    } kCases[] = {{6, 1, 8, 1, 7}, {7, 1, 8, 1, 7}, {7, 2, 4, 0, 24}};
    for (const auto& [generation, kernelMode, rows, videoEntry, targetEntry] : kCases) {
        SCOPED_TRACE(testing::Message() << generation << " in mode " << kernelMode);
        CloseProcessor();
        OpenAs(generation);
        GetMediaDevice().rendererKernelMode = kernelMode;
        scene = {};
        ASSERT_EQ(OpenProcessor(SubDevice, Own), S_OK);
        scene.subStreams = {{Surface(FourCc("AI44"))}};
        ASSERT_EQ(Blt(), S_OK);
        ASSERT_EQ(dispatches.size(), 1u);
        EXPECT_EQ(dispatches[0].objects.size(), 8 * rows);
        EXPECT_FALSE(dispatches[0].surfaces.at(videoEntry).isWritten);
        EXPECT_TRUE(dispatches[0].surfaces.at(targetEntry).isWritten);
        if (rows == 8) {
            EXPECT_NEAR(std::bit_cast<float>(dispatches[0].objects[4][1]), 0.5, 0.01);
        }

        scene.format = ESampleFormat::EvenFieldFirst;
        scene.previous = Surface(kNv12);
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(dispatches.size(), 2u);
    }
}

// Their surface states name allocations alone, so a smaller level would be taken for the first.
TEST_P(OldVideoSubDevice, RefusesWhatDoesNotBeginItsAllocation) {
    for (const uint32_t generation : {6, 7}) {
        CloseProcessor();
        OpenAs(generation);
        scene = {};
        ASSERT_EQ(OpenProcessor(SubDevice, Own), S_OK);
        scene.rect = scene.video.source = scene.video.destination = {0, 0, 32, 32};
        scene.target = device->CreateTexture(
            256, 128, 3, D3DDDIFMT_X8R8G8B8, D3DDDI_RESOURCEFLAGS::RenderTarget);
        for (const UINT level : {0, 1, 2}) {
            scene.targetSubresource = level;
            EXPECT_EQ(Blt() >= 0, level == 0) << generation << " " << level;
        }
    }
}

TEST_P(OldVideoSubDevice, Generation5DropsTheDeinterlacerForTooMuchLargeVideo) {
    sim::SetRegistryValue(
        HKEY_CURRENT_USER, kUserKeyPath, "Post-Processing Deinterlace Mode", 0x30003);
    OpenAs(6);
    ASSERT_EQ(OpenProcessor(SubDevice, Own), S_OK);
    scene.format = ESampleFormat::EvenFieldFirst;
    scene.video.surface = Surface(kNv12, 784, 64);
    scene.previous = Surface(kNv12, 784, 64);
    sim::SResource* second = Surface(kNv12);
    for (const uint32_t decodeKind : {0, 2}) {
        ++scene.frame;
        D3d::D3DRESOURCE::FromHandle(second->handle)->SetContentTag(decodeKind);
        VpExtensionRequest request = MakeRequest();
        samples.push_back(MakeSample({second}, EStreamKind::SecondVideo));
        ++request.sampleCount;
        ASSERT_EQ(Send(EVpFunction::Blt, request), S_OK);
        EXPECT_EQ(dispatches.size() > 1, decodeKind == 0);
    }
}

TEST(VideoHistory, ASecondFieldThatPosesAsAFrameGetsItsFramesTimes) {
    CFieldTimes times;
    const auto blt = [&](uint64_t surface, int64_t start, int64_t time) {
        VpSample current{}, previous{};
        current.surface = surface;
        previous.end = current.start = start;
        current.end = start + 400000;
        times.Reconstruct(current, &previous, time);
        return std::array{current.start, previous.end, time};
    };
    EXPECT_THAT(blt(1, 400000, 400000), ElementsAre(400000, 400000, 400000));
    EXPECT_THAT(blt(1, 602000, 801000), ElementsAre(400000, 400000, 600000));
    EXPECT_THAT(blt(2, 600000, 800000), ElementsAre(600000, 600000, 800000));
}

TEST(VideoHistory, TheCadenceChangesOnlyAfterSeveralFrames) {
    CCadenceTracker cadence;
    int64_t time = 0;
    const auto countFramesUntil = [&](bool both) {
        int frames = 0;
        for (; cadence.ShowsBothFields() != both && frames < 100; ++frames) {
            time += 400000;
            cadence.Track(time, time - 400000, true);
            if (both)
                cadence.Track(time, time - 400000, false);
        }
        return frames;
    };
    EXPECT_EQ(countFramesUntil(true), 4);
    EXPECT_EQ(countFramesUntil(false), 11);
}

TEST(VideoNumbers, NoiseColoursAndGamutAreAsTheStandardsSay) {
    EXPECT_THAT((std::array{GetNoiseStrength(5), GetNoiseStrength(6), GetNoiseStrength(63),
                    GetNoiseStrength(~0u)}),
        ElementsAre(0, 4, 255, 255));
    EXPECT_EQ(VpYuvToRgb(128, 128, 128, false), 0x828282u);
    EXPECT_EQ(VpYuvToRgb(63, 102, 240, true), 0xFF0100u);
    EXPECT_EQ(VpYuvToRgb(235, 128, 128, false, ERgbDepth::Rgb565), 0xFFFFu);
    EXPECT_THAT(VpComputeGamutMatrix({0.64f, 0.33f, 0.3f, 0.6f, 0.15f, 0.06f, 0.3127f, 0.329f}),
        testing::Pointwise(testing::FloatNear(0.1), kBt709ToRgb));
}

} // namespace
} // namespace Media
