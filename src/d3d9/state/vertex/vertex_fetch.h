// The buffers that the GPU fetches vertices and indices from, and the packet that makes it do so.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/state/vertex/vertex_format.h"

namespace Dovr3D {
class CPublicStateProcessor;
}

namespace D3d {

class D3DRESOURCE;
class LH_D3DCONTEXT;

// The part of the bound buffers that one packet draws.
struct SBatch {
    Dovr3D::EPrimitiveTopology topology;
    uint32_t elementCount;
    uint32_t instanceCount;
    bool isIndexed;
    // The first vertex, or what is added to each index.
    int64_t baseVertex;
};

// Remembers which buffers it has bound, to unbind them and to mark them as read.
class CVertexFetch {
public:
    static constexpr uint32_t kPerVertex = ~0u;

    explicit CVertexFetch(LH_D3DCONTEXT& context);

    // Instance data steps once in `stepRate` instances, and never if that is 0.
    void BindVertexStream(uint32_t stream, D3DRESOURCE& buffer, uint32_t offset, uint32_t stride,
        uint32_t stepRate = kPerVertex);
    void BindIndexStream(D3DRESOURCE& buffer, uint32_t offset, uint32_t indexSize);
    // Unbinds all but these streams, and the indices unless they are needed.
    void KeepOnly(uint32_t streams, bool keepsIndices);

    // False when nothing was drawn.
    bool IssueBatch(const SBatch& batch);

    void MarkBuffersRead() const;
    void UnbindResource(const D3DRESOURCE& resource);

private:
    LH_D3DCONTEXT& context_;
    Dovr3D::CPublicStateProcessor& processor_;
    std::array<const D3DRESOURCE*, kStreamCount> buffers_{};
    uint32_t boundStreams_ = 0;
    const D3DRESOURCE* indexBuffer_ = nullptr;
};

} // namespace D3d
