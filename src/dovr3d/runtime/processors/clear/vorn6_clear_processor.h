// The clears and copies that every generation can draw. It is the clear processor of generation 6,
// and the base of the later one.
#pragma once

#include "dovr3d/runtime/processors/clear/private_clear_processor.h"
#include "dovr3d/runtime/processors/clear/temporary_view.h"

namespace Dovr3D {

enum class EFilter : uint32_t;
struct SDepthLevelState;

// Public operations take views, resources or levels; the private steps below them work on slices
// and on the record of a depth level, and draw with the record scope, shaders and vertices that
// the base supplies. The depth operations and the copies are final, so both generations share
// them. The later class replaces ClearRenderTarget and the methods that do nothing at the end of
// the public part.
class CVorn6ClearProcessor : public CPrivateClearProcessor {
public:
    explicit CVorn6ClearProcessor(CContext& context, uint32_t maxOutputVertices = 1024)
        : CPrivateClearProcessor(context, maxOutputVertices) {}

    // Open to the later class, which first tries a split into slices and a fast clear, and comes
    // back here with what neither of them takes.
    uint32_t ClearRenderTarget(CSurfaceState& view, const SClearRectangle& rectangle,
        const SFloat4& color, SChannelMask channels) override;
    uint32_t ClearView(
        CSurfaceState& view, const SFloat4& color, const SClearRectangle* rectangle) final;
    uint32_t ClearDepthStencil(CSurfaceState& view, const SClearRectangle& rectangle,
        const SDepthStencilClear& clear) final;
    uint32_t ClearDepthStencilView(CSurfaceState& view, const SDepthStencilClear& clear) final;

    uint32_t ResolveDepthSubresource(
        CResource& resource, uint32_t level, EDepthOperation operation) final;
    uint32_t ResolveDepthView(CSurfaceState& view, EDepthOperation operation) final;
    uint32_t ResolveDepthResource(CResource& resource, EDepthOperation operation) final;
    uint32_t ResolveHierarchicalDepthSlice(
        CResource& resource, uint32_t level, uint32_t slice) final;
    bool IsFastClearPending(const CSurfaceState& view) const final;
    void MarkDepthStale(CSurfaceState& view, EDepthOperation needed) final;

    uint32_t CopyMipLevel(const SCopySurface& destination, const SCopySurface& source) final;
    uint32_t StretchCopyRectangle(const SCopySurface& destination, const SCopyRectangle& to,
        const SCopySurface& source, const SCopyRectangle& from) final;
    uint32_t ResolveRectangle(const SCopySurface& destination, const SCopyRectangle& to,
        const SCopySurface& source, const SCopyRectangle& from) final;
    uint32_t CopyMultisampledRectangle(const SCopySurface& destination, const SCopyRectangle& to,
        const SCopySurface& source, const SCopyRectangle& from) final;
    uint32_t CopyFirstSample(
        CResource& destination, CResource& source, ESurfaceFormat format) final;
    uint32_t CopySurface(const SCopySurface& destination, const SCopySurface& source,
        uint32_t sliceCount, bool samplesCubes) final;

    uint32_t CopyTextureToDepth(CResource& destination, ESurfaceFormat destinationFormat,
        CResource& source, ESurfaceFormat sourceFormat) final;
    uint32_t CopyDepthStencilSubresource(
        CResource& destination, uint32_t level, uint32_t bitsPerTexel, CResource& source) final;
    uint32_t CopyDepthStencilSlice(CResource& destination, uint32_t destinationLevel,
        uint32_t destinationSlice, CResource& source, uint32_t sourceLevel, uint32_t sourceSlice,
        uint32_t bitsPerTexel) final;

