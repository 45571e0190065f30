/*
 * Renders small frames on a simulated GPU and checks the commands and state that reach it rather
 * than pixels. The Renderers fixture also supplies the kernels and the film analysis, and puts a
 * number into the first two bytes of a kernel, so a captured dispatch tells which one was chosen.
 * Tests call Create, then Render with frame numbers, since the renderer carries pictures, history
 * and measurements over to later frames. Others cover older generations, a client's own kernel and
 * the film cadence detector alone.
 */
#include <gmock/gmock.h>

#include <set>

#include "media/hw/renderer/dndi_renderer.h"
#include "media/hw/renderer/field_cadence.h"
#include "media/hw/renderer/standalone_renderer.h"
#include "support/media/media_test.h"

namespace {

using namespace Media;
using enum EMediaFormat;
using testing::ElementsAre;

constexpr uint32_t kDeinterlace =
    VpSurface::kInterlaced | VpSurface::kInterleavedFields | VpSurface::kAdvancedDeinterlace;

class Renderers : public MediaTest, public IKernelSource, public IDndiAnalysis {
protected:
    void Create(uint32_t generation, EMediaFormat format = NV12, uint32_t width = 40,
        uint32_t height = 16) {
        kernel.keepsSubmissions = true;
        OpenAs(generation);
        ASSERT_EQ(MediaHw_CreateDndiRenderer(GetMediaDevice(), *this, *this, renderer), S_OK);
        for (COwnedSurface& surface : memory)
            ASSERT_EQ(surface.Create(GetMediaDevice(), format, width, height), S_OK);
    }

    // Frame 0 has no reference.
    HRESULT Render(uint32_t number, uint32_t flags, bool isStreamArray = false) {
        // The two surfaces take turns: frame 3 is memory[1] at time 1200000 and its reference is
        // memory[0] at 800000. With consecutive numbers the reference thus bears the same name as
        // the frame rendered just before.
        VpSurface frame = memory[number % 2], reference = memory[(number + 1) % 2];
        frame.flags = reference.flags = flags;
        frame.name = {frame, 400000 * number, true};
        reference.name = {reference, frame.name.time - 400000, true};
        // After the call the list holds this frame's batches alone, so an empty list shows that
        // nothing was sent for it.
        kernel.mediaBatches.clear();
        return renderer->Render(
            {&frame, number ? &reference : nullptr, {.isAutomatic = true}, isStreamArray}, output);
    }

    const sim::SMediaDispatch& Dispatch() { return kernel.mediaBatches.at(0).dispatches.at(0); }
    uint32_t KernelNumber() { return Dispatch().kernel[0] | Dispatch().kernel[1] << 8; }
    uint32_t AddressOf(const MediaOsResource& resource) {
        return kernel.FindAllocation(resource.GetAllocationHandle())->Address();
    }

    std::span<const uint8_t> GetKernelCode(uint32_t number) const override {
        // Number 301 is stored as 0x2D, 0x01, and KernelNumber joins the bytes again. The returned
        // span points into the map, whose entries stay in place when others are added.
        std::vector<uint8_t>& bytes = code[number] = {uint8_t(number), uint8_t(number >> 8)};
        bytes.resize(kernelSize);
        return bytes;
    }
    uint32_t GetLargestKernelSize() const override { return kernelSize; }
    void ResetFilmMode() override {}
    EFilmWeave UpdateFilmMode(const SFilmModeFrame& frame) override {
        // The fourth statistic is taken as the decision itself, so a test can choose the weave
        // through a simulated register.
        return EFilmWeave{frame.statistics[3]};
    }
    SToneCurve ComputeToneCurve(const LumaHistogram& histogram, uint32_t, uint32_t) override {
        return {.points = {uint16_t(histogram[1]), uint16_t(histogram[65])}};
    }

