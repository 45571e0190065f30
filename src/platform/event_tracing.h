// Event tracing: the driver registers as a provider, and a trace controller switches it on and off.
#pragma once

#include "platform/types.h"

using TRACEHANDLE = uint64_t;

inline constexpr ULONG WMI_ENABLE_EVENTS = 4;
inline constexpr ULONG WMI_DISABLE_EVENTS = 5;

// Called from any thread; with a request to enable, the buffer tells the logger to send to.
using WMIDPREQUEST = ULONG (*)(ULONG request, void* context, ULONG* bufferSize, void* buffer);

struct TRACE_GUID_REGISTRATION {
    const GUID* Guid;
    HANDLE RegHandle;
};

inline constexpr ULONG WNODE_FLAG_TRACED_GUID = 0x20000;

// An event as it is handed over: Size counts this header and the data right behind it. The logger
// fills in thread, process and time.
struct EVENT_TRACE_HEADER {
    USHORT Size;
    USHORT FieldTypeFlags;
    struct {
        UCHAR Type;
        UCHAR Level;
        USHORT Version;
    } Class;
    ULONG ThreadId;
    ULONG ProcessId;
    LARGE_INTEGER TimeStamp;
    GUID Guid;
    ULONG ClientContext;
    ULONG Flags;
};

// These three answer an error code. A provider that is switched on already hears of it during the
// registration. Once UnregisterTraceGuids has returned, the callback isn't called any more.
TESK_PLATFORM ULONG RegisterTraceGuidsA(WMIDPREQUEST callback, void* context, const GUID* provider,
    ULONG classCount, TRACE_GUID_REGISTRATION* classes, const char* resourceFile,
    const char* resourceName, TRACEHANDLE* registration) noexcept;
TESK_PLATFORM ULONG UnregisterTraceGuids(TRACEHANDLE registration) noexcept;
TESK_PLATFORM ULONG TraceEvent(TRACEHANDLE logger, EVENT_TRACE_HEADER* event) noexcept;

// GetTraceLoggerHandle reads the logger's handle out of the buffer that the callback was given.
// That handle tells the level and the flags that the trace controller asked for.
TESK_PLATFORM TRACEHANDLE GetTraceLoggerHandle(const void* buffer) noexcept;
TESK_PLATFORM UCHAR GetTraceEnableLevel(TRACEHANDLE logger) noexcept;
TESK_PLATFORM ULONG GetTraceEnableFlags(TRACEHANDLE logger) noexcept;
