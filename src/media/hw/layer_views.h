// What a layer that holds two views shows in each view of the target.
#pragma once

#include "media/hw/layer.h"

namespace Media {

// Narrows the layer's source rectangle to what the view shows. False for a layer that isn't in this
// view.
inline bool SelectView(VpLayer& layer, bool hasTwoViews, uint32_t view) {
    const SLayerViews& views = layer.views;
    if (hasTwoViews && !views.isStereo)
        return true;
    if (views.layout == EViewLayout::OneView)
        return !hasTwoViews || (views.view != 0) == (view != 0);

    const bool takesFirstHalf =
        hasTwoViews ? views.isFirstHalfFirstView == (view == 0) : views.showsFirstHalf;
    const auto halve = [&](LONG& begin, LONG& end, uint32_t size) {
        const LONG start = takesFirstHalf ? 0 : size / 2;
        begin = start + begin / 2;
        end = start + end / 2;
    };
    if (views.layout == EViewLayout::SideBySide)
        halve(layer.sourceRect.left, layer.sourceRect.right, layer.width);
    else if (views.layout == EViewLayout::TopAndBottom)
        halve(layer.sourceRect.top, layer.sourceRect.bottom, layer.height);
    return true;
}

} // namespace Media
