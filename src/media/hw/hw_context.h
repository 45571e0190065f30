// All that one video processor needs to render on the media hardware: its share of the device, a
// hardware interface, and the render state with kernels, filter stages and compositor.
#pragma once

#include <memory>
#include <span>

#include "media/hw/init_params.h"
#include "media/hw/interface/hw_interface.h"
#include "media/hw/render_results.h"

namespace Media {

class MediaRenderState;

class MediaHwContext : public CMediaObject {
public:
    // Null for an unknown generation, without a sound kernel file, and when memory ran out.
    static std::unique_ptr<MediaHwContext> Create(
        CMediaDevice& device, const MediaHwInitParams& params = {});
    ~MediaHwContext();

    // Layers that are dead or empty are left out, and one that a filter fails on stays unfiltered.
    HRESULT Render(const VpRenderParams& request);
    const SRenderResults& GetResults() const;
    uint32_t GetRenderCount() const; // No caller reaches this.

    // Which cadence the film-mode detector has found. E_FAIL where the adapter detects no film.
    HRESULT GetFilmModeResult(SFilmModeResult& result) const; // No caller reaches this.
    // `frame` counts the frames that the deinterlacer has seen, from 0 on. E_FAIL for a frame that
    // is not among the last 64.
    HRESULT GetFrameStatistics(uint32_t frame, SFrameStatistics& statistics);
    uint32_t GetLastStatisticsId() const; // No caller reaches this.
    // Tells of the blts that had a status id and are not yet reported as done, the newest first.
    void QueryRenderStatus(std::span<SRenderStatus> entries);

    // An NV12 surface that lasts until another size is asked for. No caller reaches this.
    HRESULT GetScratchSurface(uint32_t width, uint32_t height, MediaOsSurface& surface);

private:
    explicit MediaHwContext(CMediaDevice& device);

    MediaOsInterface os_;
    MediaHwInterface hw_;
    std::unique_ptr<MediaRenderState> renderState_;
    COwnedSurface scratch_;
};

} // namespace Media
