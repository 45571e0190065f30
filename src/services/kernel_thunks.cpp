/*
 * Carries private escapes to the kernel-mode driver in one of two ways. Opening resolves the
 * thunks first and then looks for the primary display, whose adapter handle goes into an atomic
 * that senders read; a handle other than 0 therefore means that the thunks are there. Sending
 * completes the header inside the caller's record and then takes the runtime's callback or the
 * kernel adapter.
 */
#include "services/kernel_thunks.h"

#include <atomic>
#include <cstring>

#include "platform/displays.h"
#include "platform/kernel_thunks.h"
#include "platform/modules.h"
#include "platform/results.h"

namespace {

struct SThunks {
    PFND3DKMT_OPENADAPTERFROMHDC openAdapterFromHdc = nullptr;
    PFND3DKMT_ESCAPE escape = nullptr;
    PFND3DKMT_CLOSEADAPTER closeAdapter = nullptr;
};
constinit SThunks thunks;

constinit std::atomic<D3DKMT_HANDLE> kernelAdapter = 0;

template <class Function>
bool Resolve(HMODULE library, const char* name, Function& function) {
    function = reinterpret_cast<Function>(GetProcAddress(library, name));
    return function;
}

bool ResolveThunks() {
    // Never freed: the thunks are called as long as the process lives.
    const HMODULE library = LoadLibraryA("gdi32.dll");
    // Collected apart and copied only when all three names are found, so a failure halfway leaves
    // the thunks as they were.
    SThunks found;
    if (!library || !Resolve(library, "D3DKMTOpenAdapterFromHdc", found.openAdapterFromHdc) ||
        !Resolve(library, "D3DKMTEscape", found.escape) ||
        !Resolve(library, "D3DKMTCloseAdapter", found.closeAdapter))
        return false;
    thunks = found;
    return true;
}

// Answers 0 when the display has no kernel adapter.
D3DKMT_HANDLE OpenAdapterOf(const char* displayName) {
    const HDC context = CreateDCA(displayName, nullptr, nullptr, nullptr);
    if (!context)
        return 0;
    D3DKMT_OPENADAPTERFROMHDC opening{};
    opening.hDc = context;
    const NTSTATUS status = thunks.openAdapterFromHdc(&opening);
    // The context serves only the opening, so it is deleted before the status decides, on success
    // and failure alike.
    DeleteDC(context);
    return status >= 0 ? opening.hAdapter : 0;
}

NTSTATUS SendThroughKernelAdapter(uint32_t size, void* record, const SEscapeRoute& route) {
    D3DKMT_ESCAPE escape{};
    escape.hAdapter = kernelAdapter;
    // The device can still be set here, when the route lacks the adapter or the callback; the
    // kernel's handle type takes its low bits.
    escape.hDevice = static_cast<D3DKMT_HANDLE>(reinterpret_cast<uintptr_t>(route.device));
    escape.Type = D3DKMT_ESCAPE_DRIVERPRIVATE;
    escape.Flags.Value = route.flags & SEscapeRoute::HardwareAccess;
    escape.pPrivateDriverData = record;
    escape.PrivateDriverDataSize = size;
    return thunks.escape(&escape);
}

HRESULT SendThroughRuntime(uint32_t size, void* record, const SEscapeRoute& route) {
    D3DDDICB_ESCAPE escape{};
    escape.hDevice = route.device;
    escape.Flags.Value = route.flags & SEscapeRoute::HardwareAccess;
    escape.pPrivateDriverData = record;
    escape.PrivateDriverDataSize = size;
    return route.callback(route.runtimeAdapter, &escape);
}

} // namespace

void KmtOpenPrimaryAdapter() {
    if (HasKernelAdapter() || !ResolveThunks())
        return;
    DISPLAY_DEVICEA display{};
    display.cb = sizeof display;
    for (DWORD i = 0; !HasKernelAdapter() && EnumDisplayDevicesA(nullptr, i, &display, 0); ++i)
        if (display.StateFlags & DISPLAY_DEVICE_PRIMARY_DEVICE)
            kernelAdapter = OpenAdapterOf(display.DeviceName);
}

bool HasKernelAdapter() {
    return kernelAdapter != 0;
}

NTSTATUS KmtCloseAdapter() {
    // The exchange takes the handle out in one step, so two callers can't close the same one.
    const D3DKMT_CLOSEADAPTER closing{kernelAdapter.exchange(0)};
    return closing.hAdapter ? thunks.closeAdapter(&closing) : STATUS_SUCCESS;
}

bool SendPrivateEscape(uint32_t code, uint32_t size, void* record, const SEscapeRoute& route) {
    SEscapeHeader header;
    if (!record || size < sizeof header)
        return false;
    std::memcpy(&header, record, sizeof header);
    // The size counts the header too: a record of 24 bytes has a payload of 8. The two unnamed
    // words go back as the caller set them.
    header.payloadSize = size - static_cast<uint32_t>(sizeof header);
    header.code = code;
    std::memcpy(record, &header, sizeof header);

    // A complete route is final: when the runtime refuses, the kernel adapter is not tried.
    if (route.runtimeAdapter && route.device && route.callback)
        return SendThroughRuntime(size, record, route) == S_OK;
    return HasKernelAdapter() && SendThroughKernelAdapter(size, record, route) >= 0;
}
