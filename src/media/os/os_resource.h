// The surfaces and buffers of the media side.
//
// A MediaOsResource only designates one, the application's or the driver's own, and may be copied.
// A MediaOsSurface adds what the GPU must be told of it. A COwnedSurface makes one and destroys it.
#pragma once

#include <cstdint>
#include <span>

#include "d3d9/device/device.h"
#include "media/os/media_format.h"
#include "platform/d3dddi_resources.h"

namespace D3d {
class D3DSUBRESOURCE;
}

namespace Media {

class CMediaDevice;

struct MediaOsResource {
    // Answers a resource that is not live for a null handle or a subresource that doesn't exist.
    static MediaOsResource FromHandle(CMediaDevice& device, HANDLE resource, uint32_t subresource);

    bool IsLive() const { return resource || allocation; }
    // GetInfo and GetSubresource answer null for a bare allocation; GetInfo also for a resource in
    // system memory.
    const SarqResInfo* GetInfo() const;
    D3d::D3DSUBRESOURCE* GetSubresource() const;
    // 0 when the resource is not live or lies in the application's memory.
    D3DKMT_HANDLE GetAllocationHandle() const;
    uint32_t GetSize() const;
    // A count that grows with each write that the driver knows of. 0 for a bare allocation.
    uint32_t GetWriteCount() const;

    bool operator==(const MediaOsResource&) const = default;

    CMediaDevice* device = nullptr;
    // Either these name a Direct3D resource,
    D3d::D3DRESOURCE* resource = nullptr;
    uint32_t subresource = 0;
    // or these a bare allocation.
    D3DKMT_HANDLE allocation = 0;
    uint32_t allocationSize = 0;
};

enum class ETiling : uint32_t { Linear, X, Y };

// Where the GPU finds a plane: `offset` leads to the start of a tile, x and y to the place in it.
struct SPlaneOffset {
    bool IsInsideTile() const { return x || y; }

    uint32_t offset = 0;
    uint32_t x = 0; // in bytes
    uint32_t y = 0;
};

// A subresource and its place in its allocation: that of its level, face and planes.
struct MediaOsSurface : MediaOsResource {
    // Answers a surface that is not live for what is no surface in video memory. `frame` is 1 or 2
    // for a view of a stereo pair.
    static MediaOsSurface FromHandle(
        CMediaDevice& device, HANDLE resource, uint32_t subresource, uint32_t frame = 0);

    // Points the planes to an element of an array.
    void SelectSlice(uint32_t slice, uint32_t frame = 0);
    // How far a plane begins behind the first one: in rows, and in bytes of that row.
    struct SDistance {
        uint32_t row = 0;
        uint32_t byte = 0;
    };
    SDistance GetDistance(const SPlaneOffset& plane) const;
    uint32_t GetRow(const SPlaneOffset& plane) const { return GetDistance(plane).row; }

    EMediaFormat format = EMediaFormat::Invalid;
    uint32_t width = 0; // in pixels; of a buffer, in bytes
    uint32_t height = 0;
    uint32_t depth = 1;
    uint32_t pitch = 0;
    ETiling tiling = ETiling::Linear;
    bool isOverlay = false;
    bool isFlipChain = false;
    SPlaneOffset yPlane{};
    SPlaneOffset uPlane{};
    SPlaneOffset vPlane{};
};

// A surface that its holder has made. Each creation first destroys the old surface; after a
// failure, E_FAIL, there is none.
class COwnedSurface : public MediaOsSurface {
public:
    COwnedSurface() = default;
    COwnedSurface(COwnedSurface&& other) noexcept;
    COwnedSurface& operator=(COwnedSurface other) noexcept;
    ~COwnedSurface() { Destroy(); }

    HRESULT CreateBuffer(CMediaDevice& device, uint32_t size);
    // Makes a buffer that a codec engine uses. `placement` and `alignment` add to its SarqPlacement
    // and SarqAlignmentRequest bits.
    HRESULT CreateCodecBuffer(
        CMediaDevice& device, uint32_t size, uint32_t placement = 0, uint32_t alignment = 0);
    // `flags` are D3DDDI_RESOURCEFLAGS. For the two buffer formats `width` is the size in bytes.
    HRESULT Create(CMediaDevice& device, EMediaFormat format, uint32_t width, uint32_t height,
        uint32_t flags = 0);
    // Creates the surface only if this isn't one of the same format and size already.
    HRESULT Reallocate(CMediaDevice& device, EMediaFormat format, uint32_t width, uint32_t height,
        uint32_t flags = 0, bool* isNew = nullptr);
    // Makes a volume of 32-bit RGB with at least two slices.
    HRESULT CreateVolume(
        CMediaDevice& device, EMediaFormat format, uint32_t width, uint32_t height, uint32_t depth);
    // Makes a linear surface in the caller's memory, which has the size that GetSurfacePitchAndSize
    // tells.
    HRESULT CreateOver(
        CMediaDevice& device, EMediaFormat format, uint32_t width, uint32_t height, void* memory);
    void Destroy();

private:
    HRESULT CreateResource(
        CMediaDevice& device, EMediaFormat format, const D3DDDI_SURFACEINFO& size, uint32_t flags);
};

// The pitch and size of a linear surface; E_FAIL for a format that can't lie in the caller's
// memory.
HRESULT GetSurfacePitchAndSize(
    EMediaFormat format, uint32_t width, uint32_t height, uint32_t& pitch, uint32_t& size);

// Maps a resource while the lock lives, tiled surfaces as linear ones. The lock is empty when that
// fails. The flags are D3d::kLockReadOnly and its like; 0 is for reading and writing.
class CResourceLock {
public:
    CResourceLock() = default;
    CResourceLock(const MediaOsResource& resource, uint32_t flags);
    CResourceLock(CResourceLock&& other) noexcept;
    CResourceLock& operator=(CResourceLock other) noexcept;
    ~CResourceLock();

    explicit operator bool() const { return bytes_.data(); }
    std::span<uint8_t> GetBytes() const { return bytes_; }

private:
    CMediaDevice* device_ = nullptr;
    D3DKMT_HANDLE allocation_ = 0;
    std::span<uint8_t> bytes_;
};

// MediaOs_FillResource and the functions below it answer E_FAIL when the resource can't be locked
// or is too small.
HRESULT MediaOs_FillResource(const MediaOsResource& resource, uint32_t size, uint8_t value);
// Waits until the GPU is done with the resource.
HRESULT MediaOs_TouchResource(const MediaOsResource& resource);
// MediaOs_ReadResource and MediaOs_WriteResource copy between a surface and rows without padding.
HRESULT MediaOs_ReadResource(
    const MediaOsSurface& surface, uint32_t bitsPerPixel, std::span<uint8_t> destination);
HRESULT MediaOs_WriteResource(
    const MediaOsSurface& surface, uint32_t bitsPerPixel, std::span<const uint8_t> source);

} // namespace Media
