#include "d3d9/device/context/own_resources.h"

#include "d3d9/resources/resource_lifetime.h"

namespace D3d {

D3DRESOURCE* CreateOwnResource(LH_D3DDEVICE& device, const SOwnResource& description) {
    const D3DDDI_SURFACEINFO surface = {description.width, description.height, 1, nullptr, 0, 0};
    D3DDDIARG_CREATERESOURCE arguments{};
    arguments.Format = description.format;
    arguments.Pool = description.pool;
    arguments.pSurfList = &surface;
    arguments.SurfCount = arguments.MipLevels = 1;
    arguments.Flags.Value = description.flags;
    arguments.Rotation = D3DDDI_ROTATION_IDENTITY;
    D3DRESOURCE* resource = nullptr;
    CreateResourceInternal(device, arguments, description.options, resource);
    return resource;
}

} // namespace D3d
