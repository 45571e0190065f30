// The cadence analysis' tables: which cadence and phase a history of high and low values shows.
#pragma once

#include <optional>

#include "media/hw/filters/cadence_patterns.h"

namespace Media {

// Stands for both 3:2 cadences until the analysis has chosen one. It has no traits to be looked up.
inline constexpr ECadence kEitherPulldown = ECadence{15};

// These two look for the phase of the given cadence: in the highs of the history, and in the
// differences themselves.
std::optional<SCadencePhase> VpFmd_MatchHistoryBits(const SFieldHistory& history, ECadence cadence);
std::optional<SCadencePhase> VpFmd_MatchFieldPattern(
    const SFieldHistory& history, ECadence cadence);
// Looks for any cadence.
std::optional<SCadencePhase> VpFmd_MatchShortPattern(const SFieldHistory& history);

} // namespace Media
