// Lets the hardware layer's clear processor work on a subresource.
#pragma once

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/context/hardware_work.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/clear/clear_processor.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {

// Calls `work` with the clear processor. It answers a result word, and is repeated where a flush
// may help. Queries don't count what it draws.
template <class Work>
[[nodiscard]] bool RunClearProcessor(const D3DSUBRESOURCE& written, Work&& work) {
    LH_D3DCONTEXT& context = *written.GetResource().GetDevice().GetContext();
    const CStatisticsPause pause(context);
    const uint32_t result = RunHardwareWork(
        context, [&] { return work(*context.GetHardwareContext().GetClearProcessor()); });
    context.GetStateProcessor().RequestCacheFlushes();
    written.MarkUsed(EGpuUse::ReadOrWrite);
    return Dovr3D::Succeeded(result);
}

} // namespace D3d
