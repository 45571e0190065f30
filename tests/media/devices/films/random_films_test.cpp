// Films by chance, through each interface, with a hardware context and without. Whatever a player
// does, its viewer sees the pictures that are due.
#include <algorithm>
#include <sstream>

#include "media/devices/films/film_test.h"
#include "media/devices/films/viewer.h"
#include "support/seeds.h"

namespace Media {
namespace {

class RandomFilms : public FilmTest {
protected:
    std::vector<SShownPicture> Play(const SScreening& screening) {
        Open(screening);
        std::vector<SShownPicture> shown;
        for (const SPaint& paint : screening.paints)
            shown.push_back(Show(paint));
        return shown;
    }

    // What a viewer sees depends on nothing but the film.
    static void ExpectSame(const SScreening& screening, const std::vector<SShownPicture>& shown,
        const std::vector<SShownPicture>& expected) {
        const auto [wrong, due] = std::ranges::mismatch(shown, expected);
        if (wrong == shown.end())
            return;
        std::ostringstream story;
        const size_t end = wrong - shown.begin() + 1;
        for (size_t at = end - std::min<size_t>(end, 20); at < end; ++at)
            story << "\n  " << screening.paints[at] << ": " << shown[at];
        ADD_FAILURE() << "shows another picture than " << *due << story.str();
    }
};
ON_EACH_GENERATION(RandomFilms);

TEST_P(RandomFilms, ShowThePicturesThatAreDue) {
    for (const uint32_t seed : GetSeeds(20)) {
        const SScreening screening = SScreening::Make(seed, true);
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", " << screening);
        Open(screening);
        CViewer viewer(screening);
        std::ostringstream story;
        for (const SPaint& paint : screening.paints) {
            const SShownPicture shown = Show(paint);
            story << "\n  " << paint << ": " << shown;
            if (const std::string fault = viewer.FindFault(paint, shown); !fault.empty()) {
                ADD_FAILURE() << fault << story.str();
                break;
            }
        }
    }
}

TEST_P(RandomFilms, AreTheSameHoweverOftenTheyArePainted) {
    for (const uint32_t seed : GetSeeds(6)) {
        const SScreening screening = SScreening::Make(seed, false);
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", " << screening);
        SScreening once = screening;
        once.paints.erase(std::ranges::unique(once.paints).begin(), once.paints.end());
        if (once.paints.size() == screening.paints.size())
            continue;
        const std::vector<SShownPicture> shownOnce = Play(once);
        std::vector<SShownPicture> expected;
        size_t at = 0;
        for (const SPaint& paint : screening.paints) {
            at += paint != once.paints[at];
            expected.push_back(shownOnce[at]);
        }
        ExpectSame(screening, Play(screening), expected);
    }
}

// No film is taken for one that goes on. The noise is that of the source.
TEST_P(RandomFilms, AreTheSameForWhoBeginsWithThemAtASeek) {
    const auto isBreak = [](const SPaint& paint, const SPaint& next) {
        return next.frame != paint.frame && next.GetFrameBefore() != paint.frame;
    };
    for (const uint32_t seed : GetSeeds(6)) {
        const SScreening screening = SScreening::Make(seed, false);
        const auto before = std::ranges::adjacent_find(screening.paints, isBreak);
        // Without a hardware context a film's cadence outlives a seek.
        const bool keepsCadence = screening.isTelecined && screening.renderer == ERenderer::Own;
        if (before == screening.paints.end() || screening.interface == EInterface::SubDevice ||
            keepsCadence)
            continue;
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", " << screening);
        SScreening rest = screening;
        rest.paints.assign(before + 1, screening.paints.end());
        std::vector expected = Play(screening), shown = Play(rest);
        expected.erase(expected.begin(), expected.end() - rest.paints.size());
        for (std::vector<SShownPicture>* pictures : {&expected, &shown}) {
            for (SShownPicture& picture : *pictures)
                picture.strength = 0;
        }
        ExpectSame(rest, shown, expected);
    }
}

// Kernels and the enhancement engine have contexts of their own.
TEST_P(RandomFilms, AreTheSameOnAGpuThatLags) {
    SetFlag(EAdapterFlag::MediaSemaphores);
    SetFlag(EAdapterFlag::BlitsWaitForOtherContexts);
    for (const uint32_t seed : GetSeeds(6)) {
        const SScreening screening = SScreening::Make(seed, false);
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", " << screening);
        kernel.execution = sim::EExecution::AtOnce;
        const std::vector<SShownPicture> expected = Play(screening);
        kernel.execution = sim::EExecution::Lagging;
        kernel.lag = 100;
        kernel.queues.seed = seed;
        ExpectSame(screening, Play(screening), expected);
    }
}

