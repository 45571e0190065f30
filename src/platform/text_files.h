// The C runtime's text files.
#pragma once

#include <cstdio>

#include "platform/types.h"

// The share flag that lets others read and write the file meanwhile.
inline constexpr int _SH_DENYNO = 0x40;

// Opens a text file for writing anew ("w") or at its end ("a"); null when it can't be opened or for
// another mode. A line end becomes CR LF. In mode "a" each flush puts what the buffer holds behind
// what others have written by then. Of two flushes at the very same moment one may be lost.
TESK_PLATFORM std::FILE* _fsopen(const char* path, const char* mode, int shareFlag);
