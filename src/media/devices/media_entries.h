// What the driver's tables get from the media side.
#pragma once

#include "platform/d3dddi.h"

namespace Media {

void InstallDecodeEntries(D3DDDI_DEVICEFUNCS& functions);

} // namespace Media