    // Draws nothing and still reports success, so that a caller can ask for this on either
    // generation.
    uint32_t ResolveFastClear(CResource&) override { return kSuccess; }
    // The view keeps its contents here: success doesn't mean that the values were written.
    uint32_t ClearViewPackedValues(CSurfaceState&, const std::array<uint32_t, 4>&) override {
        return kSuccess;
    }
    uint32_t ClearViewRawValues(CSurfaceState&, const std::array<uint32_t, 4>&) override {
        return kSuccess;
    }
    uint32_t WriteCopyBufferValue(CResource&, uint32_t, CSurfaceState&) override {
        return kSuccess;
    }
    uint32_t WriteBufferCounter(CSurfaceState&, uint32_t) override { return kSuccess; }
    // Here isPredicated_ keeps its value, and no predicate is passed on to the primitive
    // processor.
    void SetPredication(bool) override {}

private:
    EDrawMode ChoosePackedMode(const CSurfaceState& view, const SClearRectangle& rectangle) const;

    SExtent GetFastClearAlignment(const CResource& resource, ESurfaceFormat format) const;
    // Not virtual, and apart from the check of the same name in the later class: that one takes a
    // rectangle too and decides about colour targets.
    bool CanFastClear(const CSurface1DState& view) const;
    // Takes the level's record itself and may change it, while DrawDepthClear gets the state from
    // before the clear. That state must therefore be copied out before the record is edited.
    uint32_t PrepareDepthClear(CSurface1DState& view, SDepthLevelRecord& level, bool isWhole,
        const SDepthStencilClear& clear);
    // `before` is what was noted of the level before this clear.
    uint32_t DrawDepthClear(CSurface1DState& view, const SClearRectangle& rectangle,
        const SDepthStencilClear& clear, const SDepthLevelState& before);
    // Takes no record, so it can't note that a level is done; that is left to the operations
    // below.
    uint32_t DrawDepthOperation(const SSlices& slices, EDepthOperation operation);
    // Each of these operations brings all slices of a level up to date, if that is due, and notes
    // in the level's record that it is done.
    uint32_t ResolveFastClearedDepths(const SSlices& all, SDepthLevelRecord& level);
    // The note holds for the level as a whole. If a slice were left out of the draw, the record
    // would call it up to date although it is not.
    uint32_t ResolveDepthAndStencil(const SSlices& all, SDepthLevelRecord& level);
    uint32_t RebuildHierarchy(const SSlices& all, SDepthLevelRecord& level);

    // Binds the views while it draws; the second source may be null.
    uint32_t DrawCopy(EClearPixelShader shader, const CTemporaryView& target,
        const CTemporaryView& source, const SRectangleVertices& vertices,
        const CTemporaryView* second = nullptr, SChannelMask channels = {});
    uint32_t CopyRectangle(EClearPixelShader shader, const SCopySurface& destination,
        const SClearRectangle& to, const SCopySurface& source, const SClearRectangle& from);
    uint32_t BindCopySampler(EFilter filter);

    // Copies of depth and stencil. What they take as SSlices is always a single slice.
    uint32_t MergeDepthStencil(const SSlices& destination, const SSlices& source, uint32_t bits);
    // The ExpandStencil shader writes the stencil into all four channels, so the channel mask of
    // the draw must pick the one that holds stencil, or depth is overwritten.
    uint32_t ExpandStencil(const SSlices& slice, uint32_t bits);
    // The shaders for tiling find the stencil of a 64-bit texel in y, and that of a 32-bit texel
    // in w; they keep its low 8 bits. They draw in bytes of the tiled buffer, not in pixels of the
    // surface.
    uint32_t TileStencil(const SSlices& destination, const SSlices& source, uint32_t bits);
    uint32_t CopyStencilSurface(const SSlices& destination, const SSlices& source);
    uint32_t CopyDepths(const SSlices& destination, const SSlices& source, uint32_t bits);
    uint32_t SplitWideTexels(const SSlices& destination, const SSlices& source);
    uint32_t CopyDepthStencil(const SSlices& destination, const SSlices& source, uint32_t bits);
    // Takes a resource and a level, where the steps above take a single slice, so the slices have
    // to be gone through one by one.
    uint32_t ExpandSeparateStencil(CResource& resource, uint32_t level);
    uint32_t TileSeparateStencil(CResource& resource, uint32_t level);
    // Where the slice begins in the separate stencil buffer, in stencil values.
    std::array<uint32_t, 2> GetStencilOrigin(const SSlices& slice) const;
};

} // namespace Dovr3D
