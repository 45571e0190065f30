#include "media/vp/fmd/cadence_analysis.h"

#include <algorithm>

#include "media/vp/fmd/cadence_matching.h"

namespace Media {

namespace {

// An imbalance says which field of a frame repeats that of the frame before. Its values are the
// phases in which a 3:2 cadence repeats that field.
constexpr uint32_t kTopRepeats = 1;
constexpr uint32_t kBottomRepeats = 4;
constexpr int32_t kPulldownPeriod = 5;

constexpr int64_t kLowMotion = 4096;
constexpr uint32_t kTrustedConfidence = 8;
constexpr uint32_t kMostConfidence = 15;
constexpr uint32_t kNewScene = 10;
constexpr uint32_t kRememberedFrames = 10;

// For how many frames each cadence must be tracked before it is locked.
constexpr uint32_t kLockCounts[] = {4, 1, 1, 1, 1, 0, 1, 8, 4, 2};

uint32_t GetImbalance(const SFmdStatistics& statistics) {
    if (statistics.bottom < statistics.top / 4)
        return kBottomRepeats;
    return statistics.top < statistics.bottom / 4 ? kTopRepeats : 0;
}

bool RepeatsFields(ECadence cadence) {
    return cadence != kUndetermined && cadence != kVideo;
}

const SCadenceTraits::SOrder& GetPatterns(ECadence cadence) {
    return GetCadenceTraits(cadence).orders[0];
}

void Advance(SCadencePhase& cadence, int32_t period) {
    if (++cadence.phase >= period)
        cadence.phase = 0;
}

} // namespace

void CCadenceAnalysis::ResetHistory() {
    phaseFrame_ = frame_ + 1;
    motions_ = ~0u;
    isMoving_ = true;
}

void CCadenceAnalysis::Analyze(const SFrame& frame) {
    const SFmdStatistics& statistics = frame.statistics;
    const uint32_t imbalance = GetImbalance(statistics);
    history_.Record(statistics.top, statistics.bottom, statistics.combing);
    if (statistics.top < kLowMotion && statistics.bottom < kLowMotion &&
        candidate_.cadence == output_.cadence)
        Coast(frame);
    else
        Follow(frame, imbalance, !frame.isFromRegisters || !frame.isLarge || lastImbalance_);
    if (score_ > 0 || hold_ > 0)
        output_.cadence = kVideo;
    lastImbalance_ = imbalance;
    ++frame_;
    LimitOutput(frame.order);
}

// A still picture shows no cadence, so the one that holds goes on.
void CCadenceAnalysis::Coast(const SFrame& frame) {
    Advance(candidate_, period_);
    output_.phase = candidate_.phase;
    SetWeaves(frame.isFromRegisters);
    hold_ = 0;
}

void CCadenceAnalysis::Follow(const SFrame& frame, uint32_t imbalance, bool isTrusted) {
    const SFmdStatistics& statistics = frame.statistics;
    const uint32_t trustedImbalance = isTrusted ? imbalance : 0;
    hold_ -= hold_ > 0;
    loneRepeatFrames_ = imbalance ? kRememberedFrames : loneRepeatFrames_ - (loneRepeatFrames_ > 0);
    FindCandidate();
    if (candidate_ == SCadencePhase{kPulldown23, 0} && statistics.topWithOther > statistics.own)
        confidence_ -= std::min(confidence_, 2u);
    Rephase();
    ApplyPulldownRules(frame.order, trustedImbalance);
    Lock();
    period_ = GetCadenceTraits(output_.cadence).period;
    SetWeaves(frame.isFromRegisters);

    WatchForSceneChange(statistics);
    FollowRepeats(statistics, trustedImbalance);
    WeaveAfterSceneChange(frame);
    if (trustedImbalance)
        StartCadence(frame.order, imbalance);
    if (RepeatsFields(output_.cadence)) {
        CheckPhase(imbalance, frame.isFromRegisters && frame.isLarge);
    } else {
        output_.cadence = CheckStill(statistics) ? kUndetermined : kVideo;
        // A cadence that was set aside has no say in the next field any more. But where a field was
        // repeated lately it may be right: in large frames single repeats are not trusted.
        if (!loneRepeatFrames_)
            weaves_ &= kOfThisField;
    }

    if (IsPulldown(output_.cadence))
        imbalanceRun_ += imbalanceRun_ < 0x80 ? 0x11 : 1;
    else
        imbalanceRun_ = 0;
}

// Each field order has its cadences, and one that changes all the time is none.
void CCadenceAnalysis::LimitOutput(EFirstField order) {
    const bool isForTopFirst = output_.cadence == kPulldown23;
    if (RepeatsFields(output_.cadence) && isForTopFirst != (order == EFirstField::Top))
        output_.cadence = kVideo;
    changePenalty_ -= changePenalty_ / 64;
    if (output_.cadence != lastOutput_) {
        lastOutput_ = output_.cadence;
        changePenalty_ += 16;
    }
    if (changePenalty_ > 144)
        output_.cadence = kVideo;
}

void CCadenceAnalysis::FindCandidate() {
    constexpr uint32_t kMatched = 12;
    constexpr uint32_t kWeaklyMatched = 9;
    const ECadence cadence = output_.cadence;
    bool isFound;
    if (candidate_.cadence != tracked_.cadence || confidence_ < kTrustedConfidence) {
        isFound = Propose(VpFmd_MatchHistoryBits(history_, cadence),
            cadence == kCadence55 ? kWeaklyMatched : kMatched);
    } else {
        isTracking_ = TrackCadence();
        isFound = isTracking_ || Propose(VpFmd_MatchFieldPattern(history_, cadence), kMatched);
    }
    if (!isFound && !Propose(VpFmd_MatchShortPattern(history_), kMatched))
        DoubtCandidate();
}

bool CCadenceAnalysis::Propose(const Found& found, uint32_t confidence) {
    if (found) {
        candidate_ = *found;
        confidence_ = confidence;
    }
    return found.has_value();
}

void CCadenceAnalysis::DoubtCandidate() {
    if (candidate_.cadence == kUndetermined) {
        isTracking_ = true;
        confidence_ += confidence_ <= kMostConfidence;
    } else if (confidence_ >= kTrustedConfidence) {
        --confidence_;
    } else {
        Propose(SCadencePhase{kUndetermined, 0}, kTrustedConfidence + 1);
        isTracking_ = true;
    }
}

bool CCadenceAnalysis::TrackCadence() {
    const int32_t period = GetCadenceTraits(candidate_.cadence).period;
    Advance(candidate_, period);
    if (!IsPulldown(candidate_.cadence))
        score_ = 0;
    if (!RepeatsFields(candidate_.cadence))
        return false;

    const SCadenceTraits::SOrder& patterns = GetPatterns(candidate_.cadence);
    const int32_t place = period - candidate_.phase;
    bool fits = IsPulldown(candidate_.cadence)
                    ? TrackPulldown()
                    : (((history_.firstHighs ^ patterns.firstHighs >> place) |
                           (history_.secondHighs ^ patterns.secondHighs >> place)) &
                          1) == 0;
    // A 3:2 cadence repeats the same fields as 2:3:3:2, but combs in other frames.
    if (candidate_.cadence == kCadence2332)
        fits = fits && VpFmd_MatchHistoryBits(history_, kCadence2332) == candidate_;
    // Four of five frames of 2:2:2:4 look like those of video, so a single frame that doesn't fit
    // ends that cadence.
    const uint32_t doubted = candidate_.cadence == kCadence2224 ? 0 : confidence_ - 1;
    confidence_ = fits ? std::min(confidence_ + 1, kMostConfidence) : doubted;
    return fits;
}

// Counts against the cadence each field that should be repeated and isn't.
bool CCadenceAnalysis::TrackPulldown() {
    const auto score = [&](uint32_t pattern, uint32_t highs) {
        if (!(pattern >> (kPulldownPeriod - candidate_.phase) & 1))
            score_ = std::clamp(score_ + (highs & 1 ? 1 : -1), -2, 8);
    };
    score(GetPatterns(candidate_.cadence).firstHighs, history_.firstHighs);
    score(GetPatterns(candidate_.cadence).secondHighs, history_.secondHighs);
    return FitsPulldown(history_, candidate_);
}

void CCadenceAnalysis::Rephase() {
    const int64_t frames = int32_t(frame_ - phaseFrame_);
    const auto move = [frames](SCadencePhase& cadence, int32_t period) {
        cadence.phase = ((cadence.phase + frames) % period + period) % period;
    };
    move(output_, period_);
    move(tracked_, GetCadenceTraits(tracked_.cadence).period);
    phaseFrame_ = frame_;
}

void CCadenceAnalysis::ApplyPulldownRules(EFirstField order, uint32_t imbalance) {
    const auto isInPlay = [&](ECadence cadence) {
        return output_.cadence == cadence || candidate_.cadence == cadence;
    };
    ECadence pulldown = order == EFirstField::Top ? kPulldown23 : kPulldown32;
    if (isInPlay(kPulldown32)) {
        pulldown = kPulldown32;
        if (candidate_.cadence == kCadence32322) {
            output_ = candidate_;
        } else if (imbalance) {
            output_ = {kPulldown32, int32_t(imbalance)};
            candidate_.phase = tracked_.phase = imbalance;
        }
    } else if (isInPlay(kPulldown23)) {
        pulldown = kPulldown23;
        if (imbalance)
            Adopt(kPulldown23, kPulldownPeriod - imbalance);
    }
    if (candidate_.cadence == kEitherPulldown)
        candidate_.cadence = pulldown;
}

void CCadenceAnalysis::Lock() {
    if (!isTracking_ || tracked_ != candidate_) {
        lockCount_ = 0;
        tracked_ = candidate_;
    } else if (lockCount_ < kLockCounts[candidate_.cadence]) {
        ++lockCount_;
    } else {
        output_ = candidate_;
    }
}

void CCadenceAnalysis::SetWeaves(bool isFromRegisters) {
    const uint32_t ahead = GetPatterns(output_.cadence).weaves >> output_.phase;
    const uint32_t weave = output_.cadence < kVideo ? kWithPrevious : kWithNext;
    weaves_ = (ahead & 1 ? weave : 0) | (isFromRegisters && ahead & 2 ? weave << 2 : 0);
}

void CCadenceAnalysis::WatchForSceneChange(const SFmdStatistics& statistics) {
    constexpr uint32_t kAlwaysLocked = 32;
    if (sceneWatch_.IsCut(
            history_, statistics.own, statistics.bottomWithOther, statistics.topWithOther)) {
        sceneCountdown_ = kNewScene;
        lockCount_ = kAlwaysLocked;
    } else {
        sceneCountdown_ -= sceneCountdown_ > 0;
    }
}

void CCadenceAnalysis::FollowRepeats(const SFmdStatistics& statistics, uint32_t imbalance) {
    if (imbalance) {
        hold_ = 0;
        repeatKind_ = 1 + (output_.cadence == kPulldown23) + (imbalance == kTopRepeats);
        repeatFrames_ = kRememberedFrames;
    } else {
        repeatFrames_ -= repeatFrames_ > 0;
    }
    const ECadence cadence = output_.cadence;
    if (repeatFrames_ && !RepeatsFields(cadence))
        output_.cadence =
            statistics.topWithOther < statistics.bottomWithOther ? kPulldown32 : kPulldown23;
    else if (!repeatFrames_ && RepeatsFields(cadence) && cadence != kCadence64 &&
             cadence != kCadence2224 && cadence != kPulldown23 &&
             !(cadence == kPulldown32 && loneRepeatFrames_))
        output_.cadence = kUndetermined;
}

// A cut may have changed the cadence's phase, so for some frames the fields that fit best are
// woven.
void CCadenceAnalysis::WeaveAfterSceneChange(const SFrame& frame) {
    constexpr int64_t kHugeDifference = 8947848;
    constexpr uint32_t kUnsettledFrames = 4;
    const SFmdStatistics& statistics = frame.statistics;
    if (std::max(statistics.top, statistics.bottom) >
        std::max(GetSum(history_.first) + GetSum(history_.second), kHugeDifference))
        sceneCountdown_ = kNewScene;
    else if (output_.cadence != candidate_.cadence)
        sceneCountdown_ = kUnsettledFrames;
    if (sceneCountdown_ == kNewScene) {
        repeatKind_ = repeatFrames_ = 0;
        hold_ = std::max(hold_, 1u);
    }
    if (sceneCountdown_ == 0 || sceneCountdown_ == kNewScene)
        return;

    const bool isTopFirst = frame.order == EFirstField::Top;
    if (repeatKind_ == 1 && !isTopFirst)
        WeaveWith(kWithPrevious);
    else if (repeatKind_ == 2)
        WeaveWith(0);
    else if (repeatKind_ == 3 && isTopFirst)
        WeaveWith(kWithNext);

    const auto fitsBest = [](int64_t pairing, int64_t other, int64_t third) {
        return pairing < other / 2 && pairing < third / 2;
    };
    if (fitsBest(statistics.own, statistics.topWithOther, statistics.bottomWithOther))
        WeaveWith(0);
    else if (!isTopFirst &&
             fitsBest(statistics.bottomWithOther, statistics.topWithOther, statistics.own))
        WeaveWith(kWithPrevious);
    else if (isTopFirst &&
             fitsBest(statistics.topWithOther, statistics.bottomWithOther, statistics.own))
        WeaveWith(kWithNext);
    else
        return;
    hold_ = 0;
}

void CCadenceAnalysis::StartCadence(EFirstField order, uint32_t imbalance) {
    constexpr uint32_t kLongRun = 33;
    const ECadence cadence = output_.cadence;
    const bool isOtherLocked =
        cadence == candidate_.cadence && (cadence == kCadence55 || cadence == kCadence2332 ||
                                             cadence == kCadence32322 || cadence == kCadence87);
    if (order == EFirstField::Top) {
        Adopt(kPulldown23, kPulldownPeriod - imbalance);
        hold_ = 0;
    } else if (imbalanceRun_ >= kLongRun) {
        // The distance between the two repeated fields tells 3:2 from 2:3:3:2.
        const bool isTop = imbalance == kTopRepeats;
        const uint32_t expected = imbalanceRun_ & 15;
        candidate_.phase = output_.phase = imbalance;
        if (expected == (isTop ? 7 : 3))
            Adopt(kCadence2332, isTop ? 1 : 3);
        else if (expected == (isTop ? 6 : 4))
            Adopt(kPulldown32, imbalance);
    } else if (!isOtherLocked) {
        Adopt(kPulldown32, imbalance);
        hold_ = 0;
    }
    imbalanceRun_ = (imbalanceRun_ & 0xF0) | imbalance;
}

// A 3:2 cadence must have its repeated fields where it expects them, and no others.
void CCadenceAnalysis::CheckPhase(uint32_t imbalance, bool mayRetry) {
    if (output_.cadence != kPulldown23 && weaves_ & kWithNext)
        output_.cadence = kPulldown23;
    else if (output_.cadence == kPulldown23 && weaves_ & kWithPrevious)
        output_.cadence = kPulldown32;
    const uint32_t phase = output_.phase;
    if (!IsPulldown(output_.cadence) ||
        (!mayRetry && !imbalance && phase != kTopRepeats && phase != kBottomRepeats))
        return;

    if (phase == (output_.cadence == kPulldown32 ? imbalance : kPulldownPeriod - imbalance)) {
        retries_ = 0;
    } else if (mayRetry && retries_ < 2) {
        Advance(output_, kPulldownPeriod);
        ++retries_;
    } else {
        hold_ = 3;
    }
}

// Whether the two fields of a frame show the same moment.
bool CCadenceAnalysis::CheckStill(const SFmdStatistics& statistics) {
    constexpr double kNegligible = 0.06;
    if (statistics.HasTellingCounts()) {
        const bool isStill = statistics.ownCombs.combed <= 300 &&
                             statistics.CompareCombs(statistics.topCombs) < kNegligible &&
                             statistics.CompareCombs(statistics.bottomCombs) < kNegligible;
        if (isStill ? !(motions_ & 7) : motions_ & 1)
            isMoving_ = !isStill;
        motions_ = motions_ << 1 | !isStill;
    }
    return !isMoving_;
}

} // namespace Media
