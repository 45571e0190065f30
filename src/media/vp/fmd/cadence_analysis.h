// Recognises by which cadence film was spread over the fields of interlaced video, and says which
// fields make a picture. It is fed one frame's statistics at a time and knows no surface.
//
// The hardware context has a detector of its own (media/hw/filters), with other rules.
#pragma once

#include <cstdint>
#include <optional>

#include "media/hw/filters/cadence_patterns.h"

namespace Media {

enum class EFirstField { Bottom, Top };

// The GPU's 32-bit sums, wide enough for what is computed from them.
struct SFmdStatistics {
    int64_t combing = 0;
    // How much each field differs from the other one of the frame before, and the two of this
    // frame.
    int64_t topWithOther = 0;
    int64_t bottomWithOther = 0;
    int64_t own = 0;
    // How much each field differs from the same field of the frame before.
    int64_t top = 0;
    int64_t bottom = 0;

    // How many places would comb in such a picture, and how many wouldn't.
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
    // How much more the frame combs as it is than with a field of the one before.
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
        // From the deinterlacer, not from a kernel.
        bool isFromRegisters = false;
        bool isLarge = false;
    };

    void Analyze(const SFrame& frame);
    // Frames have been left out. The cadence stays, and is locked anew.
    void ResetHistory();

    // kVideo where there is none; kUndetermined for film with two fields to each picture.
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
    uint32_t phaseFrame_ = 0x66666666; // to which the phases below belong

    // What the last frames look like, what is waiting to be locked, and what holds.
    SCadencePhase candidate_{kVideo};
    SCadencePhase tracked_{kVideo};
    SCadencePhase output_{kVideo};
    int32_t period_ = 1; // of the output, before a rule has set it aside
    uint32_t weaves_ = 0;
    uint32_t confidence_ = 0;
    bool isTracking_ = false;
    uint32_t lockCount_ = 0;
    // Above 0 each of these two keeps the output at kVideo.
    int32_t score_ = 0;
    uint32_t hold_ = 0;
    uint32_t retries_ = 0;

    SFieldHistory history_; // its first field is the top one
    uint32_t lastImbalance_ = 0;
    // The last imbalance in the low four bits, grown by one each frame; above them, for how long.
    uint32_t imbalanceRun_ = 0;
    // What the last repeated field says of weaving, and for how many frames yet.
    uint32_t repeatKind_ = 0;
    uint32_t repeatFrames_ = 0;
    uint32_t loneRepeatFrames_ = 0; // the same of one that may not be trusted
    CSceneWatch sceneWatch_;
    uint32_t sceneCountdown_ = 0;
    uint32_t motions_ = ~0u; // a bit for each frame
    bool isMoving_ = true;

    ECadence lastOutput_ = kVideo;
    int32_t changePenalty_ = 0;
};

} // namespace Media
