// The renderer of a video-process device that has no hardware context.
//
// It takes a blt apart into the borders, the video and the sub-streams, and draws each with passes
// of fixed kernels. It owns the passes' state and surfaces; the settings, the target and the report
// of modes are its owner's.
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

    // E_OUTOFMEMORY on every failure, also for kernel tables that are missing or refused.
    static HRESULT Create(VpProcessorState& state, std::unique_ptr<VpProcessDevice>& device);
    virtual ~VpProcessDevice() = default;

    // Into the state's target; clips the rectangles of the samples. The filters take the place of
    // the settings. `needsStatistics`: the first sample is the one before the video, and the
    // deinterlacer measures the two even where it has nothing to deinterlace.
    virtual HRESULT Blt(const D3DDDIARG_VIDEOPROCESSBLT& blt,
        const VpStreamFilters* filters = nullptr, bool needsStatistics = false) = 0;

    // Of the last 64 blts with filters, the one whose place this number has.
    virtual SFieldRecord GetFieldRecord(uint32_t index) const = 0;
    // What stands in the place of that blt. It does not wait for the GPU.
    virtual std::optional<SStoredStatistics> ReadStatistics(uint32_t index) const = 0;
};

} // namespace Media
