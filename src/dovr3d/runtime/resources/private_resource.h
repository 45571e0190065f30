// The resources that the hardware layer allocates for itself. Each owns its allocation and can be
// locked. They keep a reference to their device, so they may outlive the members of the context.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/context/host_device.h"
#include "dovr3d/runtime/resources/resource.h"

struct SarqResCreateParams;

namespace Dovr3D {

// The allocation behind a resource of the hardware layer's own, and whether it is mapped.
class COwnAllocation {
public:
    COwnAllocation(IHostDevice& device, CResource& resource)
        : device_(device), resource_(resource) {}
    ~COwnAllocation();
    COwnAllocation(const COwnAllocation&) = delete;
    COwnAllocation& operator=(const COwnAllocation&) = delete;

    // Gives the resource its handle and size. Answers the layout, which is the caller's to free, or
    // null.
    SarqResInfo* Allocate(const SarqResCreateParams& params);
    uint8_t* Lock(uint32_t flags);
    bool Unlock();
    uint8_t* GetCpuPointer() const { return cpuPointer_; }

private:
    IHostDevice& device_;
    CResource& resource_;
    uint8_t* cpuPointer_ = nullptr;
};

template <class Base>
class CDriverOwned : public Base {
public:
    // `flags` are LockFlags. Null when the lock fails. Locks do not nest. A discard may flush the
    // command buffer.
    uint8_t* Lock(uint32_t flags) { return allocation_.Lock(flags); }
    // True also when the resource was not locked.
    bool Unlock() { return allocation_.Unlock(); }
    // Null unless the resource is locked.
    uint8_t* GetCpuPointer() const { return allocation_.GetCpuPointer(); }
    bool IsLocked() const { return GetCpuPointer(); }

protected:
    CDriverOwned(IHostDevice& device, const SResourceDescription& description)
        : Base(description), allocation_(device, *this) {}

    COwnAllocation allocation_;
};

enum class EPrivateBufferKind : uint32_t {
    State = 1,
    // Written by the GPU, read by the processor.
    ReadBack,
    Vertices,
    Indices,
    Constants,
    // Texels on their way to or from a surface.
    Upload,
    Texture,
};

// A buffer of the hardware layer's own. This class, CPrivate2DResource and CJournalResource answer
// kOutOfTransientMemory when they get no allocation.
class CPrivateResource : public CDriverOwned<CBufferResource> {
public:
    static uint32_t Create(IHostDevice& device, EPrivateBufferKind kind, uint32_t size,
        uint32_t usageFlags, CPrivateResource*& out) {
        return CreateObject(out, device, kind, size, usageFlags);
    }
    CPrivateResource(
        IHostDevice& device, EPrivateBufferKind kind, uint32_t byteCount, uint32_t usage)
        : CDriverOwned(device, {.size = byteCount, .usageFlags = usage}), kind_(kind) {}
    uint32_t Initialize();

private:
    const EPrivateBufferKind kind_;
};

enum class EPrivateSurfaceKind : uint32_t {
    HierarchicalDepth = 1,
    SeparateStencil,
    RenderTarget,
    MultisampleControl,
};

struct SPrivateSurfaceDescription {
    // One of the four types of surfaces.
    EResourceType dimension = EResourceType::Surface2D;
    EPrivateSurfaceKind kind = EPrivateSurfaceKind::RenderTarget;
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t sampleCount = 1;
    uint32_t arraySize = 1;
    uint32_t mipLevels = 1;
    uint32_t bitsPerElement = 8;
    uint32_t usageFlags = 0;
    ETileMode tileMode = ETileMode::Linear;
};

// A surface of the hardware layer's own. It owns its layout record too.
class CPrivate2DResource final : public CDriverOwned<CSurface2DResource> {
public:
    static uint32_t Create(IHostDevice& device, const SPrivateSurfaceDescription& description,
        CPrivate2DResource*& out) {
        return CreateObject(out, device, description);
    }
    CPrivate2DResource(IHostDevice& device, const SPrivateSurfaceDescription& description);
    ~CPrivate2DResource() override;
    uint32_t Initialize();

private:
    const SPrivateSurfaceDescription description_;
};

// The buffer that instrumented kernels write their records into.
class CJournalResource final : public CDriverOwned<CStructuredBufferResource> {
public:
    // A description with an allocation handle hands that allocation over; without one an allocation
    // is made.
    static uint32_t Create(
        IHostDevice& device, const SResourceDescription& description, CJournalResource*& out) {
        return CreateObject(out, device, description);
    }
    CJournalResource(IHostDevice& device, const SResourceDescription& description)
        : CDriverOwned(device, description) {}
    uint32_t Initialize();
};

} // namespace Dovr3D
