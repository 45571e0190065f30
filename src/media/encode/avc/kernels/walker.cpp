#include "media/encode/avc/kernels/walker.h"

namespace Media {

namespace {

using namespace V6HDL;

// The command's outer loop moves the start of a line, the inner one moves along it. The global
// loops have one step: the picture is a single block.
struct BlockWalk : WalkBlocks {
    enum EPoint : uint32_t {
        kLoopLimits = kFirstLoopWord,
        kBlockSize,
        kLocalStart,
        kLocalEnd,
        kLocalOuterStep,
        kLocalInnerStep,
        kGlobalSize,
        kGlobalStart,
        kGlobalOuterStep,
        kGlobalInnerStep,
    };
    // With pairs of macroblocks a middle loop visits the lower one of each pair.
    static constexpr Field<> kMiddleStepY{6, 13, 12};
    static constexpr Field<> kMiddleStepCount{6, 20, 16};

    void SetPoint(EPoint point, int32_t x, int32_t y) {
        Set(Field<>{point, 9, 0}, x);
        Set(Field<>{point, 25, 16}, y);
    }
};

} // namespace

WalkBlocks CodecHal_AvcSetupWalker(const SObjectListShape& shape, uint32_t sliceCount) {
    constexpr int32_t kNoLimit = 1023;
    const auto [columns, rows] = shape.grid;
    const bool isPaired = shape.order == EBlockOrder::Pairs;

    BlockWalk walk;
    walk.Set(walk.kUsesScoreboard, shape.usesScoreboard);
    walk.Set(walk.kScoreboardMask, isPaired ? ScoreboardMask::kOfPairs : shape.scoreboardMask);
    walk.Set(walk.kOneSlice, sliceCount == 1);
    walk.Set(walk.kTwoSlices, sliceCount == 2);
    walk.Set(walk.kFourSlices, sliceCount == 4);
    walk.Set(walk.kMiddleStepY, isPaired);
    walk.Set(walk.kMiddleStepCount, isPaired);

    walk.SetPoint(walk.kLoopLimits, kNoLimit, kNoLimit);
    walk.SetPoint(walk.kBlockSize, columns, rows);
    walk.SetPoint(walk.kGlobalSize, columns, rows);
    walk.SetPoint(walk.kGlobalOuterStep, columns, 0);
    walk.SetPoint(walk.kGlobalInnerStep, 0, rows);
    if (shape.order == EBlockOrder::Raster) {
        walk.SetPoint(walk.kLocalEnd, columns - 1, 0);
        walk.SetPoint(walk.kLocalOuterStep, 0, 1);
        walk.SetPoint(walk.kLocalInnerStep, 1, 0);
    } else {
        walk.SetPoint(walk.kLocalOuterStep, 1, 0);
        walk.SetPoint(walk.kLocalInnerStep, shape.order == EBlockOrder::Wavefront45 ? -1 : -2,
            isPaired ? 2 : 1);
    }
    return walk;
}

} // namespace Media
