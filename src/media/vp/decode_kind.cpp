#include "media/vp/decode_kind.h"

#include "d3d9/resources/resource.h"
#include "media/os/os_resource.h"

namespace Media {

uint32_t GetDecodeKind(const MediaOsResource& surface) {
    return surface.resource ? surface.resource->GetContentTag() : 0;
}

} // namespace Media
