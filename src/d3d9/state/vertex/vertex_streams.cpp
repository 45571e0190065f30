/*
 * Keeps the application's vertex and index sources and sorts them by who can read them. Each
 * setter turns its input into an SStreamSource, and Set stores it and updates the masks bound_ and
 * software_, which draws consult instead of looking at every stream. A source with a memory
 * pointer is read by the processor; one with a resource alone is left to the GPU.
 */
#include "d3d9/state/vertex/vertex_streams.h"

#include <algorithm>

#include "d3d9/resources/resource.h"
#include "services/each_bit.h"

namespace D3d {
namespace {

void SetBit(uint32_t& mask, uint32_t bit, bool isSet) {
    mask = (mask & ~(1u << bit)) | uint32_t{isSet} << bit;
}

} // namespace

// Answers an empty source, which unbinds the stream, for null, for a resource that is no buffer,
// and for system memory without an address.
SStreamSource SStreamSource::OfResource(D3DRESOURCE* buffer, uint32_t offset, uint32_t stride) {
    if (!buffer || !buffer->IsBuffer())
        return {};
    const D3DSUBRESOURCE& bytes = buffer->GetFirstSubresource();
    if (!buffer->IsInSystemMemory())
        return {buffer, nullptr, offset, bytes.GetWidth(), stride};
    if (!bytes.GetAddress())
        return {};
    return {buffer, bytes.GetAddress(), offset, bytes.GetWidth(), stride};
}

// The caller gives no length, so the size is the largest possible and range checks don't know the
// real end.
SStreamSource SStreamSource::OfUserMemory(const void* memory, uint32_t stride) {
    return {nullptr, static_cast<const uint8_t*>(memory), 0, UINT32_MAX, stride};
}

// Changes to a stream must come through here, or the masks no longer match streams_. The stream's
// frequency stays as it was.
void CVertexStreams::Set(uint32_t stream, const SStreamSource& source) {
    if (stream >= count_)
        return;
    streams_[stream] = source;
    SetBit(bound_, stream, source.IsBound());
    SetBit(software_, stream, source.memory);
}

void CVertexStreams::SetStreamSource(
    uint32_t stream, D3DRESOURCE* buffer, uint32_t offset, uint32_t stride) {
    Set(stream, SStreamSource::OfResource(buffer, offset, stride));
}

// Null leaves the stream as it is, whereas a null buffer in SetStreamSource unbinds it.
void CVertexStreams::SetStreamSourceUM(uint32_t stream, const void* vertices, uint32_t stride) {
    if (vertices)
        Set(stream, SStreamSource::OfUserMemory(vertices, stride));
}

void CVertexStreams::SetIndices(D3DRESOURCE* buffer, uint32_t indexSize) {
    indices_ = SStreamSource::OfResource(buffer, 0, indexSize);
}

void CVertexStreams::SetIndicesUM(const void* indices, uint32_t indexSize) {
    indices_ = SStreamSource::OfUserMemory(indices, indexSize);
}

void CVertexStreams::SetStreamSourceFrequency(uint32_t stream, uint32_t frequency) {
    if (stream >= count_ || !hasInstancing_)
        return;
    // A count of 0 becomes 1. If both flags are set, the indexed one wins; with neither, the count
    // is dropped, so a plain 5 is stored as 1.
    const uint32_t count = std::max(frequency & kCountMask, 1u);
    if (frequency & D3DSTREAMSOURCE_INDEXEDDATA)
        frequencies_[stream] = D3DSTREAMSOURCE_INDEXEDDATA | count;
    else if (frequency & D3DSTREAMSOURCE_INSTANCEDATA)
        frequencies_[stream] = D3DSTREAMSOURCE_INSTANCEDATA | count;
    else
        frequencies_[stream] = 1;
    SetBit(perInstance_, stream, frequencies_[stream] & D3DSTREAMSOURCE_INSTANCEDATA);
}

// The same buffer may be bound to several streams and as indices, so the search doesn't stop at
// the first match.
void CVertexStreams::UnbindResource(const D3DRESOURCE& resource) {
    for (const uint32_t stream : CEachBit(bound_)) {
        if (streams_[stream].resource == &resource)
            Set(stream, {});
    }
    if (indices_.resource == &resource)
        indices_ = {};
}

} // namespace D3d
