// Film-mode detection for a video-process device, once for each blt of interlaced video.
//
// Where the deinterlacer measures the frames, this only chooses how it treats the next. Elsewhere
// kernels do: one blt has a frame measured, the next has it woven, and those after it show the
// woven frame in place of their source. After any failure the blt is left as it is.
#pragma once

#include <array>
#include <optional>

#include "media/hw/renderer/dndi_renderer.h"
#include "media/vp/fmd/film_mode_passes.h"
#include "media/vp/fmd/fmd_state.h"

namespace Media {

class VpFilmMode : public CMediaObject {
public:
    explicit VpFilmMode(CPassEngine& engine) : engine_(engine) {}

    // For ProcessFrame, unless it has them for this size. False when one is missing.
    bool CreateSurfaces(uint32_t width, uint32_t height);
    void ProcessFrame(VpProcessBlt& blt, ESuccession succession);
    // How the deinterlacer weaves the frame. The registers are of the last; null where none were
    // stored.
    EFilmWeave ProcessRegisterFrame(
        const FrameMeasurements* registers, const VpProcessBlt& blt, ESuccession succession);
    // Where the sequence of frames breaks.
    void ResetHistory();

private:
    struct SWovenFrame {
        COwnedSurface surface;
        bool isCombed = false; // its fields turned out not to belong together
    };

    std::optional<SFmdStatistics> Measure(SFramePair frames, ESuccession succession);
    void Weave(SFramePair frames, const SFmdStatistics& statistics);

    CPassEngine& engine_;
    VpFmdState state_;
    SIZE size_{};
    COwnedSurface statistics_;
    std::optional<uint32_t> pendingStrips_;

    EFilmWeave weave_ = EFilmWeave::None; // of the last frame
    std::array<SWovenFrame, 2> woven_;
    SWovenFrame* newest_ = nullptr; // null while nothing is woven
    bool wasWoven_ = false;         // the frame before, from two frames
    // For the next blt and for those after it; null for the source itself.
    std::array<const SWovenFrame*, 2> shown_{};
};

} // namespace Media
