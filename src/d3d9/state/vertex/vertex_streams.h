// Where the application's vertices and indices are.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/state/vertex/vertex_format.h"
#include "platform/d3d_states.h"

namespace D3d {

class D3DRESOURCE;

// A buffer that the GPU reads in place, or memory that must be copied for the GPU: a buffer in
// system memory, or the application's own.
struct SStreamSource {
    static SStreamSource OfResource(D3DRESOURCE* buffer, uint32_t offset, uint32_t stride);
    static SStreamSource OfUserMemory(const void* memory, uint32_t stride);

    bool IsBound() const { return resource || memory; }
    bool IsHardware() const { return resource && !memory; }
    bool IsUserMemory() const { return memory && !resource; }
    // Whether `count` bytes lie inside, at this distance from the stream's offset.
    bool Holds(int64_t distance, uint64_t count) const {
        const int64_t start = offset + distance;
        return start >= 0 && start + count <= size;
    }

    D3DRESOURCE* resource = nullptr;
    const uint8_t* memory = nullptr;
    uint32_t offset = 0;
    uint32_t size = 0;   // of the whole buffer; the application's memory is taken on trust
    uint32_t stride = 0; // for indices, their size
};

// Keeps the streams as they were set and holds no reference to their buffers: a buffer's
// destruction unbinds it. A stream that doesn't exist is ignored.
class CVertexStreams {
public:
    CVertexStreams(bool hasSeveralStreams, bool hasInstancing)
        : count_(hasSeveralStreams ? kStreamCount : 1), hasInstancing_(hasInstancing) {
        frequencies_.fill(1);
    }

    void SetStreamSource(uint32_t stream, D3DRESOURCE* buffer, uint32_t offset, uint32_t stride);
    // Null `vertices` keep the stream as it is.
    void SetStreamSourceUM(uint32_t stream, const void* vertices, uint32_t stride);
    void SetIndices(D3DRESOURCE* buffer, uint32_t indexSize);
    void SetIndicesUM(const void* indices, uint32_t indexSize);
    void SetStreamSourceFrequency(uint32_t stream, uint32_t frequency);
    uint32_t GetStreamSourceFrequency(uint32_t stream) const {
        return stream < count_ ? frequencies_[stream] : 1;
    }
    void UnbindResource(const D3DRESOURCE& resource);

    const SStreamSource& GetStream(uint32_t stream) const { return streams_[stream]; }
    const SStreamSource& GetIndices() const { return indices_; }

    // One bit for each stream.
    uint32_t GetBoundStreams() const { return bound_; }
    uint32_t GetSoftwareStreams() const { return software_; }
    // The streams that a draw reads and that step with its instances. There are none unless the
    // first stream counts instances; a draw without such streams is made once, whatever that count
    // says.
    uint32_t FindInstanceStreams(const CVertexFormat& format, bool isIndexed) const {
        const bool hasInstances = isIndexed && !format.IsPreTransformed() &&
                                  frequencies_[0] & D3DSTREAMSOURCE_INDEXEDDATA;
        return hasInstances ? format.GetUsedStreams() & bound_ & perInstance_ : 0;
    }
    // The number of instances, for a draw that has instance streams.
    uint32_t GetInstanceCount() const { return frequencies_[0] & kCountMask; }
    // How many instances share an element of an instance stream.
    uint32_t GetDivider(uint32_t stream) const { return frequencies_[stream] & kCountMask; }

private:
    static constexpr uint32_t kCountMask = D3DSTREAMSOURCE_INDEXEDDATA - 1;

    void Set(uint32_t stream, const SStreamSource& source);

    uint32_t count_;
    bool hasInstancing_;
    std::array<SStreamSource, kStreamCount> streams_;
    SStreamSource indices_;
    std::array<uint32_t, kStreamCount> frequencies_;
    uint32_t bound_ = 0;
    uint32_t software_ = 0;
    uint32_t perInstance_ = 0;
};

} // namespace D3d
