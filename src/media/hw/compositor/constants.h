// What a compositing kernel reads before its blocks.
#pragma once

#include <cstddef>
#include <cstdint>

#include "media/hw/common/colour_matrix.h"
#include "media/hw/common/surface_format.h"
#include "media/hw/compositor/block_objects.h"

namespace Media {

struct MediaCompositorConstants {
    // The register in which the objects' data begins.
    static constexpr uint8_t kStretchedVariant = 6;
    static constexpr uint8_t kPlainVariant = 7;
    // Of `firstLayerControl`.
    static constexpr uint32_t kHasWidth = 1 << 17;
    static constexpr uint32_t kSharpens = 1 << 18;
    static constexpr uint32_t kWidthShift = 19;

    CscCoefficients coefficients;
    uint8_t alphas[kLayersInPhase - 1]; // from the second layer on, in 1/256; 0 is opaque
    uint8_t variant;
    uint32_t unused32;
    uint32_t firstLayerControl;
    float fineStep;   // 1/256 of a pixel of the first layer
    float coarseStep; // five of them
    uint32_t unused48;
    uint8_t background[4];
    uint8_t lumaKeyLow;
    uint8_t lumaKeyHigh;
    uint8_t isStretched;
    uint8_t unused59;
    SPackedOrder targetOrder;
    uint8_t targetAlpha;
    // In fractions of each source; the steps over the first layer's horizontal one.
    LayerFloats horizontalSteps;
    LayerFloats verticalSteps;
    LayerFloats verticalOrigins;
    LayerFloats horizontalOrigins; // left out where the picture is stretched
};
static_assert(sizeof(MediaCompositorConstants) == 192);
static_assert(offsetof(MediaCompositorConstants, background) == 52);
static_assert(offsetof(MediaCompositorConstants, horizontalSteps) == 64);

} // namespace Media
