// Describes the layers that are drawn to the kernel library, which finds or links their kernel.
#pragma once

#include <array>
#include <span>

#include "media/hw/kernels/kernel_layer.h"
#include "media/vp/composition/blt_params.h"
#include "media/vp/composition/generations.h"

namespace Media {

// The colour space of the layer's pixels, or of its palette's entries.
EColourSpace GetColourSpace(const VpSurface& layer);

class CFilterList {
public:
    explicit CFilterList(const VpRenderTable& table) : table_(table) {}

    // To be called when the lowest layer leaves a part of the target free, which the kernel then
    // fills first.
    void FillFirst() { fillsFirst_ = true; }
    // Adds the layers from the bottom up. False for a layer that no kernel can draw.
    bool Add(const VpSurface& layer);
    std::span<const MediaKernelLayer> Finish(const VpSurface& target);
    // None when there is no video.
    EColourSpace GetVideoSpace() const;

private:
    const VpRenderTable& table_;
    std::array<MediaKernelLayer, kRoleCount + 1> entries_;
    uint32_t count_ = 0;
    bool fillsFirst_ = false;
};

} // namespace Media
