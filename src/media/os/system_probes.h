// What the media side asks about the system that it runs on.
#pragma once

#include "platform/types.h"

namespace Media {

// MediaOs_IsWindows7OrLater and MediaOs_IsWindows8OrLater are false when the system's version can't
// be learnt.
bool MediaOs_IsWindows7OrLater();
bool MediaOs_IsWindows8OrLater(); // No caller reaches this.

// Asks the desktop compositor's library if it is loaded; otherwise S_OK, and `isEnabled` stays.
HRESULT MediaOs_IsCompositionEnabled(BOOL& isEnabled); // No caller reaches this.

} // namespace Media
