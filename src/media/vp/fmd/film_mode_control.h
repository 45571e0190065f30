// Film-mode detection for a video-process device, once for each blt of interlaced video.
//
// Where the deinterlacer measures the frames, this class only chooses how it treats the next one.
// Elsewhere kernels measure and weave: one blt has a frame measured, the next has it woven, and
// those after it show the woven frame in place of their source. After any failure the blt is left
// as it is.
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

    // Makes the surfaces that ProcessFrame needs, unless it has them in this size. False when
    // memory ran out.
    bool CreateSurfaces(uint32_t width, uint32_t height);
    // May put a woven frame in the place of the blt's source.
    void ProcessFrame(VpProcessBlt& blt, ESuccession succession);
    // Answers how the deinterlacer weaves the frame. `registers` has what was measured of the frame
    // before, and is null where nothing was stored.
    EFilmWeave ProcessRegisterFrame(
        const FrameMeasurements* registers, const VpProcessBlt& blt, ESuccession succession);
    // To be called where the sequence of frames breaks.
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

    EFilmWeave weave_ = EFilmWeave::None; // how the deinterlacer has woven the last frame
    std::array<SWovenFrame, 2> woven_;
    SWovenFrame* newest_ = nullptr; // null while nothing is woven
    bool wasWoven_ = false;         // whether the last frame got a field of another frame
    // What the next blt shows, and what those after it show; null for the source itself.
    std::array<const SWovenFrame*, 2> shown_{};
};

} // namespace Media
