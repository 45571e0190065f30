// Recognises by which cadence film was spread over the fields of interlaced video, and says which
// fields make a picture. It gets the statistics of one frame at a time, and knows no surfaces.
//
// The hardware context has a detector of its own (media/hw/filters), with other rules.
#pragma once

#include <cstdint>
#include <optional>

#include "media/hw/filters/cadence_patterns.h"

namespace Media {

enum class EFirstField { Bottom, Top };

// What the GPU has measured of a frame. Its sums have 32 bits; here they are wide enough for what
// is computed from them.
struct SFmdStatistics {
    int64_t combing = 0;
    // How much each field differs from the other field of the frame before, and the frame's two
    // fields from each other.
    int64_t topWithOther = 0;
    int64_t bottomWithOther = 0;
    int64_t own = 0;
    // How much each field differs from the same field of the frame before.
    int64_t top = 0;
    int64_t bottom = 0;

    // How many places of a picture comb, and how many don't. There are three such pictures: the
    // frame as it is, and the frame with either of its fields taken from the frame before.
    struct SCounts {
        int64_t combed = 0;
        int64_t smooth = 0;
    };
    SCounts ownCombs, topCombs, bottomCombs;

    // Whether the counts are large enough to tell anything.
    bool HasTellingCounts() const {
        return ownCombs.combed + ownCombs.smooth > 100 &&
               (topCombs.combed > 20 || bottomCombs.combed > 20);
    }
    // How much more the frame combs as it is than with a field of the frame before.
    double CompareCombs(const SCounts& other) const {
        return double(other.smooth) * ownCombs.combed /
               (double(other.combed) * ownCombs.smooth + 1);
    }
};

class CCadenceAnalysis {
public:
    enum EWeave : uint32_t {
        kWithPrevious = 1,
        kWithNext = 2,
        kOfThisField = kWithPrevious | kWithNext,
        kOfFollowingField = kOfThisField << 2,
    };

    struct SFrame {
        SFmdStatistics statistics;
        EFirstField order = EFirstField::Bottom;
        // The deinterlacer has measured the frame, and not a kernel.
        bool isFromRegisters = false;
        bool isLarge = false;
    };

    void Analyze(const SFrame& frame);
    // To be called when frames have been left out. The cadence stays, but its phase is looked for
    // anew.
    void ResetHistory();

    // kVideo stands for no cadence, and kUndetermined for film with two fields to each picture.
    ECadence GetCadence() const { return output_.cadence; }
    uint32_t GetWeaves() const { return weaves_; }

private:
    using Found = std::optional<SCadencePhase>;

    void Coast(const SFrame& frame);
    void Follow(const SFrame& frame, uint32_t imbalance, bool isTrusted);
    void LimitOutput(EFirstField order);

    void FindCandidate();
    bool TrackCadence();
    bool TrackPulldown();
    bool Propose(const Found& found, uint32_t confidence);
    void DoubtCandidate();
    void Rephase();
    void ApplyPulldownRules(EFirstField order, uint32_t imbalance);
    void Lock();
    void SetWeaves(bool isFromRegisters);
    void WatchForSceneChange(const SFmdStatistics& statistics);
    void FollowRepeats(const SFmdStatistics& statistics, uint32_t imbalance);
    void WeaveAfterSceneChange(const SFrame& frame);
    void WeaveWith(uint32_t weave) { weaves_ = (weaves_ & ~kOfThisField) | weave; }
    void StartCadence(EFirstField order, uint32_t imbalance);
    void Adopt(ECadence cadence, int32_t phase) { candidate_ = output_ = {cadence, phase}; }
    void CheckPhase(uint32_t imbalance, bool mayRetry);
    bool CheckStill(const SFmdStatistics& statistics);

    uint32_t frame_ = 0;
    uint32_t phaseFrame_ = 0x66666666; // the frame to which the phases below belong

    // The cadence that the last frames look like, the one that waits to be locked, and the one that
    // holds.
    SCadencePhase candidate_{kVideo};
    SCadencePhase tracked_{kVideo};
    SCadencePhase output_{kVideo};
    int32_t period_ = 1; // of the output cadence, before any rule has replaced it by kVideo
    uint32_t weaves_ = 0;
    uint32_t confidence_ = 0;
    bool isTracking_ = false;
    uint32_t lockCount_ = 0;
    // While score_ or hold_ is above 0, the output stays kVideo.
    int32_t score_ = 0;
    uint32_t hold_ = 0;
    uint32_t retries_ = 0;

    SFieldHistory history_; // with the top field as its first
    uint32_t lastImbalance_ = 0;
    // Low four bits: the last imbalance, plus the frames since then. High four: for how many frames
    // a 3:2 cadence has held.
    uint32_t imbalanceRun_ = 0;
    // How the last repeated field wants frames to be woven, and for how many more frames that
    // counts.
    uint32_t repeatKind_ = 0;
    uint32_t repeatFrames_ = 0;
    uint32_t loneRepeatFrames_ = 0; // like repeatFrames_, for a repeat that may not be trusted
    CSceneWatch sceneWatch_;
    uint32_t sceneCountdown_ = 0;
    uint32_t motions_ = ~0u; // a bit for each frame whose fields differ, the newest lowest
    bool isMoving_ = true;

    ECadence lastOutput_ = kVideo;
    int32_t changePenalty_ = 0;
};

} // namespace Media
