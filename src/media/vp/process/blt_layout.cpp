#include "media/vp/process/blt_layout.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "media/hw/common/rectangles.h"
#include "media/hw/common/saturate.h"
#include "media/hw/common/surface_format.h"
#include "media/vp/filter_ranges.h"
#include "media/vp/sample_format.h"
#include "platform/results.h"

namespace Media {

namespace {

// For how long two frames last at 29.97 frames a second, in units of 100 ns.
constexpr uint64_t kLongestGap = 667334;

bool AreAdjacent(const DXVADDI_VIDEOSAMPLE& before, const DXVADDI_VIDEOSAMPLE& after) {
    const auto isTimed = [](const DXVADDI_VIDEOSAMPLE& sample) {
        return sample.Start || sample.End;
    };
    const auto [early, late] = std::minmax(before.End, after.Start);
    return !isTimed(before) || !isTimed(after) || uint64_t(late) - uint64_t(early) <= kLongestGap;
}

bool HasColours(const SBltSample& stream) {
    return stream.surface.format == EMediaFormat::AYUV ||
           std::ranges::any_of(stream.sample->Pal,
               [](auto colour) { return std::bit_cast<uint32_t>(colour) != 0; });
}

bool Overlap(const RECT& a, const RECT& b) {
    return !IsEmpty(Intersect(a, b));
}

} // namespace

bool SBltSample::IsBt709() const {
    return Media::IsBt709(GetTransferMatrix(sample->SampleFormat), surface.width, surface.height);
}

SFrameName SBltSample::GetName() const {
    return MakeFrameName(surface, sample->Start, sample->End);
}

VpPassSurface SBltSample::GetSource() const {
    constexpr uint32_t kPackedGroup = 4;
    MediaOsSurface read = surface;
    if (IsPackedYuv(read.format) && read.width > kPackedGroup)
        read.width -= read.width % kPackedGroup;
    return {read, Intersect(sample->SrcRect, VpPassSurface(read).rect)};
}

HRESULT SBltLayout::Read(CMediaDevice& device, const D3DDDIARG_VIDEOPROCESSBLT& blt) {
    if (!blt.pSrcSurfaces)
        return E_INVALIDARG;
    for (DXVADDI_VIDEOSAMPLE& sample : std::span(blt.pSrcSurfaces, blt.NumSrcSurfaces)) {
        const bool isSubStream =
            subStreamCount || GetSampleFormat(sample.SampleFormat) == ESampleFormat::SubStream;
        // No deinterlacer looks at more than three frames.
        if (!isSubStream && videoCount == videoSamples.size())
            continue;
        const auto surface =
            MediaOsSurface::FromHandle(device, sample.SrcResource, sample.SrcSubResourceIndex);
        if (!surface.IsLive() || std::max(surface.width, surface.height) > kLargestVideoSize ||
            subStreamCount == subStreams.size())
            return E_INVALIDARG;
        (isSubStream ? subStreams[subStreamCount++] : videoSamples[videoCount++]) = {
            &sample, surface};
    }
    return videoCount ? S_OK : E_INVALIDARG;
}

void SBltLayout::ChooseVideo(EDeinterlaceMode& level, bool needsReference, int64_t targetTime) {
    const SPictureChoice choice = ChoosePicture({videoSamples[0].sample, videoCount}, targetTime);
    const bool isAdvanced = level == EDeinterlaceMode::Advanced;
    video = videoSamples[choice.shown];
    names.frame = video.GetName();
    if (choice.before) {
        previous = videoSamples[*choice.before];
        names.before = previous.GetName();
    }
    if (previous && (previous.surface.format != video.surface.format ||
                        (isAdvanced && !AreAdjacent(*previous.sample, *video.sample))))
        previous = {};
    if (isAdvanced && (!previous || previous.sample->Start == video.sample->Start))
        level = EDeinterlaceMode::Bob;
    if (level != EDeinterlaceMode::None)
        field = choice.field;
    if (!field.isInterlaced)
        level = EDeinterlaceMode::None;
    if (level != EDeinterlaceMode::Advanced && !needsReference)
        previous = {};
    if (previous)
        next = choice.after && videoSamples[*choice.after].surface.format == video.surface.format
                   ? videoSamples[*choice.after]
                   : video;
    isBt709 = video.IsBt709();
}

void SBltLayout::Place(const RECT& rectangle) {
    // Where the video has nothing to show, the borders cover its place, too.
    videoDestination = IsEmpty(video.GetSource().rect) ? RECT() : video.sample->DstRect;
    if (Overlap(videoDestination, rectangle)) {
        VpClipToTarget(*video.sample, rectangle);
        isVideoShown = !IsEmpty(video.GetSource().rect);
    }
    PlaceSubStreams(rectangle);
}

void SBltLayout::PlaceSubStreams(const RECT& rectangle) {
    bool mayBeSubpicture = isVideoShown;
    size_t count = 0;
    for (const SBltSample& stream : std::span(subStreams).first(subStreamCount)) {
        if (!HasColours(stream) || IsEmpty(stream.GetSource().rect))
            continue;
        const bool isFirst = std::exchange(mayBeSubpicture, false);
        const RECT destination = stream.sample->DstRect;
        if (!Overlap(destination, rectangle))
            continue;
        VpClipToTarget(*stream.sample, rectangle);
        if (isFirst && Intersect(destination, video.sample->DstRect) == destination)
            subpicture = stream;
        else if (!IsEmpty(stream.GetSource().rect))
            subStreams[count++] = stream;
    }
    overlays = std::span(subStreams).first(count);
}

void VpClipToTarget(DXVADDI_VIDEOSAMPLE& sample, const RECT& target) {
    const RECT source = sample.SrcRect;
    const RECT whole = sample.DstRect;
    const RECT& part = sample.DstRect = Intersect(whole, target);
    const auto move = [](LONG edge, int64_t distance, int64_t size, int64_t sourceSize) {
        return SaturateTo<LONG>(edge + SaturateTo<int64_t>(float(distance) / size * sourceSize));
    };
    sample.SrcRect = {
        move(source.left, int64_t{part.left} - whole.left, GetWidth(whole), GetWidth(source)),
        move(source.top, int64_t{part.top} - whole.top, GetHeight(whole), GetHeight(source)),
        move(source.right, int64_t{part.right} - whole.right, GetWidth(whole), GetWidth(source)),
        move(source.bottom, int64_t{part.bottom} - whole.bottom, GetHeight(whole),
            GetHeight(source))};
}

std::array<RECT, 4> GetBorders(const RECT& target, const RECT& video) {
    const LONG top = std::clamp(video.top, target.top, target.bottom);
    const LONG bottom = std::clamp(video.bottom, top, target.bottom);
    return {{{target.left, target.top, target.right, top},
        {target.left, bottom, target.right, target.bottom},
        {target.left, top, std::min(video.left, target.right), bottom},
        {std::max(video.right, target.left), top, target.right, bottom}}};
}

} // namespace Media
