#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "media/hw/common/scaler_tables.h"
#include "media/hw/common/tone_curve.h"
#include "media/hw/filters/film_mode_detector.h"
#include "media/hw/kernels/kernel_cache.h"
#include "support/media/telecine.h"

using namespace Media;

TEST(FilmModeDetector, LocksOnto32AndStaysOffForVideo) {
    MediaHwFilmModeDetector film, video;
    EFilmWeave weave{};
    for (uint32_t frame = 0; frame < 40; ++frame) {
        const uint32_t first = frame % 5 == 1 ? 300 : 90000, second = frame % 5 == 4 ? 300 : 90000;
        weave = film.Run({first, second, 50000, 50000, 50000, 1000, 0, 0, 0, 0, 0}, 1);
        video.Run({90000, 90000, 50000, 50000, 50000, 1000, 0, 0, 0, 0, 0}, 1);
    }
    EXPECT_EQ(film.GetCadence(), kPulldown32);
    EXPECT_NE(weave, EFilmWeave::None);
    EXPECT_EQ(video.GetCadence(), kVideo);
}

TEST(FilmModeDetector, TellsTheCadencesApartInBothFieldOrders) {
    const std::tuple<std::vector<int>, ECadence, ECadence> kCases[] = {
        {{3, 2}, kPulldown23, kPulldown32},
        {{6, 4}, kCadence64, kCadence64},
        {{2, 2, 2, 4}, kCadence2224, kCadence2224},
        {{2, 3, 3, 2}, kCadence2332, kOtherCadence2332},
        {{3, 2, 2, 3}, kVideo, kCadence2332},
        {{5, 5}, kCadence55, kCadence55},
        {{8, 7}, kCadence87, kCadence87},
        {{2}, kUndetermined, kUndetermined},
    };
    for (const auto& [fields, topFirst, bottomFirst] : kCases) {
        for (const bool isBottomFirst : {false, true}) {
            SCOPED_TRACE(testing::PrintToString(std::pair(fields, isBottomFirst)));
            MediaHwFilmModeDetector detector;
            CTelecine film(fields, isBottomFirst);
            for (uint32_t frame = 0; frame < 80; ++frame) {
                FieldStatistics statistics;
                std::copy_n(film.Next().begin(), statistics.size(), statistics.begin());
                const EFilmWeave weave = detector.Run(statistics, isBottomFirst ? 1 : 2);
                if (frame < 60)
                    continue;
                ASSERT_EQ(detector.GetCadence(), isBottomFirst ? bottomFirst : topFirst);
                ASSERT_FALSE(film.IsCombed() && weave == EFilmWeave::Second);
            }
        }
    }
}

TEST(FilmModeDetector, LetsGoOfFilmWhereTheVideoBehindItHesitates) {
    std::mt19937 random(1);
    for (int scene = 0; scene < 1000; ++scene) {
        const bool isBottomFirst = scene % 2;
        MediaHwFilmModeDetector detector;
        const auto show = [&](CTelecine& film, bool hesitates) {
            FieldStatistics statistics;
            std::copy_n(film.Next().begin(), statistics.size(), statistics.begin());
            for (uint32_t differences = 0; differences < 6; ++differences)
                statistics[differences] += random() % 20000;
            if (hesitates && random() % 4 == 0)
                statistics[random() % 2] = 3000;
            return detector.Run(statistics, isBottomFirst ? 1 : 2);
        };
        CTelecine film({3, 2}, isBottomFirst), video({1}, isBottomFirst);
        for (int frame = 60 + random() % 15; frame > 0; --frame)
            show(film, false);
        EFilmWeave weave{};
        for (int frame = 0; frame < 100; ++frame)
            weave = show(video, frame < 20);
        ASSERT_EQ(weave, EFilmWeave::None) << "scene " << scene;
    }
}

// From the weights of red and blue in luma, by which the standards define themselves.
TEST(ColourMatrices, AgreeWithTheStandards) {
    using enum EColourSpace;
    using Colour = std::array<double, 3>;
    const auto encode = [](const Colour& rgb, EColourSpace space) {
        const double red = space == Bt601 ? 0.299 : 0.2126, blue = space == Bt601 ? 0.114 : 0.0722;
        const double luma = red * rgb[0] + (1 - red - blue) * rgb[1] + blue * rgb[2];
        return space == Rgb
                   ? rgb
                   : Colour{16 + luma * 219 / 255, 128 + (rgb[2] - luma) / (1 - blue) * 112 / 255,
                         128 + (rgb[0] - luma) / (1 - red) * 112 / 255};
    };
    for (const Colour& rgb : {Colour{}, {255, 0, 0}, {0, 255, 0}, {0, 0, 255}}) {
        for (const EColourSpace from : {Rgb, Bt601, Bt709}) {
            for (const EColourSpace to : {Rgb, Bt601, Bt709}) {
                const Colour given = encode(rgb, from);
                // Between the standards, luma and chroma are taken to have one range.
                const double tolerance = from == Rgb || to == Rgb ? 0.1 : 1.5;
                for (uint32_t row = 0; row < 3; ++row) {
                    const float* factors = &(*MediaHw_GetCscMatrix(from, to))[4 * row];
                    EXPECT_NEAR(
                        std::inner_product(given.begin(), given.end(), factors, double{factors[3]}),
                        encode(rgb, to)[row], tolerance)
                        << int(from) << " to " << int(to);
                }
            }
        }
    }
}

