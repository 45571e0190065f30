// One surface, mip level, cube face or buffer of a resource: how large it is, where it lies, and
// the views through which the GPU sees it.
#pragma once

#include <cstdint>

#include "d3d9/device/context/clear_memory.h"
#include "d3d9/resources/allocation.h"
#include "d3d9/resources/locking/cpu_copy.h"
#include "d3d9/resources/memory_rows.h"
#include "d3d9/resources/view.h"

namespace D3d {

class D3DRESOURCE;

// Where the GPU finds a part of a surface: an offset to the start of a tile, and a place counted
// from there.
struct SGpuOrigin {
    uint32_t byteOffset = 0;
    uint32_t xBytes = 0;
    uint32_t y = 0;
};

class D3DSUBRESOURCE : public Ktl::CObject<CAllocator> {
public:
    struct SPlace {
        uint32_t mipLevel = 0;
        uint32_t face = 0;
        // The size of this level. A buffer is as wide as it has bytes.
        uint32_t width = 1;
        uint32_t height = 1;
        uint32_t depth = 1;
        // The application's memory, for a surface in system memory.
        uint8_t* systemMemory = nullptr;
        uint32_t systemPitch = 0;
        uint32_t systemSlicePitch = 0;
    };

    void Initialize(D3DRESOURCE& resource, D3DALLOCATION& allocation, const SPlace& place);

    D3DRESOURCE& GetResource() const { return *resource_; }
    D3DALLOCATION& GetAllocation() const { return *allocation_; }
    D3DKMT_HANDLE GetAllocationHandle() const { return allocation_->GetHandle(); }
    // The hardware layer's resource. Null in system memory, as are all views.
    Dovr3D::CSurfaceResource* GetDovr3DResource() const { return allocation_->hardware; }
    const SFormat& GetFormat() const;

    // ---- Geometry

    uint32_t GetMipLevel() const { return place_.mipLevel; }
    // The face in the runtime's order: +X, -X, +Y, -Y, +Z, -Z.
    uint32_t GetCubeFace() const { return place_.face; }
    uint32_t GetWidth() const { return place_.width; }
    uint32_t GetHeight() const { return place_.height; }
    uint32_t GetDepth() const { return place_.depth; }
    RECT GetRectangle() const { return {0, 0, LONG(place_.width), LONG(place_.height)}; }
    // The subresource's rectangle, in which the last block counts whole.
    RECT GetBlockRectangle() const;
    // An empty rectangle may lie inside too; a rectangle that is turned inside out never does. The
    // last block counts whole.
    bool Contains(const RECT& rectangle) const;
    bool Contains(const D3DDDIBOX& box) const;

    // ---- Addresses

    // The address is null unless the subresource is in system memory or locked. While its companion
    // copy holds the lock, address and pitch are the copy's.
    SRows GetRows(uint32_t slice = 0, uint32_t plane = kLumaPlane) const;
    uint8_t* GetAddress() const { return GetRows().address; }
    SGpuOrigin GetGpuOrigin(uint32_t slice = 0, uint32_t plane = kLumaPlane) const;
    // Where in its allocation the GPU finds a buffer now.
    uint32_t GetRingOffset() const { return allocation_->ring.GetGpuOffset(); }
    bool IsMapped() const;
    // The subresource of the companion copy, while that is locked in place of this one.
    D3DSUBRESOURCE* GetMappedCompanion() const;

    // ---- Views, ready for the state processor. They are null when they cannot be made.

    // The view begins with this level. The view of a cube's first subresource sees all faces.
    Dovr3D::CSurfaceState* GetSamplingView();
    // A view that converts from sRGB. It is the sampling view for a format without an sRGB twin.
    Dovr3D::CSurfaceState* GetGammaView();
    Dovr3D::CSurfaceState* GetPlaneView(uint32_t plane);
    // A view like the sampling view in another format; empty when memory ran out.
    CView CreateViewAs(ESurfaceFormat format) const;
    // Make the view of a buffer anew, and answer a result word.
    uint32_t SetVertexBufferViewStride(uint32_t stride);      // No caller reaches this.
    uint32_t SetIndexBufferViewFormat(ESurfaceFormat format); // No caller reaches this.
    void ReleaseViews();

    // ---- Use by the batch that is being written

    void MarkUsed(EGpuUse use) const;
    bool IsBusy(EGpuUse use) const;

    SClearMemory& GetClearMemory() { return clearMemory_; }
    // Called after every write that is no clear.
    void InvalidateClearMemory() { clearMemory_.isCleared = false; }
    CCpuCopy& GetCpuCopy() { return cpuCopy_; }
    // The number of open locks that the companion copy serves.
    uint32_t& GetCompanionLockCount() { return companionLockCount_; }

private:
    CView CreateChromaView(uint32_t plane) const;
    SRows GetSystemRows(uint32_t slice, uint32_t plane) const;

    D3DRESOURCE* resource_ = nullptr;
    D3DALLOCATION* allocation_ = nullptr;
    SPlace place_;
    // The views are made on first use.
    CView views_[kMaxPlaneCount];
    CView gammaView_;
    SClearMemory clearMemory_;
    CCpuCopy cpuCopy_;
    uint32_t companionLockCount_ = 0;
};

} // namespace D3d
