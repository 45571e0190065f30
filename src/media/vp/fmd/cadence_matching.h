// The cadence analysis' tables: which cadence and phase a history of high and low values shows.
#pragma once

#include <optional>

#include "media/hw/filters/cadence_patterns.h"

namespace Media {

// Stands for both 3:2 cadences until the analysis has chosen one. It has no traits to be looked up.
inline constexpr ECadence kEitherPulldown = ECadence{15};

// VpFmd_MatchHistoryBits and VpFmd_MatchFieldPattern look for the phase of the given cadence: the
// former in the highs of the history, the latter in the differences themselves.
std::optional<SCadencePhase> VpFmd_MatchHistoryBits(const SFieldHistory& history, ECadence cadence);
std::optional<SCadencePhase> VpFmd_MatchFieldPattern(
    const SFieldHistory& history, ECadence cadence);
// Looks for the phase of any cadence in the history.
std::optional<SCadencePhase> VpFmd_MatchShortPattern(const SFieldHistory& history);

} // namespace Media
