// Clears, resolves and copies that the hardware layer does by drawing, and what a depth buffer's
// hierarchical depth and separate stencil still owe it.
//
// Every operation works in a state record of the processor's own and leaves the record current
// that was; several share one switch if that record is current already. After kOutOfBatchSpace the
// caller flushes and calls again. Views are those that the state processor has created.
#pragma once

#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

class CContext;
class CResource;
class CSurfaceState;
struct SVorn6StateProcessorContext;

// A rectangle in pixels; its right and bottom edges lie outside.
struct SClearRectangle {
    float left = 0, right = 0, top = 0, bottom = 0;

    bool operator==(const SClearRectangle&) const = default;
};

// A rectangle of a copy, with its edges in the order of the runtime's rectangles.
struct SCopyRectangle {
    uint32_t left = 0, top = 0, right = 0, bottom = 0;
};

// The source or the destination of a copy. For a cube, `slice` is the face.
struct SCopySurface {
    CResource& resource;
    ESurfaceFormat format;
    uint32_t level = 0;
    uint32_t slice = 0;
};

struct SDepthStencilClear {
    bool clearsDepth = false;
    float depth = 0;
    bool clearsStencil = false;
    uint8_t stencil = 0;
};

class CPublicClearProcessor : public Ktl::CObject<CAllocator> {
public:
    // Makes the processor for the context's generation. The context must have its state processor
    // and its vertex-fetch stream by then, and releases this processor before them.
    static uint32_t Create(CContext& context, CPublicClearProcessor*& out);

    // ---- Clears

    virtual uint32_t ClearRenderTarget(CSurfaceState& view, const SClearRectangle& rectangle,
        const SFloat4& color, SChannelMask channels = {}) = 0;
    // Clears the whole level when there is no rectangle. The colour is converted for an integer
    // format. No caller reaches this.
    virtual uint32_t ClearView(
        CSurfaceState& view, const SFloat4& color, const SClearRectangle* rectangle = nullptr) = 0;
    virtual uint32_t ClearDepthStencil(
        CSurfaceState& view, const SClearRectangle& rectangle, const SDepthStencilClear& clear) = 0;
    // No caller reaches this.
    virtual uint32_t ClearDepthStencilView(
        CSurfaceState& view, const SDepthStencilClear& clear) = 0;

    // ---- What a depth buffer owes: its depths or its hierarchical depth must still be brought up
    // to date. Without hierarchical depth there is nothing to do.

    virtual uint32_t ResolveDepthSubresource(
        CResource& resource, uint32_t level, EDepthOperation operation) = 0;
    virtual uint32_t ResolveDepthView(CSurfaceState& view, EDepthOperation operation) = 0;
    // No caller reaches this.
    virtual uint32_t ResolveDepthResource(CResource& resource, EDepthOperation operation) = 0;
    virtual uint32_t ResolveHierarchicalDepthSlice(
        CResource& resource, uint32_t level, uint32_t slice) = 0;
    // Whether the view's depths must be resolved before anything but the depth test reads them.
    virtual bool IsFastClearPending(const CSurfaceState& view) const = 0;
    // Notes that the level needs ResolveDepth or ResolveHierarchy.
    virtual void MarkDepthStale(CSurfaceState& view, EDepthOperation needed) = 0;

    // ---- Copies of colours

    // Copies a whole level, averaging the samples of a multisampled source.
    virtual uint32_t CopyMipLevel(const SCopySurface& destination, const SCopySurface& source) = 0;
    // Copies with a filter, and into every sample of a multisampled destination.
    virtual uint32_t StretchCopyRectangle(const SCopySurface& destination, const SCopyRectangle& to,
        const SCopySurface& source, const SCopyRectangle& from) = 0;
    virtual uint32_t ResolveRectangle(const SCopySurface& destination, const SCopyRectangle& to,
        const SCopySurface& source, const SCopyRectangle& from) = 0;
    // Copies each sample to its counterpart.
    virtual uint32_t CopyMultisampledRectangle(const SCopySurface& destination,
        const SCopyRectangle& to, const SCopySurface& source, const SCopyRectangle& from) = 0;
    // No caller reaches this.
    virtual uint32_t CopyFirstSample(
        CResource& destination, CResource& source, ESurfaceFormat format) = 0;

    // Copies `sliceCount` slices of a level as they are, beginning with the slices that the two
    // sides name. With `samplesCubes` the faces of a cube are read through the sampler, one or all
    // six.
    virtual uint32_t CopySurface(const SCopySurface& destination, const SCopySurface& source,
        uint32_t sliceCount, bool samplesCubes = false) = 0;

    // ---- Copies of depth and stencil

    // Copies the first sample of level 0.
    virtual uint32_t CopyTextureToDepth(CResource& destination, ESurfaceFormat destinationFormat,
        CResource& source, ESurfaceFormat sourceFormat) = 0;
    // Copies every slice of the level, whether or not a side keeps its stencil in a buffer of its
    // own.
    virtual uint32_t CopyDepthStencilSubresource(
        CResource& destination, uint32_t level, uint32_t bitsPerTexel, CResource& source) = 0;
    virtual uint32_t CopyDepthStencilSlice(CResource& destination, uint32_t destinationLevel,
        uint32_t destinationSlice, CResource& source, uint32_t sourceLevel, uint32_t sourceSlice,
        uint32_t bitsPerTexel) = 0;

    // ---- Functions for generation 7 and later. On generation 6 they succeed and do nothing.

    // Writes the colour of a fast clear into the pixels that were not drawn since.
    virtual uint32_t ResolveFastClear(CResource& resource) = 0;
    // Clear a view for unordered access to given integers: ClearViewPackedValues takes the low bits
    // of each, ClearViewRawValues the bits as they are. No caller reaches this.
    virtual uint32_t ClearViewPackedValues(
        CSurfaceState& view, const std::array<uint32_t, 4>& values) = 0;
    virtual uint32_t ClearViewRawValues(
        CSurfaceState& view, const std::array<uint32_t, 4>& values) = 0;
    // WriteCopyBufferValue copies the counter of a structured view into a buffer, and
    // WriteBufferCounter sets the counter.
    virtual uint32_t WriteCopyBufferValue(
        CResource& destination, uint32_t offset, CSurfaceState& source) = 0;
    virtual uint32_t WriteBufferCounter(CSurfaceState& view, uint32_t value) = 0;
    virtual void SetPredication(bool on) = 0; // No caller reaches this.

    // ---- The processor's state records

    // The record that clears and copies draw with.
    virtual SVorn6StateProcessorContext* GetRecord() const = 0;
    // A record for the dispatches of the kernel trace.
    virtual SVorn6StateProcessorContext* GetSpareRecord() const = 0;
};

} // namespace Dovr3D
