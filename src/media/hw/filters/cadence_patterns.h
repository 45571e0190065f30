// The cadences of film in video, and how each shows in the differences between fields.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace Media {

// The cadences are named after how many fields each picture of the film lasts.
enum ECadence : uint32_t {
    kUndetermined,
    kCadence64,
    kCadence55,
    kCadence2332,
    kCadence2224,
    kPulldown32,
    kCadence32322,
    kCadence87,
    kVideo,
    kPulldown23,
    kOtherCadence2332, // where the bottom field is first and a single frame is combed
};

// The two forms of 3:2.
constexpr bool IsPulldown(ECadence cadence) {
    return cadence == kPulldown32 || cadence == kPulldown23;
}

struct SCadencePhase {
    bool operator==(const SCadencePhase&) const = default;

    ECadence cadence = kUndetermined;
    int32_t phase = 0;
};

struct SCadenceTraits {
    // Three masks with a bit for each phase of the cadence: in which phases the first fields differ
    // much from those before, in which the second fields do (these two count the phases backwards),
    // and in which a frame is woven.
    struct SOrder {
        uint32_t firstHighs;
        uint32_t secondHighs;
        uint32_t weaves;
    };

    int32_t period;
    uint32_t lockIn; // for how many frames the cadence must be seen before it counts
    SOrder orders[2];
    uint32_t repeats; // where a field is repeated: for each phase, a bit for each of its two fields
};

// How much the last frames' fields differ from those of the frames before them. The newest frame
// comes first, and has the lowest bit.
struct SFieldHistory {
    using Values = std::array<int64_t, 16>;

    SFieldHistory();
    void Record(int64_t firstField, int64_t secondField, int64_t combingOfFrame);

    Values first;
    Values second;
    Values combing;
    // Masks of the frames in which one of these three values was well above its recent mean.
    uint32_t firstHighs = 0;
    uint32_t secondHighs = 0;
    uint32_t combingHighs = 0;
};
int64_t GetSum(const SFieldHistory::Values& values);

// Finds cuts: a field then differs from the frame before by far more than usual, and of the three
// ways to pair the fields only one stays within a scene.
class CSceneWatch {
public:
    // To be called once for each frame, when the history has it. The numbers tell how much the
    // fields of each pairing differ: the frame's own, and the two that a cut before the first field
    // alone or the second alone leaves whole.
    bool IsCut(const SFieldHistory& history, int64_t own, int64_t ofFirst, int64_t ofSecond);

private:
    int64_t threshold_ = 0;
};

// What a cadence looks like in each of its phases; 0 where it has no such phase.
using CadenceLooks = std::array<uint16_t, 6>;

// The highs of six frames in which a field is repeated every fifth frame: those of the field that
// leads, and those of the other.
inline constexpr CadenceLooks kLeadingRepeats = {47, 30, 61, 59, 55};
inline constexpr CadenceLooks kTrailingRepeats = {61, 59, 55, 47, 30};

const SCadenceTraits& GetCadenceTraits(ECadence cadence);
std::optional<SCadencePhase> FindPhase(
    ECadence cadence, const CadenceLooks& phases, uint32_t value);

// Whether the repeated fields of a 3:2 cadence differ least.
bool FitsPulldown(const SFieldHistory& history, SCadencePhase expected);
// RecogniseDifferences and ContinueCadence answer the phase of a cadence that holds already: the
// former from the differences between fields, the latter only from which of them were high.
std::optional<SCadencePhase> RecogniseDifferences(
    const SFieldHistory& history, ECadence cadence, bool isFirstOrder);
std::optional<SCadencePhase> ContinueCadence(const SFieldHistory& history, ECadence cadence);
// Looks for the longest cadence, which is alike in both field orders.
std::optional<SCadencePhase> FindCadence87(const SFieldHistory& history);
// Looks for any cadence.
std::optional<SCadencePhase> RecogniseHighs(const SFieldHistory& history, bool isFirstOrder);

} // namespace Media
