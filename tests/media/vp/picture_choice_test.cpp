/*
 * Checks which field of an interlaced frame is chosen for a target time, once with `ChoosePicture`
 * and once with `ChooseField`. Both get the same times, but the first turns to the later field
 * sooner. Each case runs with either field order, which must not change the answer.
 */
#include "media/vp/picture_choice.h"

#include "support/machine.h"

namespace Media {
namespace {

constexpr int64_t kStart = 7'000'000;
// In units of 100 ns, a frame of 40 ms.
constexpr int64_t kEnd = kStart + 400'000;

TEST(PictureChoice, GivesEachFieldTheTimeThatPlayersAskForItAt) {
    struct SCase {
        int64_t start, end, target;
        bool isLaterOnDevice; // a video-process device
        bool isLaterElsewhere;
    };
    // With a length of 400,000, a tenth is early for both, a quarter is late for `ChoosePicture`
    // alone, and one unit short of half is late for both. When the end is 0 or equals the start,
    // 200,000 after the start counts as late for both.
    constexpr SCase kCases[] = {
        {kStart, kEnd, kStart, false, false},
        {kStart, kEnd, kStart + 40'000, false, false},
        {kStart, kEnd, kStart + 100'000, true, false},
        {kStart, kEnd, kStart + 199'999, true, true}, // a rounded half
        {kStart, kEnd, kEnd - 1, true, true},
        // Nobody knows when the frame ends.
        {kStart, kStart, kStart, false, false},
        {kStart, kStart, kStart + 200'000, true, true},
        {kStart, 0, kStart + 200'000, true, true},
        {0, 0, 0, false, false},
    };
    for (const auto& [start, end, target, isLaterOnDevice, isLaterElsewhere] : kCases) {
        SCOPED_TRACE(testing::Message() << start << " to " << end << ", at " << target);
        for (const ESampleFormat format :
            {ESampleFormat::EvenFieldFirst, ESampleFormat::OddFieldFirst}) {
            DXVADDI_VIDEOSAMPLE sample{};
            sample.Start = start;
            sample.End = end;
            sample.SampleFormat = MakeSampleFormat(format);
            EXPECT_EQ(ChoosePicture({&sample, 1}, target).field.ShowsLaterField(), isLaterOnDevice);
            EXPECT_EQ(ChooseField(format, start, end, target).ShowsLaterField(), isLaterElsewhere);
        }
    }
}

} // namespace
} // namespace Media
