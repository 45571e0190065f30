#include <gmock/gmock.h>

#include "media/hw/common/colour_conversion.h"
#include "media/hw/common/denoise_state.h"
#include "media/hw/common/enhancement_state.h"
#include "media/hw/common/media_kernel.h"
#include "media/hw/common/sampler_state.h"
#include "services/platform_descriptor.h"

namespace {

using namespace Media;
using enum EColourConversion;
using testing::ElementsAre;

TEST(MediaColours, AgreeWithTheStandards) {
    const struct {
        EColourConversion mode;
        uint32_t from, to;
    } cases[] = {
        {Bt601ToRgb, 0x80108080, 0x80000000},
        {Bt601ToRgb, 0x00EB8080, 0x00FFFFFF},
        {Bt601ToRgb, 0x00515AF0, 0x00FE0000},
        {Bt709ToRgb, 0x003F66F0, 0x00FF0000},
        {RgbToBt601, 0x01FF0000, 0x01F0515A},
        {RgbToBt709, 0x00FF0000, 0x00F03F66},
        {RgbToBt709, 0x000000FF, 0x007620F0},
        {YuvToYuv, 0x01020304, 0x01040203},
        {Bt601ToBt709, 0x00808080, 0x00807F80},
    };
    for (const auto& [mode, from, to] : cases)
        EXPECT_EQ(ConvertPaletteEntry(from, mode), to) << std::hex << from;
    EXPECT_EQ(MediaHw_ConvertColor(0x00FF0000, RgbToBt601), 0x00F05159u);
    EXPECT_EQ(MediaHw_GetColorConversionMode(EColourSpace::ExtendedBt709, EColourSpace::Bt601),
        Bt709ToBt601);
    EXPECT_FALSE(MediaHw_GetColorConversionMode(EColourSpace::Luma, EColourSpace::Rgb));
}

TEST(MediaStates, SharpnessBendsAt44AndEndsAt63) {
    for (const auto& [strength, gain, near, far] :
        {std::array{44u, 44u, 5u, 7u}, {45, 45, 6, 8}, {200, 63, 16, 31}}) {
        const ScalerSamplerState state(Dovr3D::kGeneration7, false, {.sharpness = strength});
        EXPECT_THAT(
            std::span(state.words, 4), ElementsAre(0, 0, 0x801 | far << 16 | far << 21 | far << 26,
                                           0x72100000 | gain << 14 | near << 6 | near));
        const ScalerSamplerState latest(Dovr3D::kGeneration7_5, false, {.sharpness = strength});
        EXPECT_THAT(std::span(latest.words, 4),
            ElementsAre(gain | 1 << 6 | 8 << 12 | near << 18 | near << 23, 0,
                1 << 8 | 2 << 11 | 7 << 14 | far << 17 | far << 22 | far << 27, 0));
    }
}

TEST(MediaStates, DenoiseFollowsStrengthOrNoise) {
    EXPECT_EQ(SDenoiseParameters::FromStrength(40).level, 10u);
    EXPECT_EQ(SDenoiseParameters::FromStrength(40).temporalDifference, 0u);
    const DndiSamplerState state(
        Dovr3D::kGeneration6, {.luma = SDenoiseParameters::FromStrength(64), .denoises = true});
    EXPECT_THAT(std::span(state.words, 3), ElementsAre(0x90D00828, 0x0E084228, 0x10040114));

    for (const auto& [noise, isLarge, level] : {std::tuple(150u, true, 1u), {275, true, 2},
             {350, true, 3}, {350, false, 4}, {9000, false, 12}})
        EXPECT_EQ(SDenoiseParameters::FromNoiseLevel(noise, isLarge).level, level);
    EXPECT_EQ(SmoothNoiseLevel(10, 5, UINT32_MAX), 5u);
}

TEST(MediaStates, TheEnhancementEngineHasTheSamplersWordsOneLater) {
    const SDndiParameters parameters = {.isTopFieldFirst = true, .isProgressive = true};
    const DndiSamplerState sampler(Dovr3D::kGeneration7, parameters);
    const VeboxDndiState engine(parameters);
    EXPECT_THAT(std::span(engine.words + 1, 8), testing::ElementsAreArray(sampler.words));
}

TEST(MediaStates, TheUsualSkinToneIsTheOneThatTheStateBeginsWith) {
    EnhancementState plain, usual;
    plain.EnableSkinTones();
    usual.SetSkinToneLevel(3);
    EXPECT_THAT(usual.words, testing::ElementsAreArray(plain.words));

    usual.SetToneCurve({{64, 128, 256, 512, 940}, {0, 4, 8, 12}, {1, 2, 3, 4}});
    EXPECT_THAT(std::span(usual.words + 30, 4),
        ElementsAre(0x80402010, 0xEBEBEBEB, 0xEBEBEBEB, 0x60030201));
    EXPECT_THAT(std::span(usual.words + 36, 2), ElementsAre(0x00020001, 0x00040003));
}

TEST(MediaKernelFiles, GiveOnlyKernelsThatLieInside) {
    std::vector<uint32_t> words = {0, 200, 400, 300, 0xFFFFFFF0};
    words.resize(105);
    const std::span file(reinterpret_cast<const uint8_t*>(words.data()), 4 * words.size());
    std::vector<size_t> sizes;
    for (uint32_t kernel = 0; kernel < 5; ++kernel)
        sizes.push_back(GetKernelOfFile(file, 4, kernel, 1).size());
    EXPECT_THAT(sizes, ElementsAre(72, 200, 0, 0, 0));
    EXPECT_TRUE(GetKernelOfFile(file.first(19), 4, 0, 1).empty());
}

} // namespace
