// A resource describes one allocation of graphics memory: its handle, its size and layout, and how
// it may be bound. Views point to it, the resource manager lists it in a batch and stamps it, the
// state processors encode it; all of them read and write its fields.
//
// It owns neither the allocation nor the layout record: they stay with whoever made the resource.
// The resources that allocate for themselves are in private_resource.h.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/base/result.h"
#include "dovr3d/runtime/resources/surface_format.h"

struct SarqResInfo;

namespace Dovr3D {

class CBufferState;
struct SAuxiliaryRecord;
struct SDepthLevelRecord;

// The kinds of resources, and of views on them. RawBuffer and StructuredBuffer are kinds of views
// only.
enum class EResourceType : uint32_t {
    Surface1D = 1,
    Surface2D,
    Surface3D,
    Cube,
    ConstantBuffer,
    IndexBuffer,
    VertexBuffer,
    // A target of stream output with its counters. Direct3D 9 has none.
    StreamOutputBuffer,
    Buffer,
    RawBuffer,
    StructuredBuffer,
};

enum class ETileMode : uint32_t { Linear, X, Y };

enum class EAccess : uint32_t { Read, Write };

// The roles in which a resource may be bound, and those in which it is.
namespace ResourceUsage {
// Textures and constant buffers have one bit for each shader stage that reads them.
inline constexpr uint32_t kShaderRead = 0x3F;
inline constexpr uint32_t kConstantBuffer = 0xFC0;
inline constexpr uint32_t kRenderTarget = 0x1000;
inline constexpr uint32_t kDepthBuffer = 0x2000;
inline constexpr uint32_t kVertexBuffer = 0x4000;
inline constexpr uint32_t kIndexBuffer = 0x8000;
// The GPU writes the resource for the processor to read.
inline constexpr uint32_t kReadBack = 0x10000;
inline constexpr uint32_t kStreamOutput = 0x20000;
inline constexpr uint32_t kComputeWrite = 0x40000;
inline constexpr uint32_t kPixelWrite = 0x80000;
inline constexpr uint32_t kDisplayable = 0x100000;
inline constexpr uint32_t kInstrumentationWrite = 0x200000;
} // namespace ResourceUsage

// How the resource was bound last.
enum class EBindingKind : uint32_t { None, Read, Rendered, ShaderWritten };

// Records that other layers hang on a resource, and free again.
struct SResourceAttachments {
    SarqResInfo* layout = nullptr;
    // An array with a record for each mip level.
    SDepthLevelRecord* depthLevels = nullptr;
    CBufferState* counterStorage = nullptr;
    SAuxiliaryRecord* auxiliary = nullptr;
};

// What a resource is made from. A class reads the fields that it has.
struct SResourceDescription {
    uint64_t gpuAddress = 0;
    uint32_t allocationHandle = 0;
    uint32_t pitch = 0;
    uint32_t size = 0;
    ETileMode tileMode = ETileMode::Linear;
    bool mipsLieRight = false;
    uint32_t width = 0;
    uint32_t height = 1;
    uint32_t mipLevels = 1;
    // The number of slices; for a volume, its depth.
    uint32_t arraySize = 1;
    uint32_t sampleCount = 1;
    uint32_t multisampleLayout = 0;
    // Bytes from one element of a structured buffer to the next.
    uint32_t stride = 0;
    uint32_t usageFlags = 0;
};

class CResource : public Ktl::CObject<CAllocator> {
public:
    ~CResource() override;
    CResource& operator=(const CResource&) = delete;
    uint32_t Initialize() { return kSuccess; }

    bool IsAlias() const { return parent != this; }
    // Whether the resource is a CSurface2DResource, as volumes and cubes are too.
    bool HasRows() const { return type >= EResourceType::Surface2D && type <= EResourceType::Cube; }

    // An alias that has no record of its own answers that of its source.
    SarqResInfo* GetLayout() const { return Find(&SResourceAttachments::layout); }
    SDepthLevelRecord* GetDepthLevels() const { return Find(&SResourceAttachments::depthLevels); }
    CBufferState* GetCounterStorage() const { return Find(&SResourceAttachments::counterStorage); }
    SAuxiliaryRecord* GetAuxiliary() const { return Find(&SResourceAttachments::auxiliary); }

    uint64_t GetLastUse(EAccess access) const { return lastUse[static_cast<uint32_t>(access)]; }
    void SetLastUse(EAccess access, uint64_t sequence) {
        lastUse[static_cast<uint32_t>(access)] = sequence;
    }

    // The resource has other memory from now on: wherever it is bound, its state must be sent
    // again.
    void ReplaceAllocation(uint32_t handle) {
        if (handle != allocationHandle)
            dirtyMask |= rebindMask;
        allocationHandle = handle;
    }

    const EResourceType type;
    uint32_t usageFlags;
    // The resource itself, or the one that it is an alias of and holds a reference to.
    CResource* parent = this;

    EBindingKind bindingKind = EBindingKind::None;
    // Bits of ResourceUsage: the roles in which the resource's state must be written again, and all
    // in which it is bound.
    uint32_t dirtyMask = 0;
    uint32_t rebindMask = 0;

    // 0 where commands name memory by its allocation, and the kernel-mode driver puts in the
    // address.
    uint64_t gpuAddress;
    uint32_t allocationHandle;
    // The handle's place in the batch's allocation table, unless that place holds another handle by
    // now.
    uint32_t allocationIndex = 0;
    // In bytes. When the allocation holds several copies, up to the end of the one that the GPU
    // reads.
    uint32_t size;
    // The sequence numbers of the last batches that read and that wrote the resource, by EAccess.
    uint64_t lastUse[2] = {};
    // The low half of the sequence number of the last submission that stamped it. No caller reaches
    // this but to set it.
    uint32_t submitStamp = 0;
    // The next on the resource manager's list of retired resources, which ends with itself.
    CResource* nextRetired = nullptr;
    SResourceAttachments attachments;
    ETileMode tileMode;

protected:
    CResource(EResourceType resourceType, const SResourceDescription& description);
    void BecomeAliasOf(CResource& source);
    // What an alias of this resource takes over.
    virtual SResourceDescription Describe() const;