TEST_P(RandomFilms, AreWovenHoweverTheirFramesAreCounted) {
    for (const ERenderer renderer : {ERenderer::Context, ERenderer::Own}) {
        SScreening screening = {.interface = EInterface::HighDefinition,
            .renderer = renderer,
            .format = ESampleFormat::EvenFieldFirst,
            .isTelecined = true};
        for (int32_t frame = 1; frame < 30; ++frame) {
            for (const bool isLaterField : {false, true})
                screening.paints.push_back(
                    {.frame = frame, .framesBack = 1, .isLaterField = isLaterField});
        }
        const std::vector<SShownPicture> expected = Play(screening);
        EXPECT_TRUE(expected.back().isWoven);
        screening.firstNumber = 1;
        ExpectSame(screening, Play(screening), expected);
        screening.countsFields = false;
        ExpectSame(screening, Play(screening), expected);
    }
}

TEST_P(RandomFilms, AreDenoisedAtOnceWhileTheyStandStill) {
    for (const EInterface interface :
        {EInterface::VideoProcess, EInterface::HighDefinition, EInterface::SubDevice}) {
        for (const ERenderer renderer : {ERenderer::Context, ERenderer::Own}) {
            SScreening screening = {.interface = interface,
                .renderer = renderer,
                .format = ESampleFormat::EvenFieldFirst};
            for (const bool isLaterField : {false, true, true})
                screening.paints.push_back(
                    {.frame = 2, .framesBack = 1, .isLaterField = isLaterField});
            screening.paints.back().filters.denoises = true;
            SCOPED_TRACE(testing::Message() << screening);
            EXPECT_TRUE(Play(screening).back().isDenoised);
        }
    }
}

// What was kept of the size before is gone.
TEST_P(RandomFilms, AreTheSameWhenTheyArePaintedAgainInAnotherSize) {
    for (const ERenderer renderer : {ERenderer::Context, ERenderer::Own}) {
        SScreening screening = {.renderer = renderer};
        for (const int32_t frame : {1, 2, 2})
            screening.paints.push_back({.frame = frame, .filters = {.denoises = true}});
        for (SPaint& paint : std::span(screening.paints).last(2))
            paint.video = {FourCc("YUY2"), 160, 96};
        const std::vector<SShownPicture> shown = Play(screening);
        EXPECT_TRUE(shown[1].isDenoised);
        EXPECT_EQ(shown[2], shown[1]);
    }
}

// The noise is that of the film, whichever of its frames a slow player leaves out.
TEST_P(RandomFilms, AreDenoisedAsEverWhereFramesAreLeftOut) {
    for (const EInterface interface :
        {EInterface::VideoProcess, EInterface::HighDefinition, EInterface::SubDevice}) {
        for (const ERenderer renderer : {ERenderer::Context, ERenderer::Own}) {
            for (const ESampleFormat format :
                {ESampleFormat::Progressive, ESampleFormat::EvenFieldFirst}) {
                SScreening all = {.interface = interface,
                    .renderer = renderer,
                    .format = format,
                    .denoise = SScreening::EDenoise::Measured};
                for (int32_t frame = 1; frame < 20; ++frame)
                    all.paints.push_back(
                        {.frame = frame, .framesBack = 1, .filters = {.denoises = true}});
                SCOPED_TRACE(testing::Message() << all);
                SScreening some = all;
                std::erase_if(some.paints, [](const SPaint& paint) { return paint.frame % 2; });
                const uint32_t expected = Play(all).back().strength;
                EXPECT_EQ(Play(some).back().strength, expected);
                all.surfaces = SScreening::ESurfaces::SharedCopies;
                EXPECT_EQ(Play(all).back().strength, expected);
            }
        }
    }
}

TEST_P(RandomFilms, AreTheSameBesideAnotherProcessor) {
    for (const uint32_t seed : GetSeeds(6)) {
        const SScreening screening = SScreening::Make(seed, false);
        if (screening.interface == EInterface::SubDevice)
            continue;
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", " << screening);
        const std::vector<SShownPicture> alone = Play(screening);
        Open(screening);
        HANDLE other = std::exchange(processor, nullptr);
        ASSERT_EQ(OpenProcessor(screening.interface, screening.renderer), S_OK);
        std::vector<SShownPicture> shown;
        const auto changeProcessor = [&] { std::swap(processor, other); };
        for (const SPaint& paint : screening.paints) {
            shown.push_back(Show(paint));
            changeProcessor();
            SPaint another = paint;
            another.frame += 1000;
            another.film += 2;
            Show(another);
            changeProcessor();
        }
        CloseProcessor();
        processor = other;
        ExpectSame(screening, shown, alone);
    }
}

} // namespace
} // namespace Media
