// What only the compositor of a hardware context does.
#include "support/media/context_test.h"

namespace Media {
namespace {

using namespace Component;
using enum EInterface;
using testing::ElementsAre;

class ContextCompositor : public ContextTest {};
ON_EACH_GENERATION(ContextCompositor);

TEST_P(ContextCompositor, LoadsTwoPalettesInAPhaseInTheSpaceInWhichItBlends) {
    constexpr uint32_t kRed = 0xFF515AF0, kGrey = 0xFF808080;
    const auto palette = [this](uint32_t phase, const char* command) {
        const std::vector<uint32_t> words = kernel.mediaBatches.at(phase).Find(command).at(0).words;
        EXPECT_EQ(words.size(), 17u);
        return words.back();
    };
    Open(VideoProcess);
    for (const uint32_t entry : {kRed, kGrey, kRed})
        scene.subStreams.push_back({.surface = Surface(FourCc("AI44")), .paletteEntry = entry});
    scene.subStreams[1].surface = Surface(FourCc("IA44"));
    ASSERT_EQ(Blt(), S_OK);
    ASSERT_EQ(dispatches.size(), 2u);
    // Luma lies between Cr and Cb.
    EXPECT_EQ(palette(0, "LoadPalette0"), 0xFFF0515Au);
    EXPECT_EQ(palette(0, "LoadPalette1"), kGrey);
    EXPECT_EQ(palette(1, "LoadPalette0"), 0xFFF0515Au);
    // The second phase may keep the alpha that the first has written.
    EXPECT_EQ(dispatches[0].constants[63], 255);
    EXPECT_EQ(dispatches[0].surfaces.at(3).format, 327u);
    EXPECT_EQ(dispatches[0].surfaces.at(6).format, 335u);

    scene.video.surface = Surface(D3DDDIFMT_X8R8G8B8);
    scene.subStreams.resize(1);
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(palette(0, "LoadPalette0"), 0xFFFE0000u);
}

TEST_P(ContextCompositor, LinksAKeyAndABlendForEachStreamThatHasOne) {
    constexpr int kPacked = 1, kTwoPlanes = 2;
    Open(HighDefinition);
    scene.target = Surface(FourCc("UYVY"));
    scene.subStreams = {{Surface(FourCc("YUY2")), {0, 0, 32, 32}}};
    SetStreamState(1, DXVAHD_STREAM_STATE_ALPHA, DXVAHD_STREAM_STATE_ALPHA_DATA{TRUE, 0.5f});
    SetStreamState(
        1, DXVAHD_STREAM_STATE_LUMA_KEY, DXVAHD_STREAM_STATE_LUMA_KEY_DATA{TRUE, 0, 0.5f});
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_THAT(Components(),
        ElementsAre(kSetUp, kFill, kFirstLoad + kTwoPlanes, kSample + 6, kBlend + 1,
            kFirstLoad + kPacked, kSample + 3, kLumaKey, kBlend + 3, kFirstStore + kPacked, kEnd));
    EXPECT_THAT(
        std::span(dispatches[0].constants).subspan(56, 7), ElementsAre(0, 127, 0, 0, 1, 0, 2));
    EXPECT_EQ(Constants().alphas[0], 128);

    SetStreamState(1, DXVAHD_STREAM_STATE_ALPHA, DXVAHD_STREAM_STATE_ALPHA_DATA{TRUE, 0});
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_FALSE(dispatches[0].surfaces.contains(3));
}

TEST_P(ContextCompositor, PlacesEachLayerForTheFilterThatAllShare) {
    Open(VideoProcess);
    scene.subStreams.assign(2, {Surface(FourCc("AYUV"))});
    for (const bool isOneScaled : {false, true}) {
        scene.subStreams[1].destination.right = isOneScaled ? 64 : kWidth;
        ASSERT_EQ(Blt(), S_OK);
        EXPECT_EQ(dispatches[0].samplers[4] >> 14 & 7, isOneScaled);
        for (const float origin :
            {Constants().horizontalOrigins[1], Constants().verticalOrigins[1]})
            EXPECT_GT(origin, 0);
        EXPECT_NEAR(Constants().horizontalOrigins[1] * kWidth, isOneScaled ? 0.516 : 0.016, 0.001);
    }
}

TEST_P(ContextCompositor, StretchesTheSidesOfANarrowPictureOnAWideScreen) {
    Set("EnableNLAS", 1);
    SetFloat("NLASVerticalCrop", 0.125f);
    SetFloat("NLASHLinearRegion", 0.5f);
    SetFloat("NLASNonLinearCrop", 0.25f);
    Open(VideoProcess);
    scene.target = Surface(D3DDDIFMT_X8R8G8B8, 256, 144);
    scene.rect = {0, 0, 256, 144};
    scene.video = {Surface(FourCc("NV12"), 128, 96), scene.rect, {0, 0, 128, 96}};
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(dispatches[0].constants.size(), 160u);
    EXPECT_EQ(Constants().variant, 6);
    EXPECT_FLOAT_EQ(Constants().verticalOrigins[0], 6.0f / 96);

    // In millionths of the source; the right half mirrors the left.
    constexpr double kSteps[] = {480.7, 1442, 2403.3, 3364.6, 5249, 5249, 5249, 5249};
    ASSERT_EQ(dispatches[0].objects.size(), 16u * 9);
    double position = 1.0 / 24;
    for (uint32_t column = 0; column < 16; ++column) {
        const std::vector<uint32_t>& object = dispatches[0].objects[16 + column];
        const double step = kSteps[std::min(column, 15 - column)] / 1e6;
        ASSERT_EQ(object.size(), 16u);
        EXPECT_NEAR(std::bit_cast<float>(object[0]), position, 1e-4);
        EXPECT_EQ(object[8], 16 << 16 | 16 * column);
        EXPECT_NEAR(std::bit_cast<float>(object[12]), step, 1e-7);
        position += 16 * step;
    }
    const size_t allocations = kernel.Calls(sim::ECallback::Allocate);
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(kernel.Calls(sim::ECallback::Allocate), allocations);

    // A kernel can't stretch what lies above another layer, unless nothing is seen of that.
    Open(SubDevice);
    VpExtensionRequest request = MakeRequest();
    samples.push_back(
        MakeSample({Surface(D3DDDIFMT_X8R8G8B8), scene.rect}, EStreamKind::Background));
    request.sampleCount = samples.size();
    for (const auto& [right, variant] : {std::pair(256, 6), {240, 7}}) {
        samples[0].destinationRect.right = right;
        ASSERT_EQ(Send(EVpFunction::Blt, request), S_OK);
        EXPECT_EQ(Constants().variant, variant);
    }

    scene.video.source.bottom = 72;
    ASSERT_EQ(Blt(), S_OK);
    EXPECT_EQ(Constants().variant, 7);
}

TEST_P(ContextCompositor, LinksMoreKernelsThanItKeeps) {
    Open(VideoProcess);
    sim::SResource* surfaces[] = {Surface(FourCc("YUY2")), Surface(D3DDDIFMT_A8R8G8B8)};
    std::vector<std::vector<int>> kernels;
    for (uint32_t round = 0; round < 2 * 40; ++round) {
        scene.subStreams.clear();
        for (uint32_t bits = round % 40 + 1; bits > 1; bits /= 2)
            scene.subStreams.push_back({surfaces[bits % 2]});
        ASSERT_EQ(Blt(), S_OK);
        kernels.push_back(Components());
        ASSERT_EQ(std::ranges::count(kernels, kernels.back()), round / 40 + 1);
    }
}

} // namespace
} // namespace Media
