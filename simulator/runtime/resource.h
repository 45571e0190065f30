// A resource as the runtime knows it.
#pragma once

#include <vector>

#include "platform/d3dddi_resources.h"

namespace sim {

struct SResourceDescription {
    D3DDDIFORMAT format = D3DDDIFMT_A8R8G8B8;
    UINT width = 1;
    UINT height = 1;
    UINT depth = 1;
    UINT levels = 1; // the number of mip levels; 0 for all down to one texel
    UINT flags = 0;  // D3DDDI_RESOURCEFLAGS
    UINT samples = 0;
    D3DDDI_POOL pool = D3DDDIPOOL_VIDEOMEMORY;
    UINT chainLength = 1; // the number of surfaces in a flip chain
    D3DDDI_ROTATION rotation = D3DDDI_ROTATION_IDENTITY;
    UINT display = 0;
};

// The size of a subresource without any padding. A row of a compressed format is a row of blocks;
// the planes of a video format count as further rows.
struct SExtent {
    UINT rowBytes = 0;
    UINT rows = 0;
    UINT slices = 0;

    size_t Size() const { return size_t{rowBytes} * rows * slices; }
};

struct SResource {
    explicit SResource(const SResourceDescription& description);

    SExtent ExtentOf(UINT subresource) const;

    SResourceDescription description;
    HANDLE handle = nullptr; // the driver's handle; the runtime's is the address of this record
    // The levels of a cube follow one another face by face.
    std::vector<D3DDDI_SURFACEINFO> subresources;
    std::vector<std::vector<BYTE>> systemMemory;
};

} // namespace sim
