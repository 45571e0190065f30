// One call that draws, and what its type of primitive means for it.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/state/pipeline_types.h"
#include "platform/d3dddi_state.h"

namespace D3d {

struct SStreamSource;

// How many elements primitives take. Elements are the indices of an indexed draw, else its
// vertices.
struct SPrimitiveShape {
    uint32_t step;    // elements that each further primitive takes
    uint32_t overlap; // elements that it shares with the primitives before
    Dovr3D::EPrimitiveTopology topology;
};

// Null for a type of primitive that doesn't exist.
inline const SPrimitiveShape* FindShape(D3DPRIMITIVETYPE type) {
    using enum Dovr3D::EPrimitiveTopology;
    static constexpr SPrimitiveShape kShapes[] = {{1, 0, PointList}, {2, 0, LineList},
        {1, 1, LineStrip}, {3, 0, TriangleList}, {1, 2, TriangleStrip}, {1, 2, TriangleFan}};
    const uint32_t index = type - D3DPT_POINTLIST;
    return index < std::size(kShapes) ? &kShapes[index] : nullptr;
}

// A shape of the driver's own: rectangles with three corners each. No caller reaches this.
inline constexpr SPrimitiveShape kRectangles = {3, 0, Dovr3D::EPrimitiveTopology::RectangleList};

struct SDraw {
    uint64_t IndexCount() const { return uint64_t{primitiveCount} * shape->step + shape->overlap; }

    D3DPRIMITIVETYPE type;
    uint32_t primitiveCount;
    // The first vertex, or what is added to each index.
    int64_t baseVertex = 0;
    // Moves the first stream only, in bytes.
    int32_t vertexByteOffset = 0;

    const SStreamSource* indices = nullptr;
    uint64_t indexByteOffset = 0;
    // The application's promise about the range of its indices.
    uint32_t minIndex = 0;
    uint32_t vertexCount = 0;

    // Rectangles have a shape of their own, and are cut into batches as a list of triangles is.
    const SPrimitiveShape* shape = FindShape(type);
};

} // namespace D3d
