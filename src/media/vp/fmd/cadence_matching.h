// The cadence analysis' tables: which cadence and phase a history of high and low values shows.
#pragma once

#include <optional>

#include "media/hw/filters/cadence_patterns.h"

namespace Media {

// One of the two 3:2 cadences. It has no traits: it is settled before anything is looked up.
inline constexpr ECadence kEitherPulldown = ECadence{15};

// The phase of the cadence that holds.
std::optional<SCadencePhase> VpFmd_MatchHistoryBits(const SFieldHistory& history, ECadence cadence);
std::optional<SCadencePhase> VpFmd_MatchFieldPattern(
    const SFieldHistory& history, ECadence cadence);
// Any cadence.
std::optional<SCadencePhase> VpFmd_MatchShortPattern(const SFieldHistory& history);

} // namespace Media
