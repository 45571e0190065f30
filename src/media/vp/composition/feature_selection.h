// Which filters the video of one blt gets: what the user wants, as far as the adapter can afford
// it.
#pragma once

#include "media/vp/composition/blt_params.h"
#include "media/vp/processor_state.h"

namespace Media {

// The registry's two ways to get more than generation 5 can afford.
struct SFeatureModes {
    static constexpr uint32_t kIgnoresCost = 1;
    static constexpr uint32_t kKeepsFilmMode = 1;
    static constexpr uint32_t kKeepsDenoise = 2;

    uint32_t adiMode = 0;
    uint32_t fastCompositingMode = 0;
};

// Sets the modes that the blt may use, and adds to the video's flags. `showsBothFields`: the client
// has been asking for each field of each frame.
void VpSelectFeatures(
    VpProcessorState& state, SFeatureModes modes, bool showsBothFields, VpBltParams& blt);
// Before the video is composed: whether the adaptive scaler takes it, and sharpens it. Withdraws
// `usesAdvancedScaling` where it doesn't.
void VpDecideAvsScaling(VpProcessorState& state, VpSurface& video, bool& usesAdvancedScaling);

// Generation 5 comes with slower memory and with faster.
bool HasFastMemory(const CMediaDevice& device);

} // namespace Media
