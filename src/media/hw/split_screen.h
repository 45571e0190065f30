// The demonstration that shows one half of the picture with the user's features and one without.
#pragma once

#include "media/hw/layer.h"

namespace Media {

class MediaRenderState;

// Renders once where the request asks for no demonstration, or has no primary video.
HRESULT RenderSplitScreen(MediaRenderState& state, const VpRenderParams& request);

} // namespace Media
