// The adapter's function that makes a device and fills its table.
#pragma once

#include "platform/d3dddi.h"

namespace D3d {

// Entries that the adapter doesn't offer stay as the runtime gave them. The device's handle is null
// after a failure.
HRESULT CreateDevice(HANDLE adapter, D3DDDIARG_CREATEDEVICE* arguments);

} // namespace D3d
