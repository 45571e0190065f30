#include <gtest/gtest.h>

#include <cstring>
#include <deque>

#include "media/hw/compositor/constants.h"
#include "media/hw/hw_context.h"
#include "media/hw/kernels/rule_tables.h"
#include "services/adapter_flag.h"
#include "support/allocation_failures.h"
#include "support/media/kernel_file.h"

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
        Open();
        ASSERT_TRUE(context = MediaHwContext::Create(GetMediaDevice()));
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
    video.frameId = 400000;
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
    request.frameRate = SFrameRateRequest{0, 1, 0};
    EXPECT_EQ(Blt(), expect({104, 304, 102, 94, 101, 93, 100, 92, 99, 91, 95, kCompose}));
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
    video.denoise = SDenoiseOptions{.denoisesChroma = true, .strength = 60};
    video.enhancement = SEnhancementOptions{.controlsColours = true};
    request.splitScreen = {SSplitScreen::EPosition::Top, SSplitScreen::kColourControl};
    const std::vector<int> kernels[] = {
        {109, kCompose, 110, kCompose}, {108, 109, kCompose, 110, kCompose}, {kCompose, kCompose}};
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
