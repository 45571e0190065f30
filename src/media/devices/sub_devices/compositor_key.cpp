#include "media/devices/sub_devices/compositor_key.h"

#ifndef TESK_COMPOSITOR_KEY
#define TESK_COMPOSITOR_KEY ""
#endif

namespace Media {

std::string_view GetCompositorKey() {
    return TESK_COMPOSITOR_KEY;
}

} // namespace Media
