// Where in its source, and in its subpicture, a pass finds each pixel of its target.
#pragma once

#include <cstdint>

#include "media/vp/passes/kernel_rows.h"
#include "media/vp/passes/pass_params.h"
#include "media/vp/process/format_helpers.h"

namespace Media {

// The position of the first pixel, and the step from one pixel to the next: in fractions of the
// surface for the samplers, in pixels for the kernels that filter by themselves.
struct SSamplingGrid {
    float originX = 0;
    float originY = 0;
    float stepX = 0;
    float stepY = 0;
};

struct SSampling {
    SSamplingGrid source;
    SSamplingGrid subpicture;
    // The source up to the end of its rectangle, in whole samples of chroma; the size of one field
    // where one is read.
    SExtent sourceSize;
    // How far the target begins behind the start of a group of pixels that are written together.
    int32_t phase = 0;
    // The stretch has no centre where the pass scales evenly.
    SNonLinearStretch stretch;
};

// How many pixels the kernels write together.
int32_t GetWriteGrouping(EMediaFormat target);

// Works out where the pass samples. None of its rectangles may be empty. With `compensatesPhase`
// the first block begins with the group of pixels that are written together.
SSampling VpComputeSampling(
    const VpPassParams& pass, const VpKernelEntry& kernel, bool compensatesPhase);

} // namespace Media
