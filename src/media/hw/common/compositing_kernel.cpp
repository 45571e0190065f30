#include "media/hw/common/compositing_kernel.h"

#include <algorithm>
#include <cstring>

#include "media/hw/common/saturate.h"
#include "services/platform_descriptor.h"

namespace Media {

namespace {

// Luma alone goes with either standard of YUV, so it counts as BT.601.
EColourSpace GetFullSpace(EColourSpace space) {
    return IsYuvSpace(space) ? space : IsRgbSpace(space) ? EColourSpace::Rgb : EColourSpace::Bt601;
}

} // namespace

SKernelParameters GetCompositingParameters(uint32_t generation, bool isOlder) {
    const uint32_t blocks = isOlder || generation == Dovr3D::kGeneration6 ? 4
                            : generation < Dovr3D::kGeneration6           ? 6
                                                                          : 7;
    return {.registerBlocks = blocks,
        .bindingTableSize = 40,
        .samplerGroups = 3,
        .constantLength = isOlder ? 5u : 6u,
        .blockHeight = isOlder ? 8u : 16u};
}

EColourConversion GetCompositingConversion(EColourSpace from, EColourSpace to) {
    return MediaHw_GetColorConversionMode(GetFullSpace(from), GetFullSpace(to))
        .value_or(EColourConversion::Copy);
}

void MediaCompositorConstants::PlaceLayer(uint32_t layer, const SLayerPlace& place) {
    // Keeps the plain sampler from rounding a position that is whole into the pixel before.
    const float bias = place.sampler == ELayerSampler::Adaptive ? 0 : 1.0f / 64;
    // Only the bilinear sampler counts from the centre of a pixel.
    const float centre = place.sampler == ELayerSampler::Bilinear ? 0.5f : 0;
    const float rows = place.isHalfOfFrame ? 0.5f : 1;
    const float fieldOffset = !place.isField ? 0 : place.isBottomField ? -0.25f : 0.25f;
    const float stepX = place.sourceWidth / place.width;
    const float stepY = place.sourceHeight * rows / place.height;
    horizontalSteps[layer] = stepX / place.planeWidth;
    verticalSteps[layer] = stepY / place.planeHeight;
    horizontalOrigins[layer] =
        (place.sourceLeft + bias + (centre - place.left) * stepX) / place.planeWidth;
    verticalOrigins[layer] =
        (place.sourceTop * rows + bias + fieldOffset + (centre - place.top) * stepY) /
        place.planeHeight;
    if (layer > 0)
        return;
    firstLayerControl =
        kHasWidth | place.planeWidth << kWidthShift | (place.isSharpened ? kSharpens : 0);
    fineStep = 1.0f / (place.planeWidth * 256);
    coarseStep = 5.0f / (place.planeWidth * 256);
}

// A stored 0 means opaque, so the faintest alpha must not come out as 0.
void MediaCompositorConstants::SetAlpha(uint32_t layer, float alpha) {
    if (layer > 0)
        alphas[layer - 1] = std::max<uint8_t>(SaturateTo<uint8_t>(alpha * 256), 1);
}

void MediaCompositorConstants::SetBackground(
    uint32_t colour, EColourSpace space, EColourSpace target) {
    const uint32_t converted =
        MediaHw_ConvertColor(colour, GetCompositingConversion(space, target));
    std::memcpy(background, &converted, sizeof background);
}

void MediaCompositorConstants::SetTarget(EMediaFormat format, float alpha) {
    targetOrder = MediaHw_GetPlaneOrder(format).value_or(SPackedOrder{});
    if (IsRgb32(format) || format == EMediaFormat::AYUV)
        targetAlpha = SaturateTo<uint8_t>(format == EMediaFormat::X8R8G8B8 ? 255 : alpha * 255);
}

float MediaCompositorConstants::RelateSteps() {
    const float first = horizontalSteps[0] > 0 ? horizontalSteps[0] : 1;
    for (float& step : horizontalSteps)
        step /= first;
    for (float& step : verticalSteps)
        step /= first;
    return first;
}

} // namespace Media
