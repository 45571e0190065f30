// Describes the layers that are drawn to the kernel library, which finds or links their kernel.
#pragma once

#include <array>
#include <span>

#include "media/hw/kernels/kernel_layer.h"
#include "media/vp/composition/blt_params.h"
#include "media/vp/composition/generations.h"

namespace Media {

// Of its pixels, or of the entries of its palette.
EColourSpace GetColourSpace(const VpSurface& layer);

class CFilterList {
public:
    explicit CFilterList(const VpRenderTable& table) : table_(table) {}

    // Where the lowest layer leaves something free.
    void FillFirst() { fillsFirst_ = true; }
    // From the bottom up. False for what no kernel can do.
    bool Add(const VpSurface& layer);
    std::span<const MediaKernelLayer> Finish(const VpSurface& target);
    // None without video.
    EColourSpace GetVideoSpace() const;

private:
    const VpRenderTable& table_;
    std::array<MediaKernelLayer, kRoleCount + 1> entries_;
    uint32_t count_ = 0;
    bool fillsFirst_ = false;
};

} // namespace Media
