#include <algorithm>
#include <functional>

#include "media/decode/mpeg2_player.h"
#include "support/seeds.h"

namespace {

using enum EAdapterFlag;

class Mpeg2Stream : public Mpeg2PlayerTest {
protected:
    void TearDown() override { kernel.execution = sim::EExecution::AtOnce; }
};
ON_EACH_GENERATION(Mpeg2Stream);

TEST_P(Mpeg2Stream, ShowsWhatAnEncoderMade) {
    CPlayer progressive(*this, 80, 48, {});
    CPlayer interlaced(*this, 64, 64, {});
    const SMpeg2Stream first = EncodeMpeg2({.width = 80, .height = 48});
    const SMpeg2Stream second = EncodeMpeg2({.isInterlaced = true, .hasAlternateTools = true});
    for (size_t i = 0; i < first.size(); ++i) {
        progressive.Play(first[i]);
        interlaced.Play(second[i]);
    }
    progressive.Check();
    interlaced.Check();
}

TEST_P(Mpeg2Stream, GoesOnBehindJumpsAndLostPictures) {
    kernel.execution = sim::EExecution::Lagging;
    const SMpeg2Stream stream = EncodeMpeg2({.frames = 30, .framesInGroup = 6});
    CPlayer player(*this, 64, 64, {});
    player.Play({stream.begin(), stream.begin() + 8});
    player.Jump();
    // The first picture behind it needs no other, but those that follow need the group before.
    const auto begin =
        std::find_if(stream.begin() + 12, stream.end(), std::mem_fn(&SMpeg2Unit::StartsGroup));
    for (auto unit = begin; unit != stream.end(); ++unit) {
        if ((unit - begin) % 7 != 5)
            player.Play(*unit);
    }
    player.Check();
}

TEST_P(Mpeg2Stream, ShowsWhatHasComeOfPicturesWithLostSlices) {
    const SMpeg2Stream stream = EncodeMpeg2({.width = 688, .frames = 6, .framesInGroup = 1});
    for (const uint32_t variant : {0, 1, 2, 3}) {
        SetFlag(PartialMpeg2Pictures, variant & 1);
        Open();
        CPlayer player(*this, 688, 64, {.damagesLostSlices = (variant & 2) != 0});
        for (uint32_t number = 0; const std::set<uint32_t>& lost :
             {std::set<uint32_t>{2}, {1, 2, 3}, {1, 2}, {0, 2}, {3}, {0, 1, 2}})
            player.Play(stream[number++], lost);
        player.Check();
    }
}

TEST_P(Mpeg2Stream, ShowsStreamsMadeByChance) {
    for (const uint32_t seed : GetSeeds(30)) {
        std::mt19937 random(seed);
        const auto oneOf = [&](uint32_t count) -> uint32_t { return random() % count; };
        const bool fillsGaps = oneOf(2);
        SetFlag(PartialMpeg2Pictures, fillsGaps);
        SetFlag(TrimMpeg2Slices, oneOf(2));
        SetFlag(CheckMpeg2SliceOrder, oneOf(2));
        SetFlag(FillLeadingMpeg2Macroblocks, oneOf(2));
        SetFlag(NarrowVideoAddresses, oneOf(2));
        SetFlag(BlitsWaitForOtherContexts, oneOf(2));
        SetFlag(PadMediaBatches, oneOf(2));
        kernel.execution = oneOf(2) ? sim::EExecution::Lagging : sim::EExecution::AtOnce;
        kernel.queues.seed = seed;
        Open();
        const bool isParsed = oneOf(2);
        const uint32_t width = 1 + oneOf(6), height = 2 + 2 * oneOf(2);
        const uint32_t way = oneOf(3);
        const SPlay how{.guid = isParsed ? Media::DXVA2_ModeMPEG2_IDCT : Media::DXVA2_ModeMPEG2_VLD,
            .callsPerPicture = 1 + oneOf(2) * oneOf(4),
            .sharesResource = way == 0,
            .namesFirstFieldItself = oneOf(2) == 0,
            .copiesPictures = way == 1,
            .codesPairsOfRows = true,
            .countsSkipped = oneOf(2) == 0,
            .leavesOutSkipped = fillsGaps,
            .tellsNoZeroVectors = oneOf(2) == 0,
            .surfaceCount = 3 + oneOf(4)};
        SCOPED_TRACE(testing::Message()
                     << "seed " << seed << (isParsed ? ", macroblocks" : ", slices") << ", "
                     << how.callsPerPicture << " calls, way " << way << ", first field "
                     << how.namesFirstFieldItself);
        // The surfaces may end within the last macroblocks.
        const bool isCut = oneOf(2);
        const uint32_t columnsCut = isCut * 2 * oneOf(8);
        const uint32_t rowsCut = isCut * (2 * oneOf(8) + 16 * oneOf(2));
        CPlayer player(*this, 16 * width - columnsCut, 16 * height - rowsCut, how);
        player.Play(MakeMpeg2ByChance(seed, width, height, 8));
        player.Check();
        if (HasFailure())
            return;
    }
}

} // namespace
