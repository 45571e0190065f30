// What the linked compositing kernels expect, whoever runs them: where they look for surfaces and
// samplers, and what they read before their blocks.
//
// Generation 5 has older kernels, and so has 5.75 in one of its modes. They are told less, and find
// their surfaces elsewhere.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "media/hw/common/colour_matrix.h"
#include "media/hw/common/media_kernel.h"
#include "media/hw/common/surface_format.h"

namespace Media {

inline constexpr uint32_t kLayersInPhase = 8;
using LayerFloats = std::array<float, kLayersInPhase>;

SKernelParameters GetCompositingParameters(uint32_t generation, bool isOlder = false);

// Entries of the binding table. Each layer has one for each plane. Only the first layer may have
// another field.
inline constexpr uint32_t kEntriesOfLayer = 3;
inline constexpr uint32_t kCompositionTargetEntry = 24;
inline constexpr uint32_t kOtherFieldEntry = 27;

// The number of a plane's sampler. All layers share the plain samplers. The scaler's are larger,
// and take four numbers each.
constexpr uint32_t GetPlaneSampler(EPlaneKind plane, bool isAdaptive = false) {
    return std::max(uint32_t(plane), 1u) * (isAdaptive ? 4 : 1);
}

// The conversion with which the kernel turns a palette or a colour into another space.
EColourConversion GetCompositingConversion(EColourSpace from, EColourSpace to);

// The space of a background colour that is given in YUV. The video in front of it may be RGB or
// missing.
constexpr EColourSpace GetBackgroundSpace(EColourSpace video, EColourSpace target) {
    return IsYuvSpace(video) ? video : IsYuvSpace(target) ? target : EColourSpace::Bt601;
}

enum class ELayerSampler { Nearest, Bilinear, Adaptive };

struct SLayerPlace {
    // The part of the source that is shown, and where it is shown, in pixels of each.
    float sourceLeft = 0, sourceTop = 0, sourceWidth = 0, sourceHeight = 0;
    float left = 0, top = 0, width = 0, height = 0;
    // The first plane's size, as its surface state tells it.
    uint32_t planeWidth = 0, planeHeight = 0;
    ELayerSampler sampler = ELayerSampler::Bilinear;
    bool isSharpened = false;
    bool isField = false;
    bool isHalfOfFrame = false; // every second row is sampled
    bool isBottomField = false;
};

struct MediaCompositorConstants {
    // Values of `variant`: the register in which the objects' data begins.
    static constexpr uint8_t kStretchedVariant = 6;
    static constexpr uint8_t kPlainVariant = 7;
    // Bits of `firstLayerControl`.
    static constexpr uint32_t kHasWidth = 1 << 17;
    static constexpr uint32_t kSharpens = 1 << 18;
    static constexpr uint32_t kWidthShift = 19;

    void PlaceLayer(uint32_t layer, const SLayerPlace& place);
    // Sets the alpha with which a whole layer is blended. The first layer has none.
    void SetAlpha(uint32_t layer, float alpha);
    // `colour` is in either kind of YUV or in RGB: from the lowest byte Cr, Cb, Y, or B, G, R; then
    // alpha.
    void SetBackground(uint32_t colour, EColourSpace space, EColourSpace target);
    // `alpha` is for a target that stores some, where no layer brings any.
    void SetTarget(EMediaFormat format, float alpha = 1);
    // Turns all steps into multiples of the first layer's horizontal step, and answers that one.
    float RelateSteps();

    CscCoefficients coefficients;
    uint8_t alphas[kLayersInPhase - 1]; // from the second layer on, in 1/256; 0 is opaque
    uint8_t variant;
    uint32_t unused32;
    uint32_t firstLayerControl;
    float fineStep;   // 1/256 of a pixel of the first layer
    float coarseStep; // 5/256 of a pixel
    uint32_t unused48;
    uint8_t background[4]; // B, G, R or Cb, Y, Cr; then alpha
    uint8_t lumaKeyLow;
    uint8_t lumaKeyHigh;
    uint8_t isStretched;
    uint8_t unused59;
    SPackedOrder targetOrder;
    uint8_t targetAlpha;
    // Steps and origins are fractions of each layer's source.
    LayerFloats horizontalSteps;
    LayerFloats verticalSteps;
    LayerFloats verticalOrigins;
    LayerFloats horizontalOrigins; // left out where the picture is stretched
};
static_assert(sizeof(MediaCompositorConstants) == 192);
static_assert(offsetof(MediaCompositorConstants, alphas) == 24);
static_assert(offsetof(MediaCompositorConstants, firstLayerControl) == 36);
static_assert(offsetof(MediaCompositorConstants, background) == 52);
static_assert(offsetof(MediaCompositorConstants, targetAlpha) == 63);
static_assert(offsetof(MediaCompositorConstants, horizontalSteps) == 64);

} // namespace Media
