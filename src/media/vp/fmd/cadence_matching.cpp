#include "media/vp/fmd/cadence_matching.h"

namespace Media {

namespace {

using Found = std::optional<SCadencePhase>;

struct SCadenceLooks {
    ECadence cadence;
    CadenceLooks phases;
};
// What each cadence looks like in twelve frames.
constexpr SCadenceLooks kCombings[] = {
    {kCadence55, {1057, 2114, 132, 264, 528}},
    {kCadence32322, {195, 390, 780, 1560, 3120, 2145}},
    {kEitherPulldown, {3171, 2246, 396, 792, 1585}},
    {kCadence2332, {3303, 2510, 924, 1849, 3699}},
};
constexpr SCadenceLooks kHighsOfBothFields[] = {
    {kCadence64, {1189, 2378, 660, 1321, 2642}},
    {kCadence2224, {3567, 3038, 1981, 3963, 3831}},
};

template <size_t count>
Found FindAmong(const SCadenceLooks (&cadences)[count], uint32_t highs) {
    for (const SCadenceLooks& looks : cadences) {
        if (const Found found = FindPhase(looks.cadence, looks.phases, highs & 0xFFF))
            return found;
    }
    return std::nullopt;
}

Found FindRepeats(ECadence cadence, uint32_t leading, uint32_t trailing) {
    const Found found = FindPhase(cadence, kLeadingRepeats, leading & 63);
    return found && kTrailingRepeats[found->phase] == (trailing & 63) ? found : std::nullopt;
}

} // namespace

Found VpFmd_MatchHistoryBits(const SFieldHistory& history, ECadence cadence) {
    const uint32_t combing = history.combingHighs & 63;
    if (cadence == kCadence2332)
        return FindPhase(cadence, {39, 14, 28, 57, 51}, combing);
    if (cadence != kPulldown32 && cadence != kPulldown23)
        return ContinueCadence(history, cadence);
    if (const Found found = FindPhase(cadence, {35, 6, 12, 24, 49}, combing))
        return found;
    return cadence == kPulldown32 ? FindRepeats(cadence, history.firstHighs, history.secondHighs)
                                  : FindRepeats(cadence, history.secondHighs, history.firstHighs);
}

Found VpFmd_MatchFieldPattern(const SFieldHistory& history, ECadence cadence) {
    return RecogniseDifferences(history, cadence, cadence != kPulldown23);
}

Found VpFmd_MatchShortPattern(const SFieldHistory& history) {
    if (const Found found = FindCadence87(history))
        return found;
    if (const Found found = FindAmong(kCombings, history.combingHighs))
        return found;
    if ((history.firstHighs & 63) == (history.secondHighs & 63))
        return FindAmong(kHighsOfBothFields, history.firstHighs);
    if (const Found found = FindRepeats(kPulldown32, history.firstHighs, history.secondHighs))
        return found;

    // 2:3 and 2:3:3:2 repeat the same fields; only their combing tells them apart.
    constexpr uint32_t kCombingOf2332[] = {7, 14, 12, 9, 3};
    const Found found = FindRepeats(kPulldown23, history.secondHighs, history.firstHighs);
    const int32_t phase = found ? (found->phase + 2) % 5 : 0;
    if (found && (history.combingHighs & 15) == kCombingOf2332[phase])
        return SCadencePhase{kCadence2332, phase};
    return found;
}

} // namespace Media
