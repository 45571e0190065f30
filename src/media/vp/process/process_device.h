// The renderer of a video-process device that has no hardware context.
//
// It takes a blt apart into the borders, the video and the sub-streams, and draws each with passes
// of fixed kernels. It owns the passes' state and surfaces. The settings, the target and the mode
// report belong to the VpProcessorState.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "media/os/media_heap.h"
#include "media/vp/process/frame_statistics.h"
#include "platform/d3dddi_video.h"

namespace Media {

struct VpProcessorState;
struct VpStreamFilters;

class VpProcessDevice : public CMediaObject {
public:
    static constexpr uint32_t kMostSubStreams = 16;

    // Every failure is E_OUTOFMEMORY, even where kernel tables are missing or refused.
    static HRESULT Create(VpProcessorState& state, std::unique_ptr<VpProcessDevice>& device);
    virtual ~VpProcessDevice() = default;

    // Draws into the state's target, and clips the samples' rectangles on the way. Filters, where
    // given, take the place of the settings. With `needsStatistics` the first sample is the frame
    // before the video's, and the deinterlacer measures the two even where it has nothing to
    // deinterlace.
    virtual HRESULT Blt(const D3DDDIARG_VIDEOPROCESSBLT& blt,
        const VpStreamFilters* filters = nullptr, bool needsStatistics = false) = 0;

    // The record of a blt with filters, by its number. The records of the last 64 are kept: an
    // older one has been replaced, which its `index` tells.
    virtual SFieldRecord GetFieldRecord(uint32_t index) const = 0;
    // The statistics of a frame, by SFieldRecord::frame. These, too, may have been replaced.
    // Nothing while the GPU still uses them.
    virtual std::optional<SStoredStatistics> ReadStatistics(uint32_t index) const = 0;
};

} // namespace Media