    template <class T>
    static uint32_t CreateAliasOf(T& source, T*& out) {
        const uint32_t result = CreateObject(out, static_cast<CResource&>(source).Describe());
        if (out)
            out->BecomeAliasOf(source);
        return result;
    }

private:
    template <class T>
    T* Find(T* SResourceAttachments::*record) const {
        return attachments.*record || !IsAlias() ? attachments.*record : parent->Find(record);
    }
};

class CSurfaceResource : public CResource {
public:
    // The pitch in bytes and the width in elements. For a buffer, both are its size.
    uint32_t pitch;
    uint32_t width;

protected:
    CSurfaceResource(EResourceType resourceType, const SResourceDescription& description)
        : CResource(resourceType, description), pitch(description.pitch), width(description.width) {
    }
    SResourceDescription Describe() const override;
};

// The two factories that every class of resource has.
#define DOVR3D_RESOURCE_FACTORIES(Class)                                           \
    static uint32_t Create(const SResourceDescription& description, Class*& out) { \
        return CreateObject(out, description);                                     \
    }                                                                              \
    static uint32_t CreateAlias(Class& source, Class*& out) {                      \
        return CreateAliasOf(source, out);                                         \
    }

class CSurface1DResource : public CSurfaceResource {
public:
    DOVR3D_RESOURCE_FACTORIES(CSurface1DResource)
    explicit CSurface1DResource(const SResourceDescription& description,
        EResourceType resourceType = EResourceType::Surface1D)
        : CSurfaceResource(resourceType, description), mipLevels(description.mipLevels),
          arraySize(description.arraySize) {}

    uint32_t mipLevels;
    // The number of slices; for a volume, its depth.
    uint32_t arraySize;
    float minLod = 0;

protected:
    SResourceDescription Describe() const override;
};

class CSurface2DResource : public CSurface1DResource {
public:
    DOVR3D_RESOURCE_FACTORIES(CSurface2DResource)
    explicit CSurface2DResource(const SResourceDescription& description,
        EResourceType resourceType = EResourceType::Surface2D);
    ~CSurface2DResource() override;

    uint32_t height;
    // The smaller levels lie to the right of level 0, not below it.
    bool mipsLieRight;
    uint32_t sampleCount;
    uint32_t multisampleLayout;
    // The samples lie at the centre of their pixel.
    bool hasCenterPattern = false;
    // The surface gets no auxiliary surface of its own. No caller reaches this: what is seen as
    // blocks of a fast clear has that of the target.
    bool noAuxiliarySurface = false;

protected:
    SResourceDescription Describe() const override;
};

class CSurface3DResource final : public CSurface2DResource {
public:
    DOVR3D_RESOURCE_FACTORIES(CSurface3DResource)
    explicit CSurface3DResource(const SResourceDescription& description)
        : CSurface2DResource(description, EResourceType::Surface3D) {}
};

class CSurfaceCubeResource final : public CSurface2DResource {
public:
    DOVR3D_RESOURCE_FACTORIES(CSurfaceCubeResource)
    explicit CSurfaceCubeResource(const SResourceDescription& description)
        : CSurface2DResource(description, EResourceType::Cube) {}
};

// Of the description, a buffer uses address, handle, size and usage alone.
class CBufferResource : public CSurfaceResource {
public:
    DOVR3D_RESOURCE_FACTORIES(CBufferResource)
    explicit CBufferResource(const SResourceDescription& description,
        EResourceType resourceType = EResourceType::Buffer);

    // Where stream output left off in the buffer.
    struct {
        uint32_t offset = 0;
        uint32_t stride = 0;
        bool isFilled = false;
        bool isCounterWritten = false;
    } streamOutput;
};

class CIndexBufferResource final : public CBufferResource {
public:
    DOVR3D_RESOURCE_FACTORIES(CIndexBufferResource)
    explicit CIndexBufferResource(const SResourceDescription& description)
        : CBufferResource(description, EResourceType::IndexBuffer) {}
};

class CVertexBufferResource final : public CBufferResource {
public:
    DOVR3D_RESOURCE_FACTORIES(CVertexBufferResource)
    explicit CVertexBufferResource(const SResourceDescription& description)
        : CBufferResource(description, EResourceType::VertexBuffer) {}
};

class CConstantBufferResource final : public CBufferResource {
public:
    DOVR3D_RESOURCE_FACTORIES(CConstantBufferResource)
    explicit CConstantBufferResource(const SResourceDescription& description)
        : CBufferResource(description, EResourceType::ConstantBuffer) {}
};

class CStructuredBufferResource : public CBufferResource {
public:
    DOVR3D_RESOURCE_FACTORIES(CStructuredBufferResource)
    explicit CStructuredBufferResource(const SResourceDescription& description)
        : CBufferResource(description), stride(description.stride) {}

    uint32_t stride;

protected:
    SResourceDescription Describe() const override;
};

#undef DOVR3D_RESOURCE_FACTORIES

// Lets `held` refer to `object`, which may be null: it takes a reference and drops the one it had.
template <class T, class U>
void SetReference(T*& held, U object) {
    T* const next = object;
    if (held == next)
        return;
    if (next)
        next->IncRefCount();
    SafeRelease(held);
    held = next;
}

} // namespace Dovr3D
