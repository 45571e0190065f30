// Exceptions that a program raises by itself. Nobody in the driver handles any.
#pragma once

#include "platform/types.h"

inline constexpr DWORD STATUS_NOT_IMPLEMENTED = 0xC0000002;
inline constexpr DWORD EXCEPTION_NONCONTINUABLE = 0x1;

TESK_PLATFORM void RaiseException(
    DWORD code, DWORD flags, DWORD argumentCount, const uint64_t* arguments) noexcept;
