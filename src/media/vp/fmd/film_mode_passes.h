// The two kernel passes of film-mode detection, for hardware whose deinterlacer measures nothing.
#pragma once

#include <cstdint>
#include <optional>

#include "media/vp/fmd/cadence_analysis.h"
#include "media/vp/process/process_blt.h"

namespace Media {

class CPassEngine;

// Bytes; each strip of the frame has two rows.
inline constexpr uint32_t kFmdStatisticsWidth = 32;
inline constexpr uint32_t kFmdStatisticsHeight = 256;

struct SFramePair {
    const VpPassSurface& current;
    const VpPassSurface& previous;
};

// Measures how the two differ, and answers the number of strips.
std::optional<uint32_t> VpFmd_RunStatisticsPass(
    CPassEngine& engine, SFramePair frames, const MediaOsSurface& statistics);
// Waits for that pass.
std::optional<SFmdStatistics> VpFmd_AccumulateKernelStatistics(
    const MediaOsSurface& statistics, uint32_t strips);
// Weaves fields of the two into a packed frame, as the analysis' bits for this field say.
bool VpFmd_RunFieldCopyPass(
    CPassEngine& engine, SFramePair frames, uint32_t weaves, const MediaOsSurface& target);

} // namespace Media