    uint32_t kernelSize = 2;
    mutable std::map<uint32_t, std::vector<uint8_t>> code;
    COwnedSurface memory[2];
    std::unique_ptr<IDndiRenderer> renderer;
    VpSurface output;
};
ON_EACH_GENERATION(Renderers);

TEST_P(Renderers, DeinterlaceAFrameOnceForBothFieldsAgainstTheDenoisedOneBefore) {
    Create(GetParam());
    constexpr uint32_t kFlags = kDeinterlace | VpSurface::kDenoise;
    ASSERT_EQ(Render(0, kFlags), S_OK);
    EXPECT_EQ(KernelNumber(), 110u) << "alone it is only denoised";
    EXPECT_EQ(Dispatch().samplers[6] & 0x6B, 0x21u) << "no history";
    EXPECT_EQ(AddressOf(output), Dispatch().surfaces.at(24).address);
    EXPECT_TRUE(output.Has(VpSurface::kInterleavedFields));
    const uint32_t denoised = Dispatch().surfaces.at(24).address;
    const uint32_t history = Dispatch().surfaces.at(33).address;

    ASSERT_EQ(Render(1, kFlags), S_OK);
    // Copied, because the next Render clears the list that Dispatch refers into.
    const sim::SMediaDispatch dispatch = Dispatch();
    EXPECT_EQ(KernelNumber(), 107u);
    EXPECT_EQ(dispatch.samplers[6] & 0x6B, 0x0Bu) << "both on, top first";
    EXPECT_EQ(kernel.mediaBatches[0].header[3] & 0xFFFF, 0x5100u);
    EXPECT_EQ(dispatch.surfaces.at(3).address, AddressOf(memory[1]));
    EXPECT_EQ(dispatch.surfaces.at(4).address, denoised);
    EXPECT_EQ(dispatch.surfaces.at(5).address, history);
    EXPECT_NE(dispatch.surfaces.at(24).address, denoised);
    // Blocks are 16 by 4 pixels: a width of 40 needs 3 columns and a height of 16 needs 4 rows. An
    // object holds y << 16 | x, so the last block starts at x = 32, y = 12.
    ASSERT_EQ(dispatch.objects.size(), 3u * 4);
    EXPECT_THAT(dispatch.objects.back(), ElementsAre(12 << 16 | 32));
    EXPECT_EQ(AddressOf(output), dispatch.surfaces.at(27).address);
    EXPECT_EQ(output.format, YUY2);
    EXPECT_FALSE(output.Has(VpSurface::kFieldLayout));

    // The call before wrote both fields, to surfaces 27 and 30. The bottom field of the same frame
    // is only handed out, without a new batch.
    ASSERT_EQ(Render(1, kFlags | VpSurface::kBottomField), S_OK);
    EXPECT_TRUE(kernel.mediaBatches.empty());
    EXPECT_EQ(AddressOf(output), dispatch.surfaces.at(30).address);
}

TEST_P(Renderers, ChooseTheirKernelAndRefuseWhatHasNone) {
    Create(GetParam(), YUY2);
    uint32_t number = 0;
    for (const auto& [flags, expected] :
        {std::pair<uint32_t, uint32_t>{kDeinterlace, 150}, {VpSurface::kDenoise, 155},
            {VpSurface::kSkinTones, 112}, {VpSurface::kDenoise | VpSurface::kColourControl, 154},
            {kDeinterlace | VpSurface::kSkinTones, 149},
            {kDeinterlace | VpSurface::kDenoise | VpSurface::kSkinTones, 151}}) {
        ASSERT_EQ(Render(++number, flags, true), S_OK) << expected;
        EXPECT_EQ(KernelNumber(), expected);
        EXPECT_EQ(kernel.mediaBatches[0].Find("JumpToBatch").size(), 1u);
    }
    EXPECT_EQ(Render(9, 0), E_FAIL);
    EXPECT_EQ(Render(9, VpSurface::kInterleavedFields), E_FAIL);
    // Only memory[0] changes. Frame 0 is then YV12 itself, while frame 1 is still YUY2 but has the
    // YV12 surface as its reference.
    ASSERT_EQ(memory[0].Create(GetMediaDevice(), YV12, 40, 16), S_OK);
    EXPECT_EQ(Render(0, VpSurface::kDenoise), E_FAIL);
    EXPECT_EQ(Render(1, VpSurface::kDenoise), E_FAIL) << "the reference differs";
}

TEST_P(Renderers, FeedWhatTheGpuMeasuredIntoTheNextFrame) {
    Create(GetParam());
    kernel.mediaRegisters = {{0x500C, 1}, {0x502C, 16}, {0x5074, 40}, {0x517C, 80}};
    std::vector<uint32_t> written;
    for (uint32_t number = 1; number < 6; ++number) {
        ASSERT_EQ(Render(number, kDeinterlace | VpSurface::kFilmMode | VpSurface::kDenoise |
                                     VpSurface::kAdaptiveContrast),
            S_OK);
        written.push_back(Dispatch().surfaces.at(27).address);
    }
    // Outputs go round a ring of three: frames 1, 2 and 3 write to different surfaces and frame 4
    // returns to that of frame 1.
    EXPECT_EQ(std::set(written.begin(), written.begin() + 3).size(), 3u);
    EXPECT_EQ(written[3], written[0]);
    EXPECT_EQ(Dispatch().samplers[7] & 0x30300, 0x20100u);
    EXPECT_EQ(Dispatch().samplers[2] >> 24, 12u);
    uint32_t enhancement;
    // The number at byte 48 is one more than an offset into the heap, hence the - 1. The 10 and 20
    // expected there are a quarter of the 40 and 80 set in the registers.
    std::memcpy(&enhancement, &Dispatch().constants[48], sizeof enhancement);
    EXPECT_THAT(Dispatch().heap.subspan(enhancement - 1 + 120, 2), ElementsAre(10, 20));
}

// The last submission counts as busy until another has followed.
TEST_P(Renderers, HaveRoomForTheNextKernelBesideTheLast) {
    // Set before Create, so that the renderer sees the large size from the start. Denoising and
    // deinterlacing then alternate, so a frame needs a different kernel from the one still busy.
    kernelSize = 9000;
    Create(GetParam());
    for (uint32_t number = 0; number < 6; ++number) {
        ASSERT_EQ(Render(number, number % 2 ? kDeinterlace : VpSurface::kDenoise), S_OK);
        EXPECT_EQ(KernelNumber(), number % 2 ? 301u : 110u);
    }
}

TEST_P(Renderers, RepeatThePrologueInEachBufferOfALargeFrame) {
    Create(GetParam(), NV12, 720, 480);
    ASSERT_EQ(Render(1, kDeinterlace), S_OK);
    // The second buffer is larger, and holds the rest.
    EXPECT_EQ(kernel.mediaBatches.size(), 2u);
    std::set<uint32_t> blocks;
    for (const sim::SMediaBatch& batch : kernel.mediaBatches) {
        EXPECT_TRUE(batch.dispatches.at(0).surfaces.contains(27));
        // Inserting a block twice fails, so together with the count below the batches must cover
        // the frame without overlap or gap: 720 / 16 = 45 columns by 480 / 4 = 120 rows.
        for (const std::vector<uint32_t>& object : batch.dispatches.at(0).objects)
            EXPECT_TRUE(blocks.insert(object[0]).second);
    }
    EXPECT_EQ(blocks.size(), 45u * 120);
}

TEST_P(Renderers, ShowNothingOfAFilmFromBeforeItsSizeChanged) {
    Create(GetParam());
    constexpr uint32_t kFlags = kDeinterlace | VpSurface::kFilmMode;
    kernel.mediaRegisters = {{0x500C, 1}};
    for (uint32_t number = 1; number < 5; ++number)
        ASSERT_EQ(Render(number, kFlags), S_OK);
    // Four film frames of 40 by 16 lie behind. After the change the output must be a picture that
    // frame 5 itself writes, 27 or 30, and not one kept from before.
    for (COwnedSurface& surface : memory)
        ASSERT_EQ(surface.Create(GetMediaDevice(), NV12, 80, 32), S_OK);
    ASSERT_EQ(Render(5, kFlags), S_OK);
    EXPECT_THAT(
        (std::array{Dispatch().surfaces.at(27).address, Dispatch().surfaces.at(30).address}),
        testing::Contains(AddressOf(output)));
}

TEST_P(Renderers, FailWithEachCallbackAndGoOnAfterwards) {
    Create(GetParam());
    bool hasFailed = true;
    for (uint32_t callback = 1; hasFailed; ++callback) {
        // The old renderer goes before the failure is armed, so that its destruction does not use
        // up the failing callback.
        renderer.reset();
        kernel.FailCallback(callback);
        if (MediaHw_CreateDndiRenderer(GetMediaDevice(), *this, *this, renderer) == S_OK)
            Render(1, VpSurface::kDenoise, true);
        // Render's result was ignored, as it may fail along with the callback. Once the callback
        // number is beyond the last one made, nothing fails and the loop ends.
        hasFailed = kernel.StopFailingCallbacks();
        if (renderer) {
            ASSERT_EQ(Render(2, VpSurface::kDenoise), S_OK) << callback;
        }
    }
}

class OldRenderers : public Renderers {};
INSTANTIATE_TEST_SUITE_P(, OldRenderers, testing::Values(sim::kGeneration6), NameOfGeneration);

TEST_P(OldRenderers, DenoiseAndDeinterlaceOnGeneration5_75) {
    Create(Dovr3D::kGeneration5_75);
    kernel.mediaRegisters = {{0x502C, 16}};
    for (uint32_t number = 0; number < 12; ++number)
        ASSERT_EQ(
            Render(number, kDeinterlace | VpSurface::kDenoise | VpSurface::kSkinTones, number % 2),
            S_OK);
    EXPECT_EQ(KernelNumber(), 107u);
    EXPECT_EQ(Dispatch().samplers[2] >> 24, 12u);
    EXPECT_THAT(std::span(Dispatch().objects.at(1)).first(2), ElementsAre(16, 0xFFFFFFFF));
    EXPECT_EQ(AddressOf(output), Dispatch().surfaces.at(10).address);
}

TEST_P(OldRenderers, WeaveFilmOnGeneration5OnceItsCadenceHolds) {
    Create(Dovr3D::kGeneration5, NV12, 64, 32);
    EXPECT_EQ(Render(0, kDeinterlace), E_FAIL);
    uint32_t number = 0;
    // Plays the GPU's part by writing field differences into surface 18. The frame number is
    // captured by reference, so the values follow the loop: peakB is 0 in frames 1, 6 and 11,
    // peakA in frames 3, 8 and 13, like the repeated fields of 3:2 film.
    kernel.onMediaBatch = [&](const sim::SMediaBatch& batch) {
        const SFieldDifferences block = {
            .peakA = number % 5 == 3 ? 0u : 99u, .peakB = number % 5 == 1 ? 0u : 99u};
        std::memcpy(batch.dispatches.at(0).surfaces.at(18).memory.data(), &block, sizeof block);
    };
    while (++number < 20) {
        ASSERT_EQ(Render(number, kDeinterlace | VpSurface::kFilmMode), S_OK);
        // Three rounds of the five-frame pattern, frames 1 to 15, still come out as separate
        // fields; frame 16 is the first to be woven.
        EXPECT_EQ(output.Has(VpSurface::kSeparateFields), number < 16) << number;
    }
    EXPECT_THAT(std::span(Dispatch().constants).subspan(88, 4), ElementsAre(0x12, 0x12, 6, 6));
    for (const bool isForgotten : {false, true}) {
        if (isForgotten)
            renderer->ResetHistory();
        // Frame 19 has just been rendered, so repeating it sends 0 batches. After ResetHistory it
        // has to be done again, in 1 batch.
        ASSERT_EQ(Render(19, kDeinterlace | VpSurface::kFilmMode), S_OK);
        EXPECT_EQ(kernel.mediaBatches.size(), isForgotten);
    }
}

// The kernel and filter members point at other members of the same object, so a copy would still
// refer to the original. The tests build packages in place on the heap and hand over the pointer.
struct SPackage : IStandalonePackage {
    std::span<SStandaloneFilter> GetFilters() override { return {&filter, 1}; }

