// Finds the cadence by which film was spread over the fields of interlaced video, from how much the
// fields of each frame differ from those before.
#pragma once

#include <cstdint>

#include "media/hw/common/denoise_state.h"
#include "media/hw/filters/cadence_patterns.h"
#include "media/hw/render_results.h"

namespace Media {

class MediaHwFilmModeDetector {
public:
    // To be called once for each frame. The field order is 2 where the top field is first, and 1
    // otherwise.
    EFilmWeave Run(const FieldStatistics& statistics, uint32_t fieldOrder);

    // An ECadence.
    uint32_t GetCadence() const { return current_.cadence; }
    bool IsRepeatedField(bool isSecondField) const;

private:
    // The GPU's words, wide enough for all sums and products.
    struct SInputs {
        int64_t top;    // the top field against that of the frame before
        int64_t bottom; // the bottom field against that of the frame before
        // The frame's two fields against each other, and each against the other field of the frame
        // before.
        int64_t own, topWithOther, bottomWithOther;
        int64_t combing;
    };

    uint32_t Record(const SInputs& inputs);
    bool CheckPhase();
    void CountRepeats(uint32_t place);
    void TrackPattern();
    void FollowImbalance(uint32_t imbalance);
    void LockIn();
    void WatchForSceneChange(const SInputs& inputs);
    void WeaveByDifferences(const SInputs& inputs);
    void Reacquire(uint32_t imbalance);
    void ReacquireFirstOrder(uint32_t imbalance);
    void ReacquireSecondOrder(uint32_t imbalance);
    void Adopt(ECadence cadence, int32_t phase);
    bool VoteForVideo(const FieldStatistics& statistics);
    void Conclude(uint32_t imbalance, bool looksLikeVideo);

    bool isFirstOrder_ = true;
    int32_t frame_ = 0;
    int32_t lastFrame_ = 0x66666666;
    int32_t lastHoldFrame_ = 0;

    // Three cadences: the one that the last frames look like, the one that may come to hold, and
    // the one that holds.
    SCadencePhase pattern_;
    SCadencePhase candidate_;
    SCadencePhase current_;
    uint32_t confidence_ = 0;
    bool isInPhase_ = false;
    uint32_t lockIn_ = 0;
    bool weaves_ = false;
    bool weavesLater_ = false;

    SFieldHistory history_;
    uint32_t imbalances_ = 0;   // which of the last five frames had an imbalance, a bit for each
    uint32_t imbalanceRun_ = 0; // low four bits: the last imbalance, plus the frames since then
    CSceneWatch sceneWatch_;
    uint32_t sceneCountdown_ = 0;
    uint32_t repeatBalance_ = 0;
    bool holdsVideo_ = false;
    uint32_t videoRun_ = 1;
    uint32_t votes_ = ~0u;
    bool votesForVideo_ = true;
};

} // namespace Media
