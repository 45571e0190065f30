// The sub-device's answers to its one query record.
#pragma once

#include "platform/d3dddi_video.h"

namespace Media {

class CMediaDevice;
class COpenedProcessor;

// `opened` is null while the client only asks. S_FALSE asks for a larger block.
HRESULT VpSubDevice_Query(
    CMediaDevice& device, COpenedProcessor* opened, DXVADDI_PRIVATEDATA& block);

} // namespace Media
