// The device functions of overlays, for an adapter that has one.
#pragma once

#include "platform/d3dddi.h"

namespace D3d {

void FillOverlayEntries(D3DDDI_DEVICEFUNCS& functions);

} // namespace D3d
