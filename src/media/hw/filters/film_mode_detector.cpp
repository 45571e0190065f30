#include "media/hw/filters/film_mode_detector.h"

#include <algorithm>
#include <utility>

namespace Media {

namespace {

// kBottomDiffers and kTopDiffers are a frame's imbalance: that field differs much more from its
// predecessor than the other one.
constexpr uint32_t kBottomDiffers = 1;
constexpr uint32_t kTopDiffers = 4;
constexpr uint32_t kSceneChange = 10;

bool Bit(uint32_t bits, int32_t place) {
    return uint32_t(place) < 32 && (bits >> place & 1);
}

void Advance(SCadencePhase& state, int32_t frames) {
    state.phase = (state.phase + frames) % GetCadenceTraits(state.cadence).period;
}

} // namespace

bool MediaHwFilmModeDetector::IsRepeatedField(bool isSecondField) const {
    return Bit(GetCadenceTraits(current_.cadence).repeats, isSecondField + 2 * current_.phase);
}

uint32_t MediaHwFilmModeDetector::Record(const SInputs& inputs) {
    history_.Record(inputs.top, inputs.bottom, inputs.combing);
    uint32_t imbalance =
        inputs.bottom < inputs.top / 4 ? kTopDiffers : inputs.top < inputs.bottom / 4;
    if (inputs.top < 255 && inputs.bottom < 255)
        imbalance = 0;
    imbalances_ = (imbalances_ * 2 + (imbalance != 0)) & 31;
    return imbalance;
}

void MediaHwFilmModeDetector::CountRepeats(uint32_t place) {
    const SCadenceTraits::SOrder& order = GetCadenceTraits(pattern_.cadence).orders[0];
    for (const auto& [expected, highs] : {std::pair(order.firstHighs, history_.firstHighs),
             {order.secondHighs, history_.secondHighs}}) {
        if (!Bit(expected, place))
            repeatBalance_ =
                highs & 1 ? std::min(repeatBalance_ + 1, 5u) : std::max(repeatBalance_, 1u) - 1;
    }
}

bool MediaHwFilmModeDetector::CheckPhase() {
    if (pattern_.cadence == kUndetermined || pattern_.cadence == kVideo)
        return false;
    const SCadenceTraits& traits = GetCadenceTraits(pattern_.cadence);
    pattern_.phase = (pattern_.phase + 1) % traits.period;
    const int32_t place = traits.period - pattern_.phase;
    bool isHit;
    if (IsPulldown(pattern_.cadence)) {
        isHit = FitsPulldown(history_, pattern_);
        CountRepeats(place);
    } else {
        const SCadenceTraits::SOrder& order = traits.orders[!isFirstOrder_];
        isHit = Bit(order.firstHighs, place) == Bit(history_.firstHighs, 0) &&
                Bit(order.secondHighs, place) == Bit(history_.secondHighs, 0) &&
                Bit(order.weaves, pattern_.phase) == Bit(history_.combingHighs, 0);
    }
    confidence_ = isHit ? std::min(confidence_ + 1, 15u) : confidence_ - 1;
    return isHit;
}

void MediaHwFilmModeDetector::TrackPattern() {
    constexpr uint32_t kSure = 12, kWeak = 9, kLeastToFollow = 8;
    std::optional<SCadencePhase> found;
    uint32_t confidence = kSure;
    if (pattern_.cadence == candidate_.cadence && confidence_ >= kLeastToFollow) {
        if ((isInPhase_ = CheckPhase()))
            return;
        found = RecogniseDifferences(history_, current_.cadence, isFirstOrder_);
    } else if ((found = ContinueCadence(history_, current_.cadence)) &&
               found->cadence == kCadence55) {
        confidence = kWeak;
    }
    if (found || (found = RecogniseHighs(history_, isFirstOrder_))) {
        pattern_ = *found;
        confidence_ = confidence;
    } else if (pattern_.cadence == kUndetermined) {
        pattern_.phase = 0; // a repeated field may have set it, and then no candidate would agree
        isInPhase_ = true;
        confidence_ = std::min(confidence_ + 1, 16u);
    } else if (confidence_ < kLeastToFollow) {
        pattern_ = {};
        confidence_ = kWeak;
        isInPhase_ = true;
    } else {
        --confidence_;
    }
}

void MediaHwFilmModeDetector::FollowImbalance(uint32_t imbalance) {
    for (const ECadence cadence : {kPulldown32, kPulldown23}) {
        if (current_.cadence != cadence && pattern_.cadence != cadence)
            continue;
        if (pattern_.cadence == kCadence32322) {
            current_ = pattern_;
        } else if (imbalance) {
            current_.cadence = cadence;
            current_.phase = candidate_.phase = pattern_.phase =
                cadence == kPulldown32 ? imbalance : 5 - imbalance;
        }
        return;
    }
}

void MediaHwFilmModeDetector::LockIn() {
    if (!isInPhase_ || candidate_ != pattern_) {
        lockIn_ = 0;
        candidate_ = pattern_;
    } else if (lockIn_ >= GetCadenceTraits(pattern_.cadence).lockIn) {
        current_ = pattern_;
    } else {
        ++lockIn_;
    }
    const uint32_t weaves = GetCadenceTraits(current_.cadence).orders[!isFirstOrder_].weaves;
    weaves_ = Bit(weaves, current_.phase);
    weavesLater_ = Bit(weaves, current_.phase + 1);
}

void MediaHwFilmModeDetector::WatchForSceneChange(const SInputs& inputs) {
    if (sceneWatch_.IsCut(history_, inputs.own, inputs.bottomWithOther, inputs.topWithOther)) {
        sceneCountdown_ = kSceneChange;
        lockIn_ = 32;
    } else {
        sceneCountdown_ -= sceneCountdown_ > 0;
    }
    if (std::max(inputs.top, inputs.bottom) >
        std::clamp<int64_t>(GetSum(history_.first) + GetSum(history_.second), 8947848, INT32_MAX))
        sceneCountdown_ = kSceneChange;
    else if (current_.cadence != pattern_.cadence)
        sceneCountdown_ = 4;
}

// While the cadence is in doubt, the pairing of fields that differs least decides, if it is clearly
// the best.
void MediaHwFilmModeDetector::WeaveByDifferences(const SInputs& inputs) {
    const auto isBest = [](int64_t one, int64_t a, int64_t b) {
        return one < a / 2 && one < b / 2;
    };
    if (isBest(inputs.own, inputs.topWithOther, inputs.bottomWithOther))
        weaves_ = false;
    else if (isFirstOrder_ ? isBest(inputs.bottomWithOther, inputs.topWithOther, inputs.own)
                           : isBest(inputs.topWithOther, inputs.bottomWithOther, inputs.own))
        weaves_ = true;
}

void MediaHwFilmModeDetector::Adopt(ECadence cadence, int32_t phase) {
    candidate_.cadence = cadence;
    current_ = pattern_ = {cadence, phase};
}

void MediaHwFilmModeDetector::ReacquireFirstOrder(uint32_t imbalance) {
    const uint32_t distance = imbalanceRun_ % 16;
    const uint32_t highs = Bit(history_.firstHighs, 1) + Bit(history_.secondHighs, 1);
    current_.phase = pattern_.phase = imbalance;
    if (imbalance == kBottomDiffers) {
        if (distance == 6 || distance == 7)
            Adopt(distance == 7 ? kCadence2332 : kPulldown32, 1);
    } else if (distance == 3) {
        Adopt(kCadence2332, 3);
    } else if (distance == 5 && highs != 1) {
        highs ? Adopt(kOtherCadence2332, 4) : Adopt(kCadence55, 0);
    } else if (distance == 4) {
        const bool isSlow =
            highs == 0 && !Bit(history_.combingHighs, 5) && frame_ - lastHoldFrame_ >= 16;
        isSlow ? Adopt(kCadence87, 0) : Adopt(kPulldown32, 4);
    }
}

void MediaHwFilmModeDetector::ReacquireSecondOrder(uint32_t imbalance) {
    const uint32_t distance = imbalanceRun_ % 16;
    const uint32_t age = imbalance == kBottomDiffers ? 1 : 2;
    const uint32_t highs = Bit(history_.firstHighs, age) + Bit(history_.secondHighs, age);
    const uint32_t combing = history_.combingHighs;
    const bool isSettled = frame_ - lastHoldFrame_ >= 16;
    current_.phase = pattern_.phase = 5 - imbalance;
    if (imbalance == kBottomDiffers) {
        if (distance == 8 && highs == 0)
            Adopt(kCadence55, 0);
        else if (distance == 8 && highs == 2 && Bit(combing, 4))
            Adopt(kCadence2332, 4);
        else if (distance == 8 && highs == 2 && Bit(combing, 0) && frame_ >= 7)
            Adopt(kCadence32322, 5);
        else if (distance == 7 && highs == 0 && !Bit(combing, 5) && isSettled)
            Adopt(kCadence87, 0);
    } else if (distance == 2) {
        if (highs == 0 && !Bit(combing, 3) && isSettled)
            Adopt(kCadence87, 1);
        else if (highs == 0 && (combing & 124) == 64)
            Adopt(kCadence55, 1);
        else if (highs == 2)
            Adopt(kCadence2332, 0);
    }
}

// Called when a repeated field has come: its distance from the one before tells the cadence.
void MediaHwFilmModeDetector::Reacquire(uint32_t imbalance) {
    const ECadence seen = pattern_.cadence;
    const bool isFirm = current_.cadence == seen &&
                        (seen == kCadence55 || seen == kCadence2332 || seen == kCadence32322 ||
                            seen == kCadence87 || (seen == kOtherCadence2332 && isFirstOrder_));
    const bool hasPartner =
        isFirstOrder_ ? imbalances_ > 1 : imbalances_ % 16 == 5 || imbalances_ % 16 == 9;
    if (imbalanceRun_ >= 33) {
        isFirstOrder_ ? ReacquireFirstOrder(imbalance) : ReacquireSecondOrder(imbalance);
    } else if (!isFirm && (hasPartner || frame_ < 4)) {
        isFirstOrder_ ? Adopt(kPulldown32, imbalance) : Adopt(kPulldown23, 5 - imbalance);
        lockIn_ = 0;
    }
    imbalanceRun_ = (imbalanceRun_ & 0xF0) + imbalance;
}

// Compares how many of the moving blocks each pairing of fields leaves combed.
bool MediaHwFilmModeDetector::VoteForVideo(const FieldStatistics& statistics) {
    const uint32_t moving = statistics[Measurement::kMovingBlocks];
    double combed[3], smooth[3];
    for (uint32_t pairing = 0; pairing < 3; ++pairing) {
        const double part = statistics[Measurement::kOwnCombs + pairing];
        combed[pairing] = part ? part : 1;
        smooth[pairing] = moving != part ? moving - part : 1;
    }
    if (combed[0] + smooth[0] <= 100 || (combed[1] <= 20 && combed[2] <= 20))
        return votesForVideo_;
    const auto isMuchSmoother = [&](uint32_t other) {
        return combed[0] * smooth[other] / (smooth[0] * combed[other] + 1) < 0.11;
    };
    const bool areOthersAlike = combed[1] <= 3 * combed[2] && combed[2] <= 3 * combed[1];
    const bool isFilm = combed[0] <= 1000 && (areOthersAlike || combed[1] + smooth[1] <= 1000) &&
                        isMuchSmoother(1) && isMuchSmoother(2);
    if (isFilm ? (votes_ & 7) == 0 : (votes_ & 1) != 0)
        votesForVideo_ = !isFilm;
    votes_ = votes_ * 2 + !isFilm;
    return votesForVideo_;
}

void MediaHwFilmModeDetector::Conclude(uint32_t imbalance, bool looksLikeVideo) {
    if (current_.cadence == kUndetermined || current_.cadence == kVideo)
        current_.cadence = looksLikeVideo ? kVideo : kUndetermined;
    if ((imbalances_ && current_.cadence == kVideo) || IsPulldown(current_.cadence))
        imbalanceRun_ += imbalanceRun_ < 128 ? 17 : 1;
    else
        imbalanceRun_ = 0;

    const bool holds = holdsVideo_ && imbalance == 0;
    // Each field order has its own form of 3:2. The form that belongs to the other order can't be
    // this video's cadence.
    const bool isOfOtherOrder = current_.cadence == (isFirstOrder_ ? kPulldown23 : kPulldown32);
    if ((repeatBalance_ >= 2 && IsPulldown(current_.cadence)) || isOfOtherOrder || holds ||
        videoRun_ > 50)
        current_.cadence = kVideo;
    if (holds) {
        lastHoldFrame_ = frame_;
        imbalances_ = 0;
    }
    videoRun_ = holds ? 1 : current_.cadence == kVideo ? std::min(videoRun_ + 1, 51u) : 0;
}

EFilmWeave MediaHwFilmModeDetector::Run(const FieldStatistics& statistics, uint32_t fieldOrder) {
    const SInputs inputs = {.top = statistics[Measurement::kTop],
        .bottom = statistics[Measurement::kBottom],
        .own = statistics[Measurement::kOwnFields],
        .topWithOther = statistics[Measurement::kTopWithOther],
        .bottomWithOther = statistics[Measurement::kBottomWithOther],
        .combing = statistics[Measurement::kCombing]};
    isFirstOrder_ = fieldOrder == 1;
    if (!IsPulldown(current_.cadence) && current_.cadence != kVideo)
        repeatBalance_ = 0;
    uint32_t imbalance = Record(inputs);
    TrackPattern();
    Advance(current_, frame_ - lastFrame_);
    Advance(candidate_, frame_ - lastFrame_);
    lastFrame_ = frame_;
    FollowImbalance(imbalance);
    LockIn();
    WatchForSceneChange(inputs);

    holdsVideo_ = sceneCountdown_ == kSceneChange;
    if (holdsVideo_)
        imbalance = 0;
    else if (sceneCountdown_)
        WeaveByDifferences(inputs);
    if (imbalance)
        Reacquire(imbalance);
    Conclude(imbalance, VoteForVideo(statistics));

    // Before the count overflows, it goes back by whole cycles of every cadence and of the history.
    constexpr int32_t kCycles = 240 << 20;
    if (++frame_ == 2 * kCycles) {
        frame_ -= kCycles;
        lastFrame_ -= kCycles;
        lastHoldFrame_ = std::max(lastHoldFrame_ - kCycles, 0);
    }
    if (current_.cadence == kVideo)
        return EFilmWeave::None;
    return weaves_ || weavesLater_ ? EFilmWeave::First : EFilmWeave::Second;
}

} // namespace Media
