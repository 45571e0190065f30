#include "media/hw/filters/cadence_patterns.h"

#include <algorithm>
#include <numeric>
#include <span>

namespace Media {

namespace {

using Found = std::optional<SCadencePhase>;

// clang-format off
constexpr SCadenceTraits kTraits[] = {
    {1,  4, {}, 0x2},
    {5,  1, {{0x94A5, 0x94A5, 0},      {0x94A5, 0x94A5, 0}},      0x3BE},
    {5,  1, {{0x94A5, 0x5294, 0x8421}, {0x5294, 0x94A5, 0x8421}}, 0x3DE},
    {5,  3, {{0xBDEF, 0xEF7B, 0xE739}, {0xF7BD, 0x7BDE, 0x4210}}, 0x356},
    {5,  1, {{0xBDEF, 0xBDEF, 0},      {0xBDEF, 0xBDEF, 0}},      0x3AA},
    {5,  2, {{0xBDEF, 0xF7BD, 0xC631}, {0xBDEF, 0xF7BD, 0xC631}}, 0x2D6},
    {6,  4, {{0xF7DF, 0xDF7D, 0x1861}, {0xDF7D, 0xF7DF, 0x1861}}, 0xB5A},
    {15, 8, {{0x8891, 0x4888, 0x8801}, {0x4888, 0x8891, 0x8801}}, 0x3F7F7EFE},
    {1,  4, {}, 0},
    {5,  2, {{0xF7BD, 0xBDEF, 0xC631}, {0xF7BD, 0xBDEF, 0xC631}}, 0x2D6},
    {5,  1, {{0x7BDE, 0xF7BD, 0x4210}, {0, 0, 1}},                0},
};

// Which fields of the last six frames differ much, in each phase: a row for each cadence, and in it
// one for each field order. Each frame has two bits, the lower one for its second field.
constexpr CadenceLooks kDifferenceKeys[std::size(kTraits)][2] = {
    {},
    {{0xC33, 0x0CC, 0x330, 0xCC3, 0x30C}, {0xC33, 0x0CC, 0x330, 0xCC3, 0x30C}},
    {{0x932, 0x4C9, 0x324, 0xC93, 0x24C}, {0x631, 0x1C6, 0x310, 0xC63, 0x18C}},
    {{0xDEF, 0x7BD, 0xEF7, 0xBDE, 0xF7B}, {0xBF6, 0xFDB, 0xF6F, 0xDBF, 0x6FD}},
    {{0xCFF, 0x3FC, 0xFF3, 0xFCF, 0xF3F}, {0xCFF, 0x3FC, 0xFF3, 0xFCF, 0xF3F}},
    {{0xDFB, 0x7ED, 0xFB7, 0xEDF, 0xB7E}, {}},
    {{0x7FB, 0xFED, 0xFB7, 0xEDF, 0xB7F, 0xDFE}, {0xBF7, 0xFDE, 0xF7B, 0xDEF, 0x7BF, 0xEFD}},
    {},
    {},
    {{}, {0xEF7, 0xBDE, 0xF7B, 0xDEF, 0x7BD}},
    {{0x7F9, 0xFE7, 0xF9F, 0xE7F, 0x9FE}, {}},
};

// How a cadence shows in the combing of the last twelve frames, and in the second field's highs of
// the last six where those are needed as well.
struct SCombingPattern {
    static constexpr int8_t kAny = -1;

