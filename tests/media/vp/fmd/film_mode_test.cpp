#include <random>

#include "media/vp/fmd/dndi_analysis.h"
#include "media/vp/fmd/film_mode_control.h"
#include "media/vp/process/pass_engine.h"
#include "services/adapter_flag.h"
#include "support/media/pass_kernels.h"
#include "support/media/telecine.h"
#include "support/media/video_test.h"
#include "support/seeds.h"

namespace Media {
namespace {

constexpr uint32_t kDeinterlace = 0, kWeave = 1, kAsItIs = 2;

struct SPlayer {
    uint32_t Show(const FrameMeasurements& statistics) {
        return uint32_t(analysis.UpdateFilmMode({statistics, isBottomFirst, width, 480}));
    }
    uint32_t ShowNoisy(CTelecine& film) {
        FrameMeasurements statistics = film.Next();
        for (uint32_t differences = 0; differences < 6; ++differences)
            statistics[differences] += random() % 20000;
        return Show(statistics);
    }

    bool isBottomFirst = false;
    uint32_t width = 720;
    CDndiAnalysis analysis{};
    std::mt19937 random{1};
};

// Statistics come a frame late, so a frame is woven also when only the next one needs it.
void ExpectLock(SPlayer& player, CTelecine& film) {
    for (int frame = 0; frame < 30; ++frame)
        player.Show(film.Next());
    for (int frame = 0; frame < 30; ++frame) {
        const uint32_t decision = player.Show(film.Next());
        CTelecine next = film;
        next.Next();
        ASSERT_EQ(decision, film.IsCombed() || next.IsCombed() ? kWeave : kAsItIs) << frame;
    }
}

TEST(FilmMode, LocksOntoThreeTwoPulldownAndLetsGoForVideo) {
    for (SPlayer player :
        {SPlayer{false, 720}, SPlayer{true, 720}, SPlayer{false, 1920}, SPlayer{true, 1920}}) {
        SCOPED_TRACE(testing::Message() << player.isBottomFirst << " " << player.width);
        CTelecine film({3, 2}, player.isBottomFirst), video({1}, player.isBottomFirst);
        ExpectLock(player, film);

        // A seek, which lands in another phase.
        film.Next();
        player.analysis.ResetFilmMode();
        ExpectLock(player, film);

        for (int frame = 0; frame < 60; ++frame) {
            const uint32_t decision = player.Show(video.Next());
            ASSERT_TRUE(frame < 4 || decision == kDeinterlace) << frame;
        }
    }
}

TEST(FilmMode, DeinterlacesHdVideoThroughASingleFieldThatStandsStill) {
    for (const bool isBottomFirst : {false, true}) {
        SPlayer player{isBottomFirst, 1920};
        CTelecine video({1}, isBottomFirst);
        for (int frame = 0; frame < 60; ++frame) {
            FrameMeasurements statistics = video.Next();
            if (frame == 30)
                statistics[isBottomFirst] = 3000;
            ASSERT_EQ(player.Show(statistics), kDeinterlace) << frame;
        }
    }
}

TEST(FilmMode, DeinterlacesVideoThatCombsLikeFilmByChance) {
    std::mt19937 random(1);
    for (SPlayer player :
        {SPlayer{false, 720}, SPlayer{true, 720}, SPlayer{false, 1920}, SPlayer{true, 1920}}) {
        SCOPED_TRACE(testing::Message() << player.isBottomFirst << " " << player.width);
        CTelecine video({1}, player.isBottomFirst);
        for (int frame = 0; frame < 20000; ++frame) {
            FrameMeasurements statistics = video.Next();
            for (uint32_t differences = 0; differences < 6; ++differences)
                statistics[differences] += random() % 100000;
            ASSERT_EQ(player.Show(statistics), kDeinterlace) << frame;
        }
    }
}

TEST(FilmMode, FindsFilmBehindAnyVideo) {
    for (SPlayer player :
        {SPlayer{false, 720}, SPlayer{true, 720}, SPlayer{false, 1920}, SPlayer{true, 1920}}) {
        for (int scene = 0; scene < 600; ++scene) {
            SCOPED_TRACE(testing::Message()
                         << player.isBottomFirst << " " << player.width << ", scene " << scene);
            const bool isCombed = scene % 2 == 0;
            CTelecine video({1}, player.isBottomFirst);
            CTelecine film(isCombed ? std::vector{3, 2} : std::vector{2}, player.isBottomFirst);
            for (int frame = 0; frame < 30; ++frame)
                player.ShowNoisy(video);
            for (int frame = 0; frame < 40; ++frame) {
                const uint32_t decision = player.ShowNoisy(film);
                CTelecine next = film;
                next.Next();
                if (frame < 30)
                    continue;
                if (isCombed)
                    ASSERT_EQ(decision, film.IsCombed() || next.IsCombed() ? kWeave : kAsItIs);
                else
                    ASSERT_NE(decision, kWeave);
            }
        }
    }
}

// Where it isn't recognised, it is deinterlaced.
TEST(FilmMode, LeavesNoCombsInFilmOfFivePicturesInTwelveFields) {
    for (const uint32_t seed : GetSeeds(48)) {
        SPlayer player{seed % 2 == 1, seed % 4 < 2 ? 720u : 1920u};
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        player.random.seed(seed);
        CTelecine film({3, 2, 3, 2, 2}, player.isBottomFirst);
        for (uint32_t skipped = player.random() % 6; skipped > 0; --skipped)
            film.Next();
        for (int frame = 0; frame < 60; ++frame) {
            const uint32_t decision = player.ShowNoisy(film);
            CTelecine next = film;
            next.Next();
            const bool isCombed = film.IsCombed() || next.IsCombed();
            ASSERT_TRUE(frame < 10 || !isCombed || decision != kAsItIs) << frame;
        }
    }
}

TEST(FilmMode, DeinterlacesVideoBehindAnyFilm) {
    const std::vector<int> kCadences[] = {
        {3, 2}, {2, 3, 3, 2}, {2, 2, 2, 4}, {5, 5}, {6, 4}, {8, 7}, {2}, {3, 2, 3, 2, 2}};
    for (SPlayer player :
        {SPlayer{false, 720}, SPlayer{true, 720}, SPlayer{false, 1920}, SPlayer{true, 1920}}) {
        for (int scene = 0; scene < 160; ++scene) {
            SCOPED_TRACE(testing::Message()
                         << player.isBottomFirst << " " << player.width << ", scene " << scene);
            CTelecine film(kCadences[scene % 8], player.isBottomFirst);
            CTelecine video({1}, player.isBottomFirst);
            for (int frame = 60 + player.random() % 15; frame > 0; --frame)
                player.ShowNoisy(film);
            for (int frame = 0; frame < 40; ++frame) {
                const uint32_t decision = player.ShowNoisy(video);
                ASSERT_TRUE(frame < 20 || decision == kDeinterlace) << frame;
            }
        }
    }
}

// Whole pictures comb as well, some more than others.
TEST(FilmMode, LeavesNoisyFilmWhoseEveryFourthFrameIsShownTwiceAsItIs) {
    for (const uint32_t width : {720, 1920}) {
        SPlayer player{true, width};
        CTelecine film({2, 2, 2, 4}, true);
        int left = 0;
        for (int frame = 0; frame < 2000; ++frame)
            left += player.ShowNoisy(film) == kAsItIs;
        EXPECT_GT(left, 1900) << width;
    }
}

TEST(FilmMode, LeavesFilmWithTwoFieldsToEachPictureAsItIs) {
    SPlayer player;
    CTelecine film({2}, false);
    EXPECT_EQ(player.Show(film.Next()), kDeinterlace);
    for (int frame = 0; frame < 30; ++frame)
        player.Show(film.Next());
    EXPECT_EQ(player.Show(film.Next()), kAsItIs);
}

TEST(FilmMode, KeepsCountingThroughAStillPicture) {
    SPlayer player;
    CTelecine film({3, 2}, false);
    ExpectLock(player, film);
    for (int frame = 0; frame < 7; ++frame) {
        film.Next();
        EXPECT_TRUE(player.Show({100, 100, 100, 100, 100, 100}) == kWeave || !film.IsCombed());
    }
    ExpectLock(player, film);
}

TEST(FilmMode, TakesAnyStatistics) {
    std::mt19937 random(1);
    SPlayer player;
    const std::vector<int> kCadences[] = {
        {3, 2}, {2, 3, 3, 2}, {2, 2, 2, 4}, {5, 5}, {6, 4}, {8, 7}, {2}, {1}};
    for (int scene = 0; scene < 2000; ++scene) {
        player.isBottomFirst = random() % 2;
        player.width = random() % 2 ? 720 : 1920;
        if (random() % 4 == 0)
            player.analysis.ResetFilmMode();
        const bool isBottomFirst = random() % 2;
        CTelecine film(kCadences[random() % 8], isBottomFirst);
        for (int frame = random() % 40; frame > 0; --frame) {
            FrameMeasurements statistics = film.Next();
            if (random() % 8 == 0)
                statistics[random() % 11] = random() % 2 ? ~0u : random();
            ASSERT_LE(player.Show(statistics), kAsItIs);
        }
    }
}

class FilmModeBlts : public VideoTest {};
ON_EACH_GENERATION(FilmModeBlts);

TEST_P(FilmModeBlts, TellTheDeinterlacerToWeaveEachCombedFrame) {
    constexpr uint32_t kFirstRegister = 0x5000;
    SetFlag(EAdapterFlag::EdgeFilteringDeinterlace);
    PutPassKernels();
    filters.flags = 22; // wants film, statistics and the best deinterlacer
    for (const EInterface interface : {EInterface::HighDefinition, EInterface::SubDevice,
             EInterface::VideoProcess, EInterface::Variant}) {
        SCOPED_TRACE(int(interface));
        scene = {};
        ASSERT_EQ(OpenProcessor(interface, ERenderer::Own), S_OK);
        scene.format = ESampleFormat::EvenFieldFirst;
        scene.previous = Surface(FourCc("NV12"));
        for (CTelecine film({3, 2}, false); scene.frame < 35; ++scene.frame) {
            const bool wasCombed = film.IsCombed();
            for (uint32_t address = kFirstRegister; const uint32_t value : film.Next())
                kernel.mediaRegisters[std::exchange(address, address + 4)] = value;
            std::swap(scene.previous, scene.video.surface);
            scene.isSecondField = false;
            ASSERT_EQ(Blt(), S_OK);
            if (scene.frame >= 25) {
                ASSERT_EQ(dispatches.at(0).samplers[7] >> 8 & 3,
                    wasCombed || film.IsCombed() ? kWeave : kAsItIs)
                    << scene.frame;
            }
            scene.isSecondField = true;
            ASSERT_EQ(Blt(), S_OK);
        }
    }
}

// On the generations whose kernels measure and weave.
class FilmModePasses : public MediaTest {
protected:
    void SetUp() override {
        PutPassKernels();
        kernel.keepsSubmissions = true;
        OpenAs(Dovr3D::kGeneration5);
        ASSERT_TRUE(engine.emplace(GetMediaDevice()).Initialize());
        filmMode.emplace(*engine);
        kernel.onMediaBatch = [this](const sim::SMediaBatch& batch) {
            const sim::SMediaDispatch& run = batch.dispatches.at(0);
            if (!run.surfaces.contains(18))
                return copies.push_back(run);
            measurements.push_back(run);
            // One strip tells it all. The surface is tiled, in columns of 16 bytes.
            std::ranges::fill(run.surfaces.at(18).memory, 0);
            const auto r = film.Next();
            const uint32_t words[2][4] = {{r[5], r[6], r[3], r[4]}, {r[0], r[1], r[2]}};
            for (const int column : {0, 1})
                std::memcpy(
                    &run.surfaces.at(18).memory[512 * column], words[column], sizeof words[0]);
        };
    }

