// How the system hands a thread the processor's older floating-point unit.
#pragma once

#include "platform/types.h"

// The control word of that unit in a new thread: round to nearest and trap nothing. Windows lets
// the unit calculate with the precision of a double, other systems with all that it has.
#ifdef _WIN32
inline constexpr WORD kThreadX87Control = 0x27F;
#else
inline constexpr WORD kThreadX87Control = 0x37F;
#endif
