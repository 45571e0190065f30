/*
 * Makes short-lived surface states over existing resources, where needed with another size, format
 * or sample count than the resource has. A view object comes first, from MakeView, from
 * CBufferState, or from MakePlainView, which lays an alias resource over the same memory. The
 * private constructor then turns that object into a handle of the state processor and drops the
 * object's reference; the destructor destroys the handle. A failure on the way ends in a null
 * handle, so callers test the result before they use it.
 */
#include "dovr3d/runtime/processors/clear/temporary_view.h"

#include "dovr3d/runtime/resources/auxiliary_record.h"

namespace Dovr3D {
namespace {

// A cube array of 2 has 12 slices. Types beyond Cube count as having none, which makes Exist false
// for them; this check must stay ahead of the cast below.
uint32_t GetSliceCount(const CResource& resource) {
    if (resource.type > EResourceType::Cube)
        return 0;
    const uint32_t faces = resource.type == EResourceType::Cube ? 6 : 1;
    return faces * static_cast<const CSurface1DResource&>(resource).arraySize;
}

CSurfaceState* MakeView(
    const SSlices& slices, SExtent extent, ESurfaceFormat format, EResourceType type) {
    if (slices.resource.type == EResourceType::Surface3D)
        type = EResourceType::Surface3D;
    CSurface1DState* view = nullptr;
    CreateSurfaceView(type,
        {.format = format,
            .width = extent.width,
            .height = extent.height,
            .firstMip = slices.level,
            .lastMip = slices.level,
            .firstSlice = slices.first,
            .lastSlice = slices.last},
        &slices.resource, view);
    return view;
}

// A view of the same memory as `source`, but of another size and with one sample. With
// `multisampled` it has as many samples as that surface, and its resource is an alias of it.
CSurfaceState* MakePlainView(const CSurfaceResource& source, SExtent extent,
    SRange<uint32_t> slices, ESurfaceFormat format, CSurface2DResource* multisampled = nullptr) {
    CSurface2DResource* plain = nullptr;
    // The array must reach the last slice seen: slices 2 to 3 need an arraySize of 4, although the
    // view then shows just two of them.
    CSurface2DResource::Create({.gpuAddress = source.gpuAddress,
                                   .allocationHandle = source.allocationHandle,
                                   .pitch = source.pitch,
                                   .size = source.size,
                                   .tileMode = source.tileMode,
                                   .width = extent.width,
                                   .height = extent.height,
                                   .arraySize = slices.greatest + 1,
                                   .sampleCount = multisampled ? multisampled->sampleCount : 1,
                                   .usageFlags = source.usageFlags},
        plain);
    if (plain && multisampled) {
        multisampled->IncRefCount();
        plain->parent = multisampled;
    }
    CSurfaceState* view = plain ? MakeView({*plain, 0, slices.least, slices.greatest}, extent,
                                      format, EResourceType::Surface2D)
                                : nullptr;
    // This function's own reference goes whether or not a view was made, so that a failed view
    // leaves no alias behind.
    SafeRelease(plain);
    return view;
}

} // namespace

// For a resource without slices the subtraction wraps to the greatest uint32_t, which Exist then
// rejects, as no index lies below a count of 0.
SSlices SSlices::AllOf(CResource& resource, uint32_t level) {
    return {resource, level, 0, GetSliceCount(resource) - 1};
}

bool SSlices::Exist() const {
    return first <= last && last < GetSliceCount(resource) &&
           level < static_cast<const CSurface1DResource&>(resource).mipLevels;
}

// The handle is made from the view before the body gives the view up, so this order must stay.
CTemporaryView::CTemporaryView(CPublicStateProcessor& state, CSurfaceState* view)
    : state_(state), handle_(view ? state.CreateSurfaceState(*view) : nullptr) {
    SafeRelease(view);
}

CTemporaryView::CTemporaryView(
    CPublicStateProcessor& state, const SSlices& slices, ESurfaceFormat format, EResourceType type)
    : CTemporaryView(state, MakeView(slices, GetBaseExtent(slices.resource), format, type)) {}

CTemporaryView CTemporaryView::OfSamples(
    CPublicStateProcessor& state, const SSlices& slices, ESurfaceFormat format) {
    const auto& resource = static_cast<const CSurfaceResource&>(slices.resource);
    if (GetSamplesOf(resource) == 1)
        return {state, slices, format};
    return {state,
        MakePlainView(resource, GetSampleExtent(resource, 0), {slices.first, slices.last}, format)};
}

CTemporaryView CTemporaryView::OfBytes(CPublicStateProcessor& state, CSurfaceResource& resource) {
    const uint32_t largest = state.GetCapabilities().maxTargetWidth;
    // One texel is one byte: a pitch of 512 and a size of 65536 give 512 x 128. The pitch must not
    // be 0, and both sides stop at the greatest target width.
    const SExtent extent{
        std::min(resource.pitch, largest), std::min(resource.size / resource.pitch, largest)};
    return {state, MakePlainView(resource, extent, {}, ESurfaceFormat::R8Uint)};
}

CTemporaryView CTemporaryView::OfBlocks(CPublicStateProcessor& state, CSurface2DResource& surface,
    ESurfaceFormat format, SExtent blocks) {
    if (surface.sampleCount == 1)
        return {state, MakeView({surface}, blocks, format, EResourceType::Surface2D)};
    // The surface state of a multisampled target names its own memory and that of its control data,
    // and nobody knows which of the two a fast clear marks. An alias of the surface names the
    // control data for both.
    format = surface.sampleCount == 4 ? ESurfaceFormat::R8Unorm : ESurfaceFormat::R16G16Snorm;
    return {state, MakePlainView(*surface.GetAuxiliary()->surface, blocks, {}, format, &surface)};
}

CTemporaryView CTemporaryView::OfRange(
    CPublicStateProcessor& state, const CSurfaceState& buffer, uint32_t start, uint32_t size) {
    CBufferState* view = nullptr;
    // The start counts in bytes from the view's own offset, not from the beginning of the
    // resource. Views other than typed buffers are seen as R32Uint.
    CBufferState::Create(
        buffer.type == EResourceType::Buffer ? buffer.format : ESurfaceFormat::R32Uint,
        buffer.offset + start, size, buffer.resource, view);
    return {state, view};
}

} // namespace Dovr3D
