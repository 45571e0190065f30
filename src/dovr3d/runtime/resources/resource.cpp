/*
 * Builds resources from a description and turns them back into one, which is how an alias comes
 * about: CreateAliasOf hands the source's Describe to the constructor of a new object, then
 * BecomeAliasOf ties the two together. Each Describe starts from that of its base class and adds
 * fields of its own class. The destructors undo what the object itself holds: an alias its
 * reference to the source, a surface its auxiliary record.
 */
#include "dovr3d/runtime/resources/resource.h"

#include "dovr3d/runtime/resources/auxiliary_record.h"

namespace Dovr3D {

namespace {

// A buffer counts as one linear row: a size of 4096 gives pitch 4096 and width 4096, whatever the
// description said before.
SResourceDescription AsBuffer(SResourceDescription description) {
    description.pitch = description.width = description.size;
    description.tileMode = ETileMode::Linear;
    return description;
}

} // namespace

CResource::CResource(EResourceType resourceType, const SResourceDescription& description)
    : type(resourceType), usageFlags(description.usageFlags), gpuAddress(description.gpuAddress),
      allocationHandle(description.allocationHandle), size(description.size),
      tileMode(description.tileMode) {}

// The parent of a resource that is no alias is the resource itself, so without the test it would
// release itself.
CResource::~CResource() {
    if (IsAlias())
        SafeRelease(parent);
}

// The attachments stay the source's, which frees them.
void CResource::BecomeAliasOf(CResource& source) {
    source.IncRefCount();
    parent = &source;
}

SResourceDescription CResource::Describe() const {
    return {.gpuAddress = gpuAddress, .size = size, .tileMode = tileMode, .usageFlags = usageFlags};
}

SResourceDescription CSurfaceResource::Describe() const {
    SResourceDescription description = CResource::Describe();
    description.pitch = pitch;
    description.width = width;
    return description;
}

SResourceDescription CSurface1DResource::Describe() const {
    SResourceDescription description = CSurfaceResource::Describe();
    description.mipLevels = mipLevels;
    description.arraySize = arraySize;
    return description;
}

CSurface2DResource::CSurface2DResource(
    const SResourceDescription& description, EResourceType resourceType)
    : CSurface1DResource(description, resourceType), height(description.height),
      mipsLieRight(description.mipsLieRight), sampleCount(description.sampleCount),
      multisampleLayout(description.multisampleLayout) {}

CSurface2DResource::~CSurface2DResource() {
    // Reads the field and not GetAuxiliary, which for an alias would find the source's record and
    // free it a second time.
    if (attachments.auxiliary)
        SafeRelease(attachments.auxiliary->surface);
    delete attachments.auxiliary;
}

SResourceDescription CSurface2DResource::Describe() const {
    SResourceDescription description = CSurface1DResource::Describe();
    description.height = height;
    description.mipsLieRight = mipsLieRight;
    description.sampleCount = sampleCount;
    description.multisampleLayout = multisampleLayout;
    return description;
}

CBufferResource::CBufferResource(
    const SResourceDescription& description, EResourceType resourceType)
    : CSurfaceResource(resourceType, AsBuffer(description)) {}

// CBufferResource has no Describe of its own, so the call reaches that of CSurfaceResource.
SResourceDescription CStructuredBufferResource::Describe() const {
    SResourceDescription description = CBufferResource::Describe();
    description.stride = stride;
    return description;
}

} // namespace Dovr3D
