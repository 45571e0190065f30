// Narrow text in the system's code page and wide text.
#pragma once

#include "platform/types.h"

inline constexpr UINT CP_ACP = 0;

// Whether the byte begins a character of two bytes.
TESK_PLATFORM BOOL IsDBCSLeadByte(BYTE byte) noexcept;

// Converts `length` bytes, or with −1 the text with its terminator. Answers the number of wide
// characters; with a capacity of 0 it writes nothing and answers how many are needed.
TESK_PLATFORM int MultiByteToWideChar(UINT codePage, DWORD flags, const char* text, int length,
    char16_t* wideText, int capacity) noexcept;
