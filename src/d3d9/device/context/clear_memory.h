// What a subresource was last cleared to. A clear that would repeat this is left out, so whatever
// else writes the subresource must forget it.
#pragma once

#include <cstdint>

#include "platform/d3dddi_types.h"

struct SClearMemory {
    uint32_t color = 0;
    float depth = 0;
    uint32_t stencil = 0;
    // How it was cleared: the parts of depth and stencil, or whether a colour was sRGB.
    uint32_t flags = 0;
    RECT rectangle = {};
    // The device's number of lost batches at the clear: a batch that is lost later may have held
    // it.
    uint32_t lostBatchCount = 0;
    bool isCleared = false;

    bool operator==(const SClearMemory&) const = default;
};