    void MakeFrames(EMediaFormat format, uint32_t width, uint32_t height) {
        for (COwnedSurface& frame : frames)
            ASSERT_EQ(frame.Create(GetMediaDevice(), format, width, height, 0x802000), S_OK);
        ASSERT_TRUE(filmMode->CreateSurfaces(width, height));
    }
    // Whether a woven frame is shown in the source's place.
    bool Blt(int64_t time) {
        VpProcessBlt blt{};
        blt.source = blt.next = frames[0];
        blt.previous = frames[1];
        blt.field = {true, true};
        const int64_t passed = time - std::exchange(lastTime, time);
        filmMode->ProcessFrame(blt, passed == 0   ? ESuccession::Same
                                    : passed == 1 ? ESuccession::Next
                                                  : ESuccession::Break);
        EXPECT_EQ(blt.field.isInterlaced, blt.source.resource == frames[0].resource);
        return !blt.field.isInterlaced;
    }

    std::optional<CPassEngine> engine;
    std::optional<VpFilmMode> filmMode;
    int64_t lastTime = 0;
    std::array<COwnedSurface, 2> frames;
    CTelecine film{{3, 2}, false};
    std::vector<sim::SMediaDispatch> measurements, copies;
};
INSTANTIATE_TEST_SUITE_P(, FilmModePasses, testing::Values(sim::kGeneration6), NameOfGeneration);

TEST_P(FilmModePasses, MeasureEachFrameOnceInStrips) {
    MakeFrames(EMediaFormat::UYVY, 720, 480);
    EXPECT_FALSE(Blt(2));
    EXPECT_FALSE(Blt(2));
    ASSERT_EQ(measurements.size(), 1u);
    EXPECT_TRUE(copies.empty());
    ASSERT_EQ(measurements[0].objects.size(), 29u);
    const std::vector<uint32_t>& last = measurements[0].objects.back();
    EXPECT_EQ(last[0], 456u << 16 | 8);
    EXPECT_EQ(last[1], 56u);
    EXPECT_EQ(last[5] >> 24, 44u);
    EXPECT_THAT(std::span(measurements[0].constants).subspan(4, 3), testing::ElementsAre(1, 0, 2));

    // More strips than the statistics have rows, and frames of two formats.
    MakeFrames(EMediaFormat::NV12, 64, 2080);
    Blt(3);
    MakeFrames(EMediaFormat::NV12, 64, 64);
    ASSERT_EQ(frames[1].Create(GetMediaDevice(), EMediaFormat::YUY2, 64, 64), S_OK);
    Blt(4);
    EXPECT_EQ(measurements.size(), 1u);
}

TEST_P(FilmModePasses, ShowWovenFramesWhileTheCadenceHolds) {
    MakeFrames(EMediaFormat::NV12, 64, 64);
    int64_t time = 2;
    for (; time < 32; ++time) {
        Blt(time);
        Blt(time);
    }
    for (; time < 42; ++time) {
        copies.clear();
        EXPECT_TRUE(Blt(time));
        EXPECT_TRUE(Blt(time));
        ASSERT_EQ(copies.size(), 1u);
        EXPECT_EQ(copies[0].constants[22], film.IsCombed() ? 4 : 1);
        EXPECT_EQ(copies[0].objects.size(), 4u * 8);
        EXPECT_EQ(copies[0].surfaces.size(), 5u);
        EXPECT_TRUE(copies[0].surfaces.at(7).isWritten);
    }
    EXPECT_FALSE(Blt(time + 100));
}

} // namespace
} // namespace Media
