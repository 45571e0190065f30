// Views in the surface states of generation 7.
#include <algorithm>

#include "commands/hardware_formats.h"
#include "commands/vorn7_indirect_state.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/auxiliary_record.h"
#include "dovr3d/runtime/resources/private_resource.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/runtime/state/processor/number_conversions.h"
#include "dovr3d/runtime/state/processor/surface_encoding.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using Fields = V6HDL::Vorn7::SurfaceFields;
using V6HDL::SurfaceState;

// Raw and structured buffers are seen as elements of `rawFormat`, if there is one.
void EncodeBuffer(const CBufferState& view, ESurfaceFormat rawFormat, SurfaceState& state) {
    // Element size and count are worked out first and written together at the end, since the kind
    // of buffer and the raw format can change both.
    uint32_t elementBytes = view.bitsPerElement / 8;
    uint64_t count = GetElementCount(view);
    V6HDL::ESurfaceType type = GetSurfaceType(view.type);
    if (view.type == EResourceType::VertexBuffer) {
        elementBytes = static_cast<const CVertexBufferState&>(view).stride;
    } else if (view.type >= EResourceType::RawBuffer) {
        // The extent counts bytes for a raw buffer, whose element is one byte, and structures for
        // a structured one.
        count = view.extent;
        elementBytes = view.type == EResourceType::RawBuffer
                           ? 1
                           : static_cast<const CStructuredBufferResource&>(*view.resource).stride;
        if (const uint32_t rawBytes = GetBitsPerElement(rawFormat) / 8) {
            // Ten structures of 12 bytes, seen through a format of 4 bytes, become 30 elements.
            // The 64-bit count keeps the product from overflowing, and a remainder smaller than an
            // element is dropped.
            count = count * elementBytes / rawBytes;
            elementBytes = rawBytes;
            type = V6HDL::ESurfaceType::Buffer;
        } else {
            state.Set(SurfaceState::kFormat, V6HDL::HardwareFormat::kRaw);
        }
    }
    state.Set(SurfaceState::kType, type);
    // The field holds the pitch less one, so a stride of 0 is raised to 1 before the subtraction
    // could wrap. The count below is treated alike: an empty buffer is encoded with last element
    // 0.
    state.Set(Fields::kPitchLess1, std::max(elementBytes, 1u) - 1);
    V6HDL::Vorn7::SetLastElement(state, static_cast<uint32_t>(std::max<uint64_t>(count, 1) - 1));
}

// Encodes what only this generation says of a texture or a target.
void EncodeLayout(
    const CSurface1DState& view, bool isTarget, const CAdapterFlags& adapter, SurfaceState& state) {
    // The cast holds for texture views alone; BuildSurfaceState sends buffers to EncodeBuffer
    // instead.
    const auto& resource = static_cast<const CSurface1DResource&>(*view.resource);
    const bool isDepth = resource.usageFlags & ResourceUsage::kDepthBuffer;
    const bool isVolume = view.type == EResourceType::Surface3D;
    const bool isCube = view.type == EResourceType::Cube;

    if (isCube) {
        // Reads the last slice back from the state, so the texture encoder must have run before. A
        // cube that is bound as a target is not marked as an array here.
        state.Set(Fields::kIsArray, !isTarget && state.Get(SurfaceState::kLastSlice) != 0);
        state.Set(Fields::kFirstSlice, isTarget ? 0 : view.firstSlice);
    } else {
        // The size of the resource decides, not that of the view: a view of one slice of a larger
        // array still counts as an array.
        state.Set(Fields::kIsArray, !isVolume && resource.arraySize > 1);
        // The extent is the last slice less the first, so slices 2 to 5 give 3.
        state.Set(Fields::kSliceExtent, view.lastSlice - view.firstSlice);
    }
    state.Set(Fields::kInterleavedSamples, isDepth && GetMultisampledSurface(&view));
    state.Set(Fields::kPacksSlices, !isDepth && !isVolume && resource.mipLevels == 1);

    // The comparison takes in the formats that the enumeration lists between these two, so their
    // order there matters.
    if ((view.format >= ESurfaceFormat::Yuy2 && view.format <= ESurfaceFormat::Uyvy) ||
        (view.bitsPerElement == 96 && adapter.IsSet(EAdapterFlag::ShortAlignmentOfWideTexels)))
        state.Set(Fields::kAlignToFourRows, 0);
    // Depth of 16 bits takes the wide alignment, except for volume targets on the adapters that
    // the flag names.
    state.Set(Fields::kAlignToEightColumns,
        isDepth && view.bitsPerElement == 16 &&
            !(isVolume && isTarget && adapter.IsSet(EAdapterFlag::NarrowAlignmentOfVolumeTargets)));
    if (!isTarget && !isCube && adapter.IsSet(EAdapterFlag::CubeFacesOnAllTextures))
        state.Set(SurfaceState::kCubeFaces, SurfaceState::kEveryCubeFace);
}

} // namespace

