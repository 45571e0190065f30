// A draw whose vertices or indices, or some of them, must be copied for the GPU.
#pragma once

#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "d3d9/state/vertex/draw.h"
#include "d3d9/state/vertex/index_scan.h"
#include "d3d9/state/vertex/upload_buffer.h"
#include "d3d9/state/vertex/vertex_fetch.h"
#include "d3d9/state/vertex/vertex_streams.h"

namespace D3d {

// The buffers and the table that copied draws keep from one to the next.
struct SUploadMemory {
    static constexpr uint32_t kIndexLimit = 1 << 20;

    std::array<CUploadBuffer, kStreamCount> vertices;
    CUploadBuffer indices{D3DDDIFMT_INDEX16};
    // For each vertex, one more than its place in the batch. All zero between batches.
    Ktl::CDynamicArray<uint32_t, CAllocator> remapTable;
    // The buffers that the latest copied draw uses.
    uint32_t busyStreams = 0;
    bool areIndicesBusy = false;
};

// Cuts the draw into batches that fit the upload buffers. For each batch every stream is bound so
// that it begins with the first vertex that the batch reads. Indices that touch only a part of
// their range get the vertices that they name, packed, and new numbers.
class CCopiedDraw {
public:
    // `draw` has a shape, an element count of 32 bits and indices of a size that exists.
    CCopiedDraw(LH_D3DCONTEXT& context, const SDraw& draw, const CVertexFormat& format,
        const CVertexStreams& streams, CVertexFetch& fetch, SUploadMemory& memory);

    // Stops at the first batch that reads outside its sources or finds no memory.
    void Run();

private:
    // The part of the draw that a batch is about to take; preparing it may shorten it.
    struct SPart {
        uint32_t firstElement;
        uint32_t elementCount;
        int64_t baseVertex = 0; // for the packet
        bool isLeftOut = false;
    };

    // Draws from `firstInstance` on. Answers how many instances it has drawn, 0 after a failure.
    uint32_t DrawInstances(uint32_t firstInstance);
    uint32_t PrepareInstanceData(uint32_t firstInstance, uint32_t count);
    bool PrepareConstantData();
    bool PrepareSequential(SPart& part);
    bool PrepareWithIndexBuffer(SPart& part);
    bool PrepareWithCopiedIndices(SPart& part);
    bool RemapIndices(const SIndexRun& run, const SIndexRange& range);
    void CopyIndices(const SIndexRun& run);

    // The elements of the whole primitives among `elementCount`; 0 when there is not one.
    uint32_t RoundDown(uint32_t elementCount) const;
    uint32_t GetLeastCount(uint32_t wanted) const;
    uint32_t MakeVertexRoom(uint32_t wanted, uint32_t least);
    // The range of indices whose vertices must be there.
    SIndexRange GetPromised() const;
    // Shortens the run to the primitives before the first index outside the promised range. If
    // there are none, the part becomes the primitives that this index spoils.
    void EndBeforeStray(SIndexRun& run, SPart& part) const;
    bool HasVertices(int64_t first, uint32_t count) const;
    // How many of the vertices that the draw names are there.
    uint32_t CountVertices(int64_t first, uint32_t named) const;
    // Finds where the element lies, from the stream's offset. False unless `count` elements from
    // there on lie inside.
    bool Locate(uint32_t stream, int64_t element, uint64_t count, int64_t& distance) const;
    uint32_t GetCopiedSize(uint32_t stream, uint32_t count) const;
    uint8_t* AppendAndBind(uint32_t stream, uint32_t size, uint32_t stride, uint32_t stepRate);
    // Copies the elements, for which there is room, or binds them where they are. `replacement` is
    // another element that takes the place of the first.
    bool BindElements(uint32_t stream, int64_t first, uint32_t count, uint32_t stepRate,
        const int64_t* replacement = nullptr);
    bool BindVertices(int64_t first, uint32_t count, const int64_t* replacement = nullptr);

    LH_D3DCONTEXT& context_;
    const SDraw& draw_;
    const SPrimitiveShape& shape_;
    const CVertexFormat& format_;
    const CVertexStreams& streams_;
    CVertexFetch& fetch_;
    SUploadMemory& memory_;

    const uint32_t elementCount_;
    uint32_t instanceCount_ = 1;
    // The streams that the draw reads, one bit each, by what they step with.
    uint32_t perVertex_ = 0;
    uint32_t perInstance_ = 0;
    uint32_t constant_ = 0;
    // The streams of perVertex_ that are copied.
    uint32_t copied_ = 0;
    // Whether an index has named a vertex that the application didn't promise.
    bool hasStrays_ = false;
};

} // namespace D3d
