#include "d3d9/resources/resource_entries.h"

#include "platform/d3dddi.h"

namespace D3d {

void FillResourceEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnCreateResource = CreateResource;
    functions.pfnOpenResource = OpenResource;
    functions.pfnDestroyResource = DestroyResource;
    functions.pfnSetPriority = SetPriority;
    functions.pfnQueryResourceResidency = QueryResourceResidency;

    functions.pfnLock = Lock;
    functions.pfnUnlock = Unlock;
    functions.pfnLockAsync = LockAsync;
    functions.pfnUnlockAsync = UnlockAsync;
    functions.pfnRename = Rename;

    functions.pfnBlt = Blt;
    functions.pfnBufBlt = BufBlt;
    functions.pfnTexBlt = TexBlt;
    functions.pfnVolBlt = VolBlt;
    functions.pfnColorFill = ColorFill;
    functions.pfnDepthFill = DepthFill;
    functions.pfnGenerateMipSubLevels = GenerateMipSubLevels;

    functions.pfnFlush = Flush;
    functions.pfnPresent = Present;
    functions.pfnSetDisplayMode = SetDisplayMode;
}

} // namespace D3d
