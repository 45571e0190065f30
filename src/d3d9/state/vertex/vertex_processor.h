// Everything between the application's vertex data and a primitive packet.
#pragma once

#include "containers/allocator.h"
#include "containers/object.h"

namespace D3d {

class D3DRESOURCE;

class CVorn4VertexProcessor : public Ktl::CObject<CAllocator> {
public:
    // Marks the buffers that the last draw has read.
    void MarkBuffersRead() const;
    // The resource is about to go.
    void UnbindResource(const D3DRESOURCE& resource);
};

} // namespace D3d
