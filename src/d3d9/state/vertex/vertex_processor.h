// Everything between the application's vertex data and a primitive packet.
#pragma once

#include "containers/allocator.h"
#include "containers/object.h"
#include "d3d9/state/vertex/copied_draw.h"
#include "d3d9/state/vertex/shader_binding.h"

namespace D3d {

// Owns the vertex streams, the declaration in force and the buffers that vertices are copied into,
// and leads each draw through its steps. A draw that cannot be made is dropped; the runtime is not
// told.
class CVorn4VertexProcessor : public Ktl::CObject<CAllocator> {
public:
    explicit CVorn4VertexProcessor(LH_D3DCONTEXT& context);
    // Called before the processor is deleted, while the context's other members stand.
    void ReleaseBuffers();
    // Gives back the upload buffers that the present draw doesn't use. Called when memory is short.
    void OptimizeBuffers();

    CShaderBinding& GetShaderBinding() { return shaders_; }
    CVertexStreams& GetStreams() { return streams_; }

    void Draw(const SDraw& draw);
    // Draws a fan that the runtime has clipped: as a wireframe it shows only the edges whose bits
    // are set.
    void DrawClippedTriangleFan(const SDraw& fan, uint32_t edgeFlags);
    // Draws a fan that the runtime has clipped from packed vertices that come with the call; the
    // streams stay as they were set. No caller reaches this.
    void DrawImmTriangleFan(
        const void* vertices, uint32_t vertexCount, uint32_t primitiveCount, uint32_t edgeFlags);
    // Draws one of the driver's own shapes: element n of the declaration is input n.
    void DrawRectangles(const SDraw& draw); // No caller reaches this.

    // Marks the buffers that the last draw has read.
    void MarkBuffersRead() const { fetch_.MarkBuffersRead(); }
    // Called when the resource is about to go.
    void UnbindResource(const D3DRESOURCE& resource);

private:
    bool IsDrawable(const SDraw& draw) const;
    bool PrepareState(const SDraw& draw);
    void ProcessPrimitives(const SDraw& draw);
    // False when the indices must be copied, and there is no room for all of them at once.
    bool DrawFromBuffers(const SDraw& draw, uint32_t streams);
    bool CopyAndBindIndices(const SDraw& draw);
    void DrawWidePoints(const SDraw& draw);

    LH_D3DCONTEXT& context_;
    CShaderBinding shaders_;
    CVertexStreams streams_;
    CVertexFetch fetch_;
    SUploadMemory uploads_;
};

} // namespace D3d
