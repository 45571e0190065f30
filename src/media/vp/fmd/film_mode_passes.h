// The two kernel passes of film-mode detection, for hardware whose deinterlacer measures nothing.
#pragma once

#include <cstdint>
#include <optional>

#include "media/vp/fmd/cadence_analysis.h"
#include "media/vp/process/process_blt.h"

namespace Media {

class CPassEngine;

// The surface for the measurements, in bytes. Each strip of the frame gets two rows of it.
inline constexpr uint32_t kFmdStatisticsWidth = 32;
inline constexpr uint32_t kFmdStatisticsHeight = 256;

struct SFramePair {
    const VpPassSurface& current;
    const VpPassSurface& previous;
};

// Starts measuring how the two frames differ, and answers in how many strips.
std::optional<uint32_t> VpFmd_RunStatisticsPass(
    CPassEngine& engine, SFramePair frames, const MediaOsSurface& statistics);
// Waits for the statistics pass, and adds up its strips.
std::optional<SFmdStatistics> VpFmd_AccumulateKernelStatistics(
    const MediaOsSurface& statistics, uint32_t strips);
// Weaves fields of the two frames into a packed one. `weaves` are the bits of
// CCadenceAnalysis::EWeave for this field.
bool VpFmd_RunFieldCopyPass(
    CPassEngine& engine, SFramePair frames, uint32_t weaves, const MediaOsSurface& target);

} // namespace Media
