// The way to the kernel-mode driver where there is no device: a kernel adapter of the process's
// own, opened on the primary display.
#pragma once

#include <cstdint>

#include "platform/d3dddi_callbacks.h"
#include "platform/errors.h"
#include "platform/record_layout.h"

// Opens the kernel adapter unless that is done already. Without a primary display there is none,
// and every escape that needs it fails. Two threads must not call this at the same time. The
// adapter stays open as long as the process.
void KmtOpenPrimaryAdapter();
bool HasKernelAdapter();

// Succeeds, too, when no adapter was open.
NTSTATUS KmtCloseAdapter(); // No caller reaches this.

// Which way an escape takes: through the runtime when device, adapter and callback are given, else
// through the kernel adapter. Records of the instrumentation end in such a route.
struct SEscapeRoute {
    enum : uint32_t { HardwareAccess = D3DDDI_ESCAPEFLAGS::HardwareAccess };

    HANDLE device = nullptr;
    HANDLE runtimeAdapter = nullptr; // whose callback it is
    DdiFunction<const D3DDDICB_ESCAPE*> callback = nullptr;
    uint32_t flags = 0;
    uint32_t reserved = 0;
};
TESK_LAYOUT(SEscapeRoute, 32, (device, 0), (runtimeAdapter, 8), (callback, 16), (flags, 24));

// What every private escape begins with.
struct SEscapeHeader {
    uint32_t payloadSize; // what follows this header
    uint32_t word4;
    uint32_t code;
    uint32_t word12;
};
TESK_LAYOUT(SEscapeHeader, 16, (payloadSize, 0), (word4, 4), (code, 8), (word12, 12));

// Completes the header of the record and sends it whole; the answer comes in the same bytes. False
// when it could not be sent.
bool SendPrivateEscape(uint32_t code, uint32_t size, void* record, const SEscapeRoute& route = {});
