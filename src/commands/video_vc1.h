// The video engine's commands for VC-1. Vc1DirectMode, which names buffers, is in video_engine.h.
#pragma once

#include "commands/vc1_picture_fields.h"
#include "commands/video_engine.h"

namespace V6HDL {

struct Vorn6Vc1Picture : Vc1PictureFields<0x7200, 6> {
    static constexpr Field<> kWidthInMbs{1, 7, 0};
    static constexpr Flag kLoopFilter{2, 23};
    static constexpr Field<> kBitplanePitchMinusOne{5, 7, 0};

    constexpr Vorn6Vc1Picture() { Set(kRawBitplanes, ~0u); }
};

struct Vorn6Vc1Prediction : PipelineCommand<0x7201, 7> {
    // The forward reference may have its intensity compensated twice, the backward one once.
    enum ECompensation : uint32_t { kForward, kForwardAgain, kBackward };

    static constexpr Flag kIsNotAdvanced{1, 2};
    static constexpr Flag kIsAdvanced{1, 3};
    static constexpr Flag kRoundingControl{1, 4};
    static constexpr Field<> kReferenceBoundaries{1, 11, 8};
    // Where the scale of an intensity compensation lies. `field` is 0 for the top field and 1 for
    // the bottom one.
    static constexpr Field<> Scale(ECompensation which, uint32_t field) {
        return {2 + which, 5 + 8 * field, 8 * field};
    }
    static constexpr Field<> Shift(ECompensation which, uint32_t field) {
        return {2 + which, 21 + 8 * field, 16 + 8 * field};
    }
    static constexpr Flag IsCompensated(ECompensation which, uint32_t field) {
        return {6, (which == kBackward ? 0 : which == kForward ? 2u : 6u) + field};
    }
    static constexpr Flag kScalesRange{6, 16};
    static constexpr Flag kScalesRangeUp{6, 17};
    static constexpr Flag kFastChromaMotion{6, 18};
    static constexpr Field<> kVectorMode{6, 20, 19};
};

struct Vorn6Vc1SliceData : PipelineCommand<0x7228, 4> {
    static constexpr Field<> kSize{1, 21, 0};
    static constexpr Field<> kStart{2, 28, 0};
    static constexpr Field<> kFirstBit{3, 2, 0};
    static constexpr Field<> kNextRow{3, 23, 16};
    static constexpr Field<> kRow{3, 31, 24};
};

static_assert(Vorn6Vc1Picture::kHeader == 0x72000004 && Vorn6Vc1Prediction::kHeader == 0x72010005);

} // namespace V6HDL
