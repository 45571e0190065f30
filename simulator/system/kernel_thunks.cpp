/*
 * Plays the kernel's part for display adapters through three functions, which the driver gets as
 * exports of "gdi32.dll". Opening turns a device context into an adapter handle in the common
 * handle table, escapes go through that handle to the function the test gave the display, and
 * closing removes it from the table.
 */
#include "platform/kernel_thunks.h"

#include "simulator/system/display_devices.h"
#include "simulator/system/handle_table.h"
#include "simulator/system/machine.h"

namespace sim {

namespace {

// Shares ownership of the display, which therefore lives on as long as an adapter is open on it.
struct SAdapter : CHandleObject {
    explicit SAdapter(std::shared_ptr<const SDisplay> display) : display(std::move(display)) {}

    const std::shared_ptr<const SDisplay> display;
};

// These handles are narrower than those of the table. The table counts up in steps of 4 from 4, so
// its values fit, and widening gives the same key back.
HANDLE WideHandle(D3DKMT_HANDLE handle) {
    return reinterpret_cast<HANDLE>(uintptr_t{handle});
}

NTSTATUS OpenAdapterFromHdc(D3DKMT_OPENADAPTERFROMHDC* arguments) {
    auto display = arguments ? FindDisplay(arguments->hDc) : nullptr;
    if (!display)
        return STATUS_INVALID_PARAMETER;
    const HANDLE adapter = Handles().Add(std::make_shared<SAdapter>(std::move(display)));
    arguments->hAdapter = static_cast<D3DKMT_HANDLE>(reinterpret_cast<uintptr_t>(adapter));
    arguments->AdapterLuid = {};
    arguments->VidPnSourceId = 0;
    return STATUS_SUCCESS;
}

NTSTATUS Escape(const D3DKMT_ESCAPE* arguments) {
    const auto adapter =
        arguments ? Handles().Find<SAdapter>(WideHandle(arguments->hAdapter)) : nullptr;
    // Data may be null only if its size is 0.
    if (!adapter || !adapter->display->answerEscape ||
        (!arguments->pPrivateDriverData && arguments->PrivateDriverDataSize))
        return STATUS_INVALID_PARAMETER;
    // The table's lock is free again here, and the local pointer keeps the adapter alive even if
    // another thread closes it meanwhile.
    return adapter->display->answerEscape(*arguments);
}

NTSTATUS CloseAdapter(const D3DKMT_CLOSEADAPTER* arguments) {
    // Closes adapters only: a handle of another kind of object is refused and stays open.
    return arguments && Handles().Close<SAdapter>(WideHandle(arguments->hAdapter))
               ? STATUS_SUCCESS
               : STATUS_INVALID_PARAMETER;
}

} // namespace

std::vector<SExport> KernelThunks() {
    return {{"D3DKMTOpenAdapterFromHdc", OpenAdapterFromHdc}, {"D3DKMTEscape", Escape},
        {"D3DKMTCloseAdapter", CloseAdapter}};
}

} // namespace sim
