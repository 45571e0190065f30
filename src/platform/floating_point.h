// How the system hands a thread the processor's older floating-point unit.
#pragma once

#include "platform/types.h"

// Its control word: round to nearest and trap nothing. Windows lets it calculate with the precision
// of a double, others with all that it has.
#ifdef _WIN32
inline constexpr WORD kThreadX87Control = 0x27F;
#else
inline constexpr WORD kThreadX87Control = 0x37F;
#endif