    std::array<uint8_t, 16> code = {0x33};
    std::array<std::byte, 40> constants{};
    EMediaFormat format = NV12;
    SStandaloneSampler sampler = {.index = 1, .minFilter = 3};
    SStandaloneKernel kernel = {
        {code}, {&format, 1}, 33, 8, 2, 2, 16, 8, 1, 7, {&sampler, 1}, constants};
    SStandaloneFilter filter = {0, {&kernel, 1}, {}};
};

TEST_P(OldRenderers, RunAClientsOwnKernel) {
    Create(Dovr3D::kGeneration5_75);
    CStandaloneRenderer standalone;
    ASSERT_EQ(standalone.Create(GetMediaDevice()), S_OK);
    VpSurface sample = memory[0];
    EXPECT_EQ(standalone.Execute(sample, 0, output), E_FAIL);

    char message[64];
    EXPECT_FALSE(standalone.GetCfbForArguments(message));
    EXPECT_STREQ(message, "CFB is not set");
    auto greedy = std::make_unique<SPackage>();
    // One above the limit of 72. The refused package does not take the place, as the next one is
    // accepted; the third fails because one is already held.
    greedy->kernel.threadCount = 73;
    EXPECT_EQ(standalone.AddCfb(std::move(greedy), message), EStandaloneResult::InvalidValue);
    EXPECT_STREQ(message, "Invalid Num Threads '73'. Max = '72'");
    EXPECT_EQ(standalone.AddCfb(std::make_unique<SPackage>(), message), EStandaloneResult::Done);
    EXPECT_EQ(standalone.AddCfb(std::make_unique<SPackage>(), message), EStandaloneResult::Failed);
    EXPECT_TRUE(standalone.GetCfbForArguments(message));

    ASSERT_EQ(standalone.Execute(sample, 0, output), S_OK);
    EXPECT_EQ(KernelNumber(), 0x33u);
    EXPECT_EQ(Dispatch().descriptor[0] >> 1 & 7, 2u);
    EXPECT_EQ(Dispatch().samplers[4] >> 17 & 7, 6u);
    // The constants were zero in the package; these bytes are the sample's 40 by 16 as
    // little-endian 16-bit numbers.
    EXPECT_THAT(std::span(Dispatch().constants).first(4), ElementsAre(40, 0, 16, 0));
    EXPECT_THAT(Dispatch().objects.at(3), ElementsAre(8 << 16 | 16));
    EXPECT_EQ(Dispatch().surfaces.at(7).address, AddressOf(output));
    sample.format = YUY2;
    EXPECT_EQ(standalone.Execute(sample, 0, output), E_FAIL);
}

TEST(FieldCadence, KeepsItsLockOverAStillFrameAndLosesItOnVideo) {
    CFieldCadence cadence;
    EXPECT_EQ(cadence.Init(16, 16, 1), 168u);
    EXPECT_EQ(cadence.Init(1920, 1080, 1), 1341040u);
    const auto update = [&](bool first, bool second) {
        const SFieldDifferences block = {.sumA = first * 2000000u, .sumB = second * 2000000u};
        return cadence.Update({reinterpret_cast<const uint8_t*>(&block), sizeof block},
            sizeof block, 1920, 1080, 1, true);
    };
    // The first sum is 0 in frames 1, 6 and 11, the second in frames 3, 8 and 13. The lock comes
    // when frame 15 completes the third round.
    for (uint32_t frame = 1; frame <= 15; ++frame)
        EXPECT_EQ(update(frame % 5 != 1, frame % 5 != 3), frame < 15 ? 0u : 0x06061212u);
    // Frame 16 should repeat its first field, and two still fields do not contradict that. Frame
    // 17 should move in both, as it does. Frame 18 should repeat its second field but moves in
    // both, so the lock is lost.
    EXPECT_EQ(update(false, false), 0x12061212u);
    EXPECT_EQ(update(true, true), 0x12061206u);
    EXPECT_EQ(update(true, true), 0u);
}

} // namespace
