// The resources that the front end makes for itself.
#pragma once

#include <cstdint>

#include "platform/d3dddi_resources.h"

namespace D3d {

class D3DRESOURCE;
class LH_D3DDEVICE;

// Describes one surface with one level, or a buffer, which is one row of bytes.
struct SOwnResource {
    D3DDDIFORMAT format;
    uint32_t width;
    uint32_t height = 1;
    uint32_t flags = 0; // D3DDDI_RESOURCEFLAGS
    D3DDDI_POOL pool = D3DDDIPOOL_LOCALVIDMEM;
    uint32_t options = 0; // CreationOptions
};

// Null when the resource cannot be made. The caller destroys it with DestroyResourceNow.
D3DRESOURCE* CreateOwnResource(LH_D3DDEVICE& device, const SOwnResource& description);

} // namespace D3d
