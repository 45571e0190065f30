/*
 * Creates and maps the allocations behind the hardware layer's own buffers and surfaces. Each kind
 * is translated into SarqResCreateParams, from which COwnAllocation::Allocate gets a layout record
 * and then an allocation from the device; the handle and size go into the resource. Buffers drop
 * the layout at once, while a surface keeps it until its destructor. Lock and Unlock track a
 * single mapping per allocation.
 */
#include "dovr3d/runtime/resources/private_resource.h"

#include "surface_layout/resource_info_accessors.h"

namespace Dovr3D {

namespace {

uint32_t GetUsageOf(EPrivateBufferKind kind) {
    switch (kind) {
    case EPrivateBufferKind::State:
        return SarqUsage::kStateBuffer;
    case EPrivateBufferKind::ReadBack:
        return SarqUsage::kQueryBuffer;
    case EPrivateBufferKind::Vertices:
        return SarqUsage::kVertexBuffer;
    case EPrivateBufferKind::Indices:
        return SarqUsage::kIndexBuffer;
    case EPrivateBufferKind::Constants:
        return SarqUsage::kConstantBuffer;
    case EPrivateBufferKind::Upload:
        return SarqUsage::kStreamBuffer;
    case EPrivateBufferKind::Texture:
        return SarqUsage::kTexture;
    }
    return 0;
}

uint32_t GetUsageOf(EPrivateSurfaceKind kind) {
    switch (kind) {
    case EPrivateSurfaceKind::HierarchicalDepth:
        return SarqUsage::kHierarchicalDepth;
    case EPrivateSurfaceKind::SeparateStencil:
        return SarqUsage::kSeparateStencil;
    case EPrivateSurfaceKind::RenderTarget:
        return SarqUsage::kTexture | SarqUsage::kRenderTarget;
    case EPrivateSurfaceKind::MultisampleControl:
        return SarqUsage::kMultisampleControl;
    }
    return 0;
}

uint32_t AllocateBuffer(COwnAllocation& allocation, EPrivateBufferKind kind, uint32_t size) {
    SarqResCreateParams params = {};
    params.type = kind == EPrivateBufferKind::Upload ? SarqType::LinearBlock : SarqType::Buffer;
    params.format = SarqFormat::kPlain8;
    params.flags.placement = SarqPlacement::kLinear | SarqPlacement::kAperture;
    // The processor reads these buffers, and reads from uncached memory are slow.
    if (kind == EPrivateBufferKind::ReadBack)
        params.flags.placement |= SarqPlacement::kCpuCached;
    params.flags.usage = GetUsageOf(kind);
    params.width = size;
    params.height = params.depth = params.arraySize = 1;

    SarqResInfo* layout = allocation.Allocate(params);
    // A buffer needs no layout later on; after this the pointer only tells whether the allocation
    // succeeded.
    SarqResFree(layout);
    return layout ? kSuccess : kOutOfTransientMemory;
}

// The memory manager sizes hierarchical depth and stencil by rules of its own.
uint32_t GetLayoutFormat(const SPrivateSurfaceDescription& surface) {
    const bool hasTexels = surface.kind == EPrivateSurfaceKind::RenderTarget ||
                           surface.kind == EPrivateSurfaceKind::MultisampleControl;
    return hasTexels ? SarqFormat::GetPlain(surface.bitsPerElement) : SarqFormat::kPlain8;
}

SarqResCreateParams DescribeLayout(const SPrivateSurfaceDescription& surface) {
    const bool isVolume = surface.dimension == EResourceType::Surface3D;
    SarqResCreateParams params = {};
    params.type = isVolume                                        ? SarqType::Volume
                  : surface.dimension == EResourceType::Surface1D ? SarqType::Texture1D
                                                                  : SarqType::Texture2D;
    params.format = GetLayoutFormat(surface);
    params.flags.placement = surface.tileMode == ETileMode::X   ? SarqPlacement::kTileX
                             : surface.tileMode == ETileMode::Y ? SarqPlacement::kTileY
                                                                : SarqPlacement::kLinear;
    params.flags.usage = GetUsageOf(surface.kind);
    params.samplePattern = surface.sampleCount > 1;
    // The hardware has no layout of two samples.
    params.samples = surface.sampleCount == 2 ? 4 : surface.sampleCount;
    params.width = surface.width;
    params.height = surface.height;
    // A volume passes its depth in arraySize: 16 becomes depth 16 with an array of 1, but for
    // other surfaces depth 1 with an array of 16.
    params.depth = isVolume ? surface.arraySize : 1;
    params.arraySize = isVolume ? 1 : surface.arraySize;
    // The index of the last level: 5 levels give 4. mipLevels must be at least 1, as 0 would wrap
    // round.
    params.maxLod = surface.mipLevels - 1;
    return params;
}

} // namespace

COwnAllocation::~COwnAllocation() {
    // Unlocking needs the handle, so it comes before the release. The handle can still be read
    // here, because allocation_ is destroyed before the base class that holds it.
    Unlock();
    if (resource_.allocationHandle)
        device_.ReleaseAllocation(resource_.allocationHandle);
}

SarqResInfo* COwnAllocation::Allocate(const SarqResCreateParams& params) {
    SarqResInfo* layout = SarqResCreate(&params);
    if (!layout)
        return nullptr;
    resource_.allocationHandle = device_.CreateAllocation(layout);
    // If the layout fails after the allocation was made, the handle stays in the resource and the
    // destructor releases it.
    if (!resource_.allocationHandle || !SarqResEnsureLayout(layout)) {
        SarqResFree(layout);
        return nullptr;
    }
    resource_.size = SarqResGetSize(layout);
    return layout;
}

uint8_t* COwnAllocation::Lock(uint32_t flags) {
    const bool discards = flags & LockFlags::kDiscard;
    // A mapped allocation answers its present pointer whatever the other flags are; a discard goes
    // back to the device each time.
    if (cpuPointer_ && !discards)
        return cpuPointer_;
    Unlock();

    uint32_t handle = resource_.allocationHandle;
    void* address =
        discards ? device_.LockAllocationDiscard(handle) : device_.LockAllocation(handle, flags);
    // The resource takes the handle over only when the lock succeeded. After a failure it keeps
    // the old one and counts as unlocked, even if it was mapped before.
    if (address)
        resource_.ReplaceAllocation(handle);
    cpuPointer_ = static_cast<uint8_t*>(address);
    return cpuPointer_;
}

bool COwnAllocation::Unlock() {
    if (!cpuPointer_)
        return true;
    // Cleared first, so the resource counts as unlocked even when the device reports a failure.
    cpuPointer_ = nullptr;
    return device_.UnlockAllocation(resource_.allocationHandle);
}

uint32_t CPrivateResource::Initialize() {
    return AllocateBuffer(allocation_, kind_, width);
}

// The base gets no dimension, kind or element size, so the whole description is kept for
// DescribeLayout to read in Initialize.
CPrivate2DResource::CPrivate2DResource(
    IHostDevice& device, const SPrivateSurfaceDescription& description)
    : CDriverOwned(device, {.tileMode = description.tileMode,
                               .width = description.width,
                               .height = description.height,
                               .mipLevels = description.mipLevels,
                               .arraySize = description.arraySize,
                               .sampleCount = description.sampleCount,
                               .usageFlags = description.usageFlags}),
      description_(description) {}

CPrivate2DResource::~CPrivate2DResource() {
    SarqResFree(attachments.layout);
}

uint32_t CPrivate2DResource::Initialize() {
    attachments.layout = allocation_.Allocate(DescribeLayout(description_));
    if (!attachments.layout)
        return kOutOfTransientMemory;
    pitch = SarqResGetRenderPitch(attachments.layout);
    return kSuccess;
}

uint32_t CJournalResource::Initialize() {
    // A handle that came with the description is kept, and COwnAllocation releases it like one
    // made here.
    return allocationHandle ? kSuccess
                            : AllocateBuffer(allocation_, EPrivateBufferKind::Upload, width);
}

} // namespace Dovr3D
