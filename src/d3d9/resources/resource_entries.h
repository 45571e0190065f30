// The device functions that make, lock, copy and show resources. Each traces itself and checks its
// arguments.
#pragma once

#include "platform/d3dddi_resources.h"

struct D3DDDI_DEVICEFUNCS;

namespace D3d {

// Puts all functions of resources into the runtime's table.
void FillResourceEntries(D3DDDI_DEVICEFUNCS& functions);

HRESULT CreateResource(HANDLE device, D3DDDIARG_CREATERESOURCE* arguments);
HRESULT OpenResource(HANDLE device, D3DDDIARG_OPENRESOURCE* arguments);
HRESULT DestroyResource(HANDLE device, HANDLE resource);
HRESULT SetPriority(HANDLE device, const D3DDDIARG_SETPRIORITY* arguments);
HRESULT QueryResourceResidency(HANDLE device, const D3DDDIARG_QUERYRESOURCERESIDENCY* arguments);

HRESULT Lock(HANDLE device, D3DDDIARG_LOCK* arguments);
HRESULT Unlock(HANDLE device, const D3DDDIARG_UNLOCK* arguments);
HRESULT LockAsync(HANDLE device, D3DDDIARG_LOCKASYNC* arguments);
HRESULT UnlockAsync(HANDLE device, const D3DDDIARG_UNLOCKASYNC* arguments);
HRESULT Rename(HANDLE device, const D3DDDIARG_RENAME* arguments);

HRESULT Blt(HANDLE device, const D3DDDIARG_BLT* arguments);
HRESULT BufBlt(HANDLE device, const D3DDDIARG_BUFFERBLT* arguments);
HRESULT TexBlt(HANDLE device, const D3DDDIARG_TEXBLT* arguments);
HRESULT VolBlt(HANDLE device, const D3DDDIARG_VOLUMEBLT* arguments);
HRESULT ColorFill(HANDLE device, const D3DDDIARG_COLORFILL* arguments);
HRESULT DepthFill(HANDLE device, const D3DDDIARG_DEPTHFILL* arguments);
HRESULT GenerateMipSubLevels(HANDLE device, const D3DDDIARG_GENERATEMIPSUBLEVELS* arguments);

HRESULT Flush(HANDLE device);
HRESULT Present(HANDLE device, const D3DDDIARG_PRESENT* arguments);
HRESULT SetDisplayMode(HANDLE device, const D3DDDIARG_SETDISPLAYMODE* arguments);

} // namespace D3d
