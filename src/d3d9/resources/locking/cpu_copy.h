// The memory in which locks of volumes and of compressed surfaces are served: the application
// expects their rows and slices to follow each other, and the allocation has them otherwise.
#pragma once

#include <cstdint>

#include "d3d9/resources/memory_rows.h"

namespace D3d {

class D3DSUBRESOURCE;

// The copy of one subresource. Only the part that is locked is filled and written back, both of
// which need the subresource's allocation mapped.
class CCpuCopy {
public:
    struct SMapping {
        uint8_t* address;
        uint32_t pitch;
        uint32_t slicePitch;
    };

    CCpuCopy() = default;
    CCpuCopy(const CCpuCopy&) = delete;
    CCpuCopy& operator=(const CCpuCopy&) = delete;
    ~CCpuCopy();

    // Begins a lock of the box, which must lie inside the subresource. The address in the answer is
    // null when memory ran out.
    SMapping Open(
        const D3DSUBRESOURCE& subresource, const D3DDDIBOX& box, bool isRead, bool isWritten);
    // Ends a lock, and writes the region back if any open lock was for writing.
    void Close(const D3DSUBRESOURCE& subresource);
    // Forgets the open locks and what they wrote.
    void Abandon() {
        openCount_ = 0;
        isWritten_ = false;
    }

private:
    enum class EDirection { ToCopy, ToAllocation };
    SRows GetSlice(uint32_t slice) const { return {data_ + uint64_t{slice} * slicePitch_, pitch_}; }
    void Transfer(const D3DSUBRESOURCE& subresource, EDirection direction) const;

    uint8_t* data_ = nullptr;
    uint32_t pitch_ = 0;
    uint32_t slicePitch_ = 0;
    // The box, in texels, that encloses all open locks.
    D3DDDIBOX region_ = {};
    uint32_t openCount_ = 0;
    bool isWritten_ = false;
};

} // namespace D3d
