// Widens a narrow picture so that its middle keeps its proportions and its sides stretch more and
// more.
#pragma once

#include <cstdint>

#include "platform/d3dddi_types.h"

namespace Media {

// All options are fractions, from 0 to 1.
struct SStretchOptions {
    float verticalCrop = 0;
    float linearRegion = 0;
    float nonLinearCrop = 0;
};

struct SNonLinearStretch {
    // How far each pixel of the block at this column of the destination moves on in the source, as
    // a fraction of its width.
    float GetStep(int32_t x) const;

    bool operator==(const SNonLinearStretch&) const = default;

    // What is cut off the source, in its pixels, both sides together.
    float horizontalTrim = 0;
    float verticalTrim = 0;
    // The columns of the destination between which the step is even.
    int32_t centreBegin = 0;
    int32_t centreEnd = 0;
    float growth = 0; // of the step, from one block to the next
    float leftStep = 0;
    float centreStep = 0;
    float rightStep = 0;
};

// Whether a picture of about 4:3 is shown at about 16:9.
bool IsWorthStretching(const RECT& source, const RECT& destination);
// Neither rectangle is empty.
SNonLinearStretch MediaHw_SetupNonLinearScaling(
    const RECT& source, const RECT& destination, const SStretchOptions& options);

} // namespace Media
