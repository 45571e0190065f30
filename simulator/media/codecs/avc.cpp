/*
 * Decodes an H.264 picture: reads its commands into slices, replays these into planes, stores the
 * planes in the target and leaves the vectors for later pictures. A picture without slice data, or
 * without a slice worth decoding, writes nothing.
 */
#include <algorithm>

#include "simulator/gpu/bits.h"
#include "simulator/media/codecs/avc_replay.h"

namespace sim {

void DecodeAvcPicture(const SVideoPicture& picture, CLeftData& leftData) {
    const auto hasData = [](const SVideoCommand& command) {
        return command.name == "AvcSliceData" && !command.data.empty();
    };
    if (std::ranges::none_of(picture.commands, hasData))
        return;
    const auto coded = ReadAvcPicture(picture, leftData);
    // A damaged header may leave a single row of macroblocks for two fields.
    const bool hasRows = coded->sequence.hasFramesOnly || coded->sequence.heightInMbs > 1;
    if (coded->slices.empty() || !hasRows)
        return;
    CAvcReplay replay(picture);
    const SPicturePlanes planes = replay.Decode(*coded);
    const ERows rows = !coded->isField ? ERows::All : coded->isBottom ? ERows::Bottom : ERows::Top;
    picture.Surface().Store(picture.memory.From(coded->address, "the target"), planes, rows);
    // Later pictures don't predict from a disposable picture, so its vectors aren't left.
    const bool isDisposable = Bit(picture.Need("AvcPicture")[4], 6);
    if (!isDisposable)
        LeaveAvcVectors(picture, coded, leftData);
}

} // namespace sim
