#include "d3d9/overlay/overlay_commands.h"

#include <algorithm>
#include <cstring>

#include "d3d9/device/device.h"
#include "d3d9/resources/kernel_escapes.h"
#include "d3d9/resources/overlay_surface_sync.h"
#include "d3d9/resources/resource.h"
#include "platform/results.h"
#include "platform/timers.h"
#include "services/build_number.h"
#include "services/time_limit.h"

namespace D3d {

namespace {

constexpr uint32_t kOverlayNode = 4;
constexpr uint32_t kSurfaceIndex = 1; // in the allocation list
constexpr uint32_t kUsualRefreshRate = 60;

struct SOverlayCommand {
    uint32_t buildNumber = kDriverBuildNumber;
    uint32_t reserved = 0;
    EOverlayCommand command;
    uint32_t workloadTag;
};
static_assert(sizeof(SOverlayCommand) == 16);

bool SendOverlayCommand(const D3DSUBRESOURCE& surface, EOverlayCommand command) {
    LH_D3DDEVICE& device = surface.GetResource().GetDevice();
    const uint32_t index = device.GetGpuContextIndex(kOverlaySlot);
    SGpuContext& context = *device.GetGpuContext(index);
    const SOverlayCommand words{.command = command,
        .workloadTag = device.GetGuest() ? device.GetGuest()->GetWorkloadTag() : 0};

    device.GetOverlaySync().WaitOverlaySyncObject();
    device.SetCommandBufferClient(index, ECommandBufferClient::Overlay);
    uint8_t* space = context.ReserveSpace(sizeof words);
    bool isSent =
        space && context.SetAllocationListEntry(0, 0, false) &&
        context.SetAllocationListEntry(kSurfaceIndex, surface.GetAllocationHandle(), false);
    if (isSent) {
        std::memcpy(space, &words, sizeof words);
        isSent = device.SubmitCommandBuffer(index, false);
    } else {
        context.Reset();
    }
    device.GetOverlaySync().SignalOverlaySyncObject();
    return isSent;
}

} // namespace

HRESULT CreateOverlayContext(LH_D3DDEVICE& device) {
    uint32_t index = device.GetGpuContextIndex(kOverlaySlot);
    if (index != kMainGpuContext)
        return S_OK;
    const HRESULT result = device.CreateGpuContext(kOverlayNode, index);
    if (result >= 0)
        device.SetGpuContextIndex(kOverlaySlot, index);
    return result;
}

bool ShowSurface(D3DSUBRESOURCE& surface, EOverlayCommand command) {
    D3DRESOURCE& resource = surface.GetResource();
    LH_D3DDEVICE& device = resource.GetDevice();
    const HANDLE context = device.GetGpuContextHandle(device.GetGpuContextIndex(kOverlaySlot));

    COverlaySync& overlay = device.GetOverlaySync();
    const D3DRESOURCE* shown = overlay.GetShownResource();
    D3DSUBRESOURCE* previous =
        shown ? shown->GetSubresource(overlay.GetShownSubresource()) : nullptr;
    const bool isShown = previous == &surface;

    // A signal stands behind what has been submitted, not behind what is being written. The signal
    // is due even if the runtime refuses the picture.
    D3DALLOCSYNC& sync = surface.GetAllocation().sync;
    if (sync.isAcquired && surface.IsBusy(EGpuUse::Write))
        (void)device.Flush();
    if (command == EOverlayCommand::Flip && isShown)
        return true;
    // When the GPU context that has drawn is gone, its drawing is done.
    const uint32_t drawing = sync.isAcquired && device.GetGpuContext(sync.lastGpuContext)
                                 ? sync.lastGpuContext
                                 : kMainGpuContext;
    // A picture that only the processor has written goes the same way. If the overlay's context
    // took the signal isFree itself, whoever draws next could be faster, and the overlay would wait
    // for ever.
    if (!isShown && !AcquireOverlaySurface(surface, drawing))
        return false;
    if (sync.isAcquired) {
        if (!sync.isDrawn.Signal(device, device.GetGpuContextHandle(drawing)) ||
            !sync.isDrawn.Wait(device, context))
            return false;
        sync.isAcquired = false;
    }

    if (!SendOverlayCommand(surface, command)) {
        // Nobody will flip away from this surface and so give its signal. The overlay's context
        // gives it, behind the wait that it already has.
        if (!isShown)
            sync.isFree.Signal(device, context);
        return false;
    }
    if (command != EOverlayCommand::Create && previous && !isShown)
        previous->GetAllocation().sync.isFree.Signal(device, context);
    overlay.SetShownSurface(&resource, resource.GetIndexOf(surface));
    return true;
}

HRESULT WaitOverlayQueue(const LH_D3DDEVICE& device, uint32_t refreshRate, uint32_t limit) {
    const uint32_t interval = std::max(1000 / (refreshRate ? refreshRate : kUsualRefreshRate), 1u);
    for (const CTimeLimit time(kLongestGpuWaitMilliseconds);; Sleep(interval)) {
        uint32_t pending = 0;
        const HRESULT result = QueryPendingOverlayOperations(device, pending);
        if (result < 0 || pending <= limit)
            return result < 0 ? result : S_OK;
        if (time.IsOver())
            return D3DERR_WASSTILLDRAWING;
    }
}

} // namespace D3d
