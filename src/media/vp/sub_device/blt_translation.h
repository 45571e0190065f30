// A client's request as a blt of the composition renderer.
#pragma once

#include "media/vp/composition/blt_params.h"
#include "media/vp/sub_device/client_blt.h"

namespace Media {

// Of each kind of sample but video the first one counts. E_FAIL for a surface that the table
// doesn't have, and for a format or size that its stream can't have. Samples with alpha of their
// own lose their planar alpha.
HRESULT VpTranslateRequest(const SClientBlt& blt, VpBltParams& params);
// Removes the background behind a video that covers the target. Behind other video it stays, or
// becomes a fill with the background's colour.
void SettleBackground(VpBltParams& params);

} // namespace Media
