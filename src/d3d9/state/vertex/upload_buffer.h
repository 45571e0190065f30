// Graphics memory into which vertices or indices are copied that the GPU cannot reach.
#pragma once

#include <cstdint>

#include "platform/d3dddi_types.h"

namespace D3d {

class D3DRESOURCE;
class LH_D3DCONTEXT;

// Data is appended behind earlier data, so nobody waits for the GPU; a full buffer gets fresh
// memory by a discard. The upload buffer owns its resource, which stays mapped.
class CUploadBuffer {
public:
    struct SRequest {
        uint32_t elementSize; // not 0
        uint32_t wanted;
        // The rest of the buffer is used if at least so many elements fit; else the buffer starts
        // anew.
        uint32_t least;
        // Beyond this size the buffer grows only for `least` elements.
        uint32_t sizeLimit;
    };
    struct SPlace {
        uint8_t* data;
        uint32_t offset;
    };

    explicit CUploadBuffer(D3DDDIFORMAT format = D3DDDIFMT_VERTEXDATA) : format_(format) {}

    // Answers how many elements the next Append may take: 0 when there is no memory for `least`.
    // May flush.
    uint32_t MakeRoom(LH_D3DCONTEXT& context, const SRequest& request);
    // Leaves `gap` bytes free behind the data, as far as there are any.
    SPlace Append(uint32_t size, uint32_t gap);
    void FreeResource();

    // Null before room was made for the first time.
    D3DRESOURCE* GetResource() const { return resource_; }

private:
    bool Discard();
    bool Allocate(LH_D3DCONTEXT& context, uint32_t size);
    bool AllocateAtMost(LH_D3DCONTEXT& context, uint32_t size, uint32_t leastSize);

    const D3DDDIFORMAT format_;
    D3DRESOURCE* resource_ = nullptr;
    uint8_t* data_ = nullptr;
    uint32_t size_ = 0;
    uint32_t used_ = 0;
};

} // namespace D3d
