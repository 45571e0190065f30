// Which filters the video of one blt gets: what the user wants, as far as the adapter can afford
// it.
#pragma once

#include "media/vp/composition/blt_params.h"
#include "media/vp/processor_state.h"

namespace Media {

// Settings of the registry that ask for more than generation 5 can afford.
struct SFeatureModes {
    static constexpr uint32_t kIgnoresCost = 1;
    static constexpr uint32_t kKeepsFilmMode = 1;
    static constexpr uint32_t kKeepsDenoise = 2;

    uint32_t adiMode = 0;
    uint32_t fastCompositingMode = 0;
};

// Sets the modes that the blt may use, and adds to the video's flags. `showsBothFields` tells that
// the client has been asking for each field of each frame.
void VpSelectFeatures(
    VpProcessorState& state, SFeatureModes modes, bool showsBothFields, VpBltParams& blt);
// Decides whether the adaptive scaler takes the video, and sharpens it; withdraws
// `usesAdvancedScaling` where it doesn't. To be called before the video is composed.
void VpDecideAvsScaling(VpProcessorState& state, VpSurface& video, bool& usesAdvancedScaling);

// Whether the adapter has the faster of the two kinds of memory that generation 5 comes with.
bool HasFastMemory(const CMediaDevice& device);

} // namespace Media
