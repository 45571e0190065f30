#include "media/vp/picture_choice.h"

namespace Media {

using enum ESampleFormat;

SFieldChoice ChooseField(
    ESampleFormat format, int64_t start, int64_t end, int64_t targetTime, uint32_t firstShare) {
    if (format == SingleEvenField || format == SingleOddField)
        return {.isInterlaced = true, .isBottomField = format == SingleOddField};
    if (format != EvenFieldFirst && format != OddFieldFirst)
        return {};
    // A client that doesn't know when a frame ends asks for its first field at the start.
    const uint64_t length = start < end ? uint64_t(end) - uint64_t(start) : 0;
    const bool isSecond =
        targetTime > start &&
        uint64_t(targetTime) - uint64_t(start) + kTimeTolerance >= length / firstShare;
    const bool isBottomFirst = format == OddFieldFirst;
    return {true, true, isSecond != isBottomFirst, isBottomFirst};
}

SPictureChoice ChoosePicture(std::span<const DXVADDI_VIDEOSAMPLE> video, int64_t targetTime) {
    const auto getFormat = [&](uint32_t place) {
        return GetSampleFormat(video[place].SampleFormat);
    };
    SPictureChoice choice;
    const bool areAlike = video.size() > 1 && getFormat(0) == getFormat(1);
    if (areAlike || (video.size() > 1 && IsDescribed(getFormat(1))))
        choice.shown = 1;
    if (areAlike)
        choice.before = 0;
    if (areAlike && video.size() > 2)
        choice.after = 2;
    const DXVADDI_VIDEOSAMPLE& shown = video[choice.shown];
    choice.field =
        ChooseField(getFormat(choice.shown), shown.Start, shown.End, targetTime, kPlayersShare);
    return choice;
}

} // namespace Media
