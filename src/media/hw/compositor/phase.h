// The layers that one run of a compositing kernel can draw.
#pragma once

#include <array>
#include <span>

#include "media/hw/compositor/block_objects.h"
#include "media/hw/layer.h"

namespace Media {

struct MediaCompositorPhase {
    // Adds a layer. False when it needs what is used up: a place, a palette, the scaler, ProcAmp or
    // the luma key. A layer that is blended by an alpha of its own can't be the first.
    bool Add(const VpLayer& layer) {
        const bool isAdaptive = layer.scalingMode == EScalingMode::Adaptive;
        const bool hasPalette = IsPaletted(layer.format);
        // All steps in a phase come to count in the first layer's, so a stretch would widen what
        // lies above it, too.
        const bool isStretched = layerCount && layers[layerCount - 1]->stretch;
        const bool isFaded = layer.blend.mode == EBlendMode::ConstantAlpha;
        if (layerCount == layers.size() || isStretched || (hasPalette && palettesLeft == 0) ||
            (isAdaptive && usesScaler) || (layer.procAmp && procAmp) ||
            (layer.lumaKey && lumaKey && *layer.lumaKey != *lumaKey) ||
            (isFaded && layerCount == 0))
            return false;
        layers[layerCount++] = &layer;
        palettesLeft -= hasPalette;
        usesScaler |= isAdaptive;
        if (layer.procAmp)
            procAmp = layer.procAmp;
        if (layer.lumaKey)
            lumaKey = layer.lumaKey;
        return true;
    }

    std::span<const VpLayer* const> GetLayers() const { return {layers.data(), layerCount}; }

    std::array<const VpLayer*, kLayersInPhase> layers{};
    uint32_t layerCount = 0;
    uint32_t palettesLeft = 2;
    bool usesScaler = false;
    std::optional<MediaProcAmpParams> procAmp{};
    std::optional<SLumaKey> lumaKey{};

    // The part of the request's target that is drawn.
    RECT area{};
    // The layer that is drawn into. Its destination rectangle is the area, unless that is
    // constricted into it.
    const VpLayer* target = nullptr;
    bool isConstricted = false;
    std::optional<SBackground> background{};
    std::optional<float> targetAlpha{};
};

} // namespace Media