V6HDL::EncodedSurface CVorn7StateProcessor::BuildSurfaceState(
    const CSurfaceState* view, bool isTarget, EDrawMode mode) const {
    // Without a view or a resource the answer is the null surface with an empty header, which
    // leaves nothing to locate.
    V6HDL::EncodedSurface surface{.header = {}, .state = V6HDL::Vorn7::kNullSurface};
    if (!view || !view->resource)
        return surface;
    SurfaceState& state = surface.state;
    state.Set(Fields::kChannelSelects, Fields::kEachChannelItself);
    const CResource& resource = *view->resource;
    // The raw format counts in raw mode alone. Unknown stands for its absence, both here and in
    // EncodeBuffer.
    const ESurfaceFormat rawFormat =
        mode == EDrawMode::Raw ? record_->rawFormat : ESurfaceFormat::Unknown;

    state.Set(SurfaceState::kFormat, rawFormat != ESurfaceFormat::Unknown
                                         ? GetHardwareFormat(rawFormat)
                                         : GetSurfaceFormat(view->format, isTarget, mode));
    EncodeTiling<Fields>(
        resource.tileMode, adapter_.IsSet(EAdapterFlag::NoTileWalkOfLinearSurfaces), state);
    state.Set(Fields::kMemoryControl,
        resource.usageFlags & ResourceUsage::kDisplayable ? 0 : Fields::kCached);

    uint32_t offset = view->offset;
    if (view->IsBuffer()) {
        EncodeBuffer(static_cast<const CBufferState&>(*view), rawFormat, state);
    } else {
        // The encoder comes first: its result replaces the view's own offset, and EncodeLayout
        // reads the slices that it has left in the state. RefreshSurfaceState follows, since it
        // clears whole words.
        offset = CTextureEncoder<Fields>(*view, isTarget, mode, state).Encode(limits_.largestArray);
        EncodeLayout(static_cast<const CSurface1DState&>(*view), isTarget, adapter_, state);
        RefreshSurfaceState(*view, isTarget, state);
    }
    LocateSurface(*view, offset, isTarget, context_.UsesRelocations(), surface);
    return surface;
}

// Rewrites the words that depend on the least LOD and the auxiliary record of the resource, and
// leaves the rest of the encoding as it is. The view must be of a texture, and its resource must
// not be null.
void CVorn7StateProcessor::RefreshSurfaceState(
    const CSurfaceState& view, bool isTarget, SurfaceState& state) const {
    const float minLod = static_cast<const CSurface1DResource&>(*view.resource).minLod;
    // Clearing both words removes what an earlier call has put there, so the early returns below
    // leave the auxiliary surface disabled. The channel selects are set after the clearing, which
    // keeps them even where they share a word with it.
    state.words[Fields::kAuxiliaryEnable.word] = state.words[Fields::kLeastLod.word] = 0;
    state.Set(Fields::kChannelSelects, Fields::kEachChannelItself);
    if (minLod != 0) {
        state.Set(Fields::kLeastLod,
            FloatToFixed(minLod, Fields::kLodFractionBits, Fields::kLodFractionBits));
    }

    const SAuxiliaryRecord* auxiliary = view.resource->GetAuxiliary();
    if (!auxiliary || !auxiliary->surface || view.type != EResourceType::Surface2D)
        return;
    const CPrivate2DResource& control = *auxiliary->surface;
    state.Set(Fields::kAuxiliaryAddress, static_cast<uint32_t>(control.gpuAddress));
    // Counted in units less one: a pitch of four units is stored as 3, and one below a unit as 0.
    state.Set(Fields::kAuxiliaryPitchLess1,
        std::max(control.pitch / Fields::kAuxiliaryPitchUnit, 1u) - 1);
    // With neither sample control data nor a pending fast clear, the address stays in the state
    // but the enabling field remains 0.
    if (!auxiliary->hasMultisampleControl && !auxiliary->fastClear->isPending)
        return;
    // The color has a bit per channel: 0b0101 sets channels 0 and 2 to one and the others to zero.
    for (uint32_t channel = 0; channel < 4; ++channel)
        state.Set(Fields::ClearColor(channel), auxiliary->fastClear->color >> channel & 1);

    // A texture can be read with the control data of its samples, but not with those of a fast
    // clear, which only render targets understand.
    const CShader* geometry = record_->GetGeometryShader();
    const uint32_t bits = view.bitsPerElement;
    // Sample control data is used by textures and targets alike, except for a target on the
    // flagged adapters while a geometry shader selects the slice. The result therefore depends on
    // the geometry shader bound at this moment. A fast clear without such data needs a target of
    // 32, 64 or 128 bits.
    state.Set(Fields::kAuxiliaryEnable,
        auxiliary->hasMultisampleControl
            ? !(isTarget && geometry && geometry->GetData().writesRenderTargetSlice &&
                  adapter_.IsSet(EAdapterFlag::NoMultisampleControlWithSlices))
            : isTarget && (bits == 32 || bits == 64 || bits == 128));
}

} // namespace Dovr3D
