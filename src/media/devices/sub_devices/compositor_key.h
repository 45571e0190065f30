// The secret that the desktop compositor shares with its clients.
#pragma once

#include <string_view>

namespace Media {

// The key is empty when the driver was built without one; no client is let in then. The source file
// defines nothing else, so that a test can link its own key in its place.
std::string_view GetCompositorKey();

} // namespace Media