    uint16_t combing;
    int8_t second;
    ECadence cadence;
    uint8_t phase;
};
constexpr int8_t kAny = SCombingPattern::kAny;
constexpr SCombingPattern kFirstOrderCombing[] = {
    {1057, 20, kCadence55, 0}, {2114, 41, kCadence55, 1}, {132, 18, kCadence55, 2}, {264, 37, kCadence55, 3},
    {528, 10, kCadence55, 4},
    {2114, 61, kOtherCadence2332, 0}, {132, 59, kOtherCadence2332, 1}, {264, 55, kOtherCadence2332, 2},
    {528, 47, kOtherCadence2332, 3}, {1057, 30, kOtherCadence2332, 4},
    {3303, kAny, kCadence2332, 0}, {2510, kAny, kCadence2332, 1}, {924, kAny, kCadence2332, 2},
    {1849, kAny, kCadence2332, 3}, {3699, kAny, kCadence2332, 4},
    {195, kAny, kCadence32322, 0}, {390, kAny, kCadence32322, 1}, {780, kAny, kCadence32322, 2},
    {1560, kAny, kCadence32322, 3}, {3120, kAny, kCadence32322, 4}, {2145, kAny, kCadence32322, 5},
};
constexpr SCombingPattern kSecondOrderCombing[] = {
    {1057, 37, kCadence55, 0}, {2114, 10, kCadence55, 1}, {132, 20, kCadence55, 2}, {264, 41, kCadence55, 3},
    {528, 18, kCadence55, 4},
    {2114, 30, kCadence2332, 0}, {132, 61, kCadence2332, 1}, {264, 59, kCadence2332, 2}, {528, 55, kCadence2332, 3},
    {1057, 47, kCadence2332, 4},
};
// clang-format on

constexpr CadenceLooks kSingleCombing = {33, 2, 4, 8, 16};

Found Either(Found first, Found second) {
    return first ? first : second;
}

Found ContinuePulldown(ECadence cadence, uint32_t leading, uint32_t trailing, uint32_t combing) {
    const Found rank = FindPhase(cadence, kLeadingRepeats, leading);
    const Found phase = FindPhase(cadence, kTrailingRepeats, trailing);
    return Either(FindPhase(cadence, {35, 6, 12, 24, 49}, combing),
        rank && phase && phase->phase >= rank->phase ? phase : std::nullopt);
}

bool IsOrdered(const SFieldHistory::Values& values, uint32_t highs) {
    for (uint32_t age = 1; age < 5; ++age) {
        const bool isHigh = highs >> age & 1;
        if (highs & 1 ? !isHigh && values[age] > values[0] : isHigh && values[0] > values[age])
            return false;
    }
    return true;
}

} // namespace

SFieldHistory::SFieldHistory() {
    for (Values* values : {&first, &second, &combing})
        values->fill(1);
}

void SFieldHistory::Record(int64_t firstField, int64_t secondField, int64_t combingOfFrame) {
    const auto record = [](Values& values, uint32_t& highs, int64_t value, int64_t part,
                            int64_t least) {
        highs = highs << 1 | (value / (GetSum(values) / part + 1) >= least);
        std::shift_right(values.begin(), values.end(), 1);
        values[0] = value;
    };
    record(first, firstHighs, firstField, 512, 9);
    record(second, secondHighs, secondField, 512, 9);
    record(combing, combingHighs, combingOfFrame, 256, 16);
}

int64_t GetSum(const SFieldHistory::Values& values) {
    return std::accumulate(values.begin(), values.end(), int64_t(0));
}

bool CSceneWatch::IsCut(
    const SFieldHistory& history, int64_t own, int64_t ofFirst, int64_t ofSecond) {
    const bool hasFirstLeapt = history.first[0] > GetSum(history.first) / 4;
    const bool hasSecondLeapt = history.second[0] > GetSum(history.second) / 4;
    std::array pairings = {own, ofFirst, ofSecond};
    std::swap(pairings[0], pairings[!hasFirstLeapt ? 2 : hasSecondLeapt ? 0 : 1]);
    threshold_ = std::max(threshold_, 4 * pairings[0]);
    if ((hasFirstLeapt || hasSecondLeapt) && std::min(pairings[1], pairings[2]) > threshold_)
        return true;
    threshold_ = ofFirst + ofSecond + 65536;
    return false;
}

const SCadenceTraits& GetCadenceTraits(ECadence cadence) {
    return kTraits[cadence];
}

Found FindPhase(ECadence cadence, const CadenceLooks& phases, uint32_t value) {
    const auto found = std::ranges::find(phases, value);
    if (value == 0 || found == phases.end())
        return std::nullopt;
    return SCadencePhase{cadence, int32_t(found - phases.begin())};
}

bool FitsPulldown(const SFieldHistory& history, SCadencePhase expected) {
    const uint32_t shift = 8 - expected.phase;
    const uint32_t leading = 0xEF7B >> shift;
    const uint32_t trailing = 0xBDEF >> shift;
    const bool isFirstLeading = expected.cadence == kPulldown32;
    return IsOrdered(history.first, isFirstLeading ? leading : trailing) &&
           IsOrdered(history.second, isFirstLeading ? trailing : leading);
}

Found RecogniseDifferences(const SFieldHistory& history, ECadence cadence, bool isFirstOrder) {
    std::array<int64_t, 12> values;
    int64_t sum = 0;
    for (uint32_t index = 0; index < values.size(); ++index)
        sum += values[index] = (index % 2 ? history.first : history.second)[index / 2];
    int64_t upperSum = 0;
    int64_t upperCount = 0; // the largest value is always among them
    for (const int64_t value : values) {
        if (value >= sum / 12) {
            upperSum += value;
            ++upperCount;
        }
    }
    const int64_t high = upperSum / upperCount / 2;
    uint32_t key = 0;
    for (uint32_t index = 0; index < values.size(); ++index) {
        if (values[index] > high / 2 && values[index] <= high)
            return std::nullopt;
        key |= (values[index] > high) << index;
    }
    return FindPhase(cadence, kDifferenceKeys[cadence][!isFirstOrder], key);
}

Found ContinueCadence(const SFieldHistory& history, ECadence cadence) {
    const uint32_t first = history.firstHighs & 63;
    const uint32_t second = history.secondHighs & 63;
    const uint32_t combing = history.combingHighs & 63;
    const uint32_t both = first == second ? first : 0;
    switch (cadence) {
    case kCadence64:
        return FindPhase(cadence, {37, 10, 20, 41, 18}, both);
    case kCadence55:
        return FindPhase(cadence, kSingleCombing, combing);
    case kCadence2332:
        return Either(FindPhase(cadence, {2, 4, 8, 16, 33}, combing),
            FindPhase(cadence, {39, 14, 28, 57, 51}, combing));
    case kCadence2224:
        return FindPhase(cadence, kLeadingRepeats, both);
    case kPulldown32:
        return ContinuePulldown(cadence, first, second, combing);
    case kCadence32322:
        return FindPhase(cadence, {3, 6, 12, 24, 48, 33}, combing);
    case kPulldown23:
        return ContinuePulldown(cadence, second, first, combing);
    case kOtherCadence2332:
        return FindPhase(cadence, {2, 4, 8, 16, 33}, combing);
    default:
        return std::nullopt;
    }
}

// The frames of phases 0 and 11 are combed in this cadence. It shows best when neither of them is
// the newest frame.
Found FindCadence87(const SFieldHistory& history) {
    constexpr int32_t kPeriod = 15, kOtherCombed = 11;
    for (int32_t phase = 1; phase < kPeriod; ++phase) {
        const int32_t age = (phase - kOtherCombed + kPeriod) % kPeriod;
        if (age && (history.combingHighs & 0x7FFF) == (1u << phase | 1u << age))
            return SCadencePhase{kCadence87, phase};
    }
    return std::nullopt;
}

Found RecogniseHighs(const SFieldHistory& history, bool isFirstOrder) {
    const uint32_t first = history.firstHighs & 63;
    const int32_t second = history.secondHighs & 63;
    if (const Found found = FindCadence87(history))
        return found;
    using Patterns = std::span<const SCombingPattern>;
    for (const SCombingPattern& pattern :
        isFirstOrder ? Patterns(kFirstOrderCombing) : Patterns(kSecondOrderCombing)) {
        if (pattern.combing == (history.combingHighs & 0xFFF) &&
            (pattern.second == kAny || pattern.second == second))
            return SCadencePhase{pattern.cadence, pattern.phase};
    }
    if (first == uint32_t(second)) {
        return Either(
            FindPhase(kCadence64, {1189, 2378, 660, 1321, 2642}, history.firstHighs & 0xFFF),
            FindPhase(kCadence2224, {3567, 3038, 1981, 3963, 3831}, history.firstHighs & 0xFFF));
    }
    const Found found = FindPhase(kPulldown32, kLeadingRepeats, first);
    if (!found || kTrailingRepeats[found->phase] == second)
        return found;
    const int32_t swappedPhase = (found->phase + 3) % 5;
    if (kLeadingRepeats[swappedPhase] != second)
        return std::nullopt;
    constexpr uint32_t kCombingOf2332[] = {7, 14, 12, 9, 3};
    if (isFirstOrder && (history.combingHighs & 15) == kCombingOf2332[found->phase])
        return SCadencePhase{kCadence2332, found->phase};
    return SCadencePhase{kPulldown23, swappedPhase};
}

} // namespace Media
