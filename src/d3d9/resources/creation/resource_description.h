// How a resource of the runtime is described to the memory manager, and to the hardware layer once
// it is laid out.
#pragma once

#include <cstdint>

#include "platform/d3dddi_resources.h"
#include "surface_layout/resource_info.h"

struct SAdapterInfo;

namespace Dovr3D {
struct SResourceDescription;
}

namespace D3d {

// `options` are CreationOptions. `arguments` has at least one surface.
SarqResCreateParams DescribeAllocation(const SAdapterInfo& adapter,
    const D3DDDIARG_CREATERESOURCE& arguments, uint32_t mipCount, uint32_t options);

Dovr3D::SResourceDescription DescribeForHardware(
    const SarqResInfo& layout, D3DKMT_HANDLE allocation, uint32_t multisampleType);

} // namespace D3d
