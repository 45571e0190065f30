// Events, and waits for them that the system carries out on threads of its own.
#pragma once

#include "platform/handles.h"
#include "platform/types.h"

struct SECURITY_ATTRIBUTES;

inline constexpr DWORD INFINITE = 0xFFFFFFFF;
inline constexpr DWORD WT_EXECUTEONLYONCE = 0x8;
// The rights to wait for an event and to set it.
inline constexpr DWORD EVENT_WAIT_AND_MODIFY = 0x1F0002;

using WAITORTIMERCALLBACK = void (*)(void* context, BYTE hasTimedOut);

// Answers null on failure. Only nameless events that reset themselves and begin unsignalled exist
// here: flags must be 0.
TESK_PLATFORM HANDLE CreateEventExA(
    const SECURITY_ATTRIBUTES* security, const char* name, DWORD flags, DWORD access) noexcept;

// Has a thread of the system call back once the event is signalled. Answers null on failure. Only
// waits without a time limit that call back a single time exist here.
TESK_PLATFORM HANDLE RegisterWaitForSingleObjectEx(HANDLE event, WAITORTIMERCALLBACK callback,
    void* context, DWORD milliseconds, DWORD flags) noexcept;
// Waits for a callback that is running, as INVALID_HANDLE_VALUE for `completion` asks.
TESK_PLATFORM BOOL UnregisterWaitEx(HANDLE wait, HANDLE completion) noexcept;
