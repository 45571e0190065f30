#include "d3d9/device/context/hardware_work.h"

#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"

namespace D3d {

bool RecoverFrom(LH_D3DCONTEXT& context, uint32_t failure) {
    using namespace Dovr3D;
    // A batch that the runtime refuses leaves an empty buffer too; CBatchWatch tells of it.
    if (failure & kOutOfBatchSpace)
        (void)context.FlushWork();
    if (failure & kOutOfMemory)
        context.GetHardwareContext().ReclaimTransientMemory();
    if (failure & kOutOfTransientMemory)
        context.GetHardwareContext().ReclaimTransientSpace();
    return !(failure & kInvalidRequest);
}

} // namespace D3d