TEST(ScalerTables, EachPhaseSumsTo64) {
    CScalerTables tables;
    for (const float scale : {0.1f, 0.5f, 1.0f, 2.0f}) {
        for (const AvsState::SPhase& phase :
            tables.GetAvsState(EMediaFormat::NV12, scale, 1).phases)
            EXPECT_EQ(std::accumulate(phase.horizontalLuma, phase.horizontalLuma + 8, 0), 64);
    }
    EXPECT_EQ(tables.GetAvsState(EMediaFormat::NV12, 2, 1).phases[0].horizontalLuma[3], 64);
    EXPECT_EQ(tables.GetAvsState(EMediaFormat::X8R8G8B8, 0.5f, 1).phases[8].horizontalLuma[1], 0);
}

TEST(ToneCurve, DividesByReciprocalsAndLeavesAnEmptyFrameAlone) {
    EXPECT_EQ(AceDivide(1, 1, 10), 1024);
    EXPECT_EQ(AceDivide(-3, 2, 10), -1536);
    SAceCurve curve;
    std::array<uint16_t, 128> bins;
    bins.fill(100);
    AceComputeToneCurve(curve, bins);
    EXPECT_NE(curve.slopes, curve.kEvenSlopes);
    bins.fill(0);
    AceComputeToneCurve(curve, bins);
    EXPECT_EQ(curve.points, curve.kEvenPoints);
}

TEST(ToneCurve, FollowsABrighterSceneStepByStep) {
    std::array<uint16_t, 128> dark{}, bright{};
    for (uint32_t bin = 0; bin < 64; ++bin) {
        dark[bin + 8] = 100 - bin;
        bright[119 - bin] = 100 - bin;
    }
    SAceCurve curve, goal;
    AceComputeToneCurve(curve, dark);
    AceComputeToneCurve(goal, bright);
    const auto getDistance = [&] { return std::abs(goal.points[2] - curve.points[2]); };
    for (int32_t distance = getDistance(), frame = 0; frame < 3; ++frame) {
        AceComputeToneCurve(curve, bright);
        EXPECT_LT(getDistance(), distance) << frame;
        EXPECT_GT(getDistance(), 0) << frame;
        distance = getDistance();
    }
}

// As the hardware reads it: from each point on luma rises from that point's level.
TEST(ToneCurve, HasNoStepsAfterACut) {
    std::array<uint16_t, 128> bins;
    std::array<uint32_t, 256> fineBins;
    SAceCurve curve, fineCurve;
    for (const uint32_t middle : {150, 50, 150}) {
        for (uint32_t luma = 0; luma < 256; ++luma)
            fineBins[luma] = bins[luma / 2] = luma / 30 == middle / 30 ? 5000 : 200;
        for (uint32_t frame = 0; frame < 100; ++frame) {
            AceComputeToneCurve(curve, bins);
            AceComputeToneCurve256(fineCurve, fineBins);
            for (const SAceCurve& computed : {curve, fineCurve}) {
                EnhancementState state;
                state.SetToneCurve(computed);
                const auto* bytes = reinterpret_cast<const uint8_t*>(state.words);
                const int32_t levels[] = {16, bytes[132], bytes[133], bytes[134], 235};
                for (uint32_t piece = 0; piece < 4; ++piece) {
                    const int32_t slope = state.words[36 + piece / 2] >> piece % 2 * 16 & 0x7FF;
                    const int32_t run = bytes[121 + piece] - bytes[120 + piece];
                    ASSERT_NEAR(levels[piece] + run * slope / 1024, levels[piece + 1], 3)
                        << "frame " << frame << " behind a cut to " << middle;
                }
            }
        }
    }
}

TEST(KernelCache, HashWidensBytesWithTheirSign) {
    EXPECT_EQ(MediaHw_Fnv1aHash(std::as_bytes(std::span("abc", 3))), 0x1A47E90Bu);
    EXPECT_EQ(MediaHw_Fnv1aHash(std::as_bytes(std::span("\x80", 1))), 0x04F3B29Fu);
}
