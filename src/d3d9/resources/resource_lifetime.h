// How resources begin and end, for the runtime's entries and for the driver's own needs.
#pragma once

#include <cstdint>

#include "platform/d3dddi_resources.h"

namespace D3d {

class D3DRESOURCE;
class LH_D3DDEVICE;
class LH_D3DADAPTER;

namespace CreationOptions {
inline constexpr uint32_t kLinear = 0x1;
// Marks a buffer through which texels pass.
inline constexpr uint32_t kStreamBuffer = 0x2;
} // namespace CreationOptions

// Whether the adapter offers the format for this use; `interface` is 9 for Direct3D 9.
HRESULT ValidateCreateResource(
    const LH_D3DADAPTER& adapter, uint32_t interface, const D3DDDIARG_CREATERESOURCE& arguments);

// The driver's own resources have a null hResource. `resource` is null on failure.
HRESULT CreateResourceInternal(LH_D3DDEVICE& device, const D3DDDIARG_CREATERESOURCE& arguments,
    uint32_t options, D3DRESOURCE*& resource);

// Unbinds the resource, submits the batch if that uses it, gives the allocations back and drops the
// creator's reference. Ignores null.
HRESULT DestroyResourceNow(D3DRESOURCE* resource);

} // namespace D3d
