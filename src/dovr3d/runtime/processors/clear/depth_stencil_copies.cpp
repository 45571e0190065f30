// Copies of depth buffers, as colours of unsigned formats. Each side keeps its stencil either
// between the depths or in a separate buffer. Both kinds of buffers interleave the samples of their
// pixels, and each sample is copied as if it were a pixel.
#include "dovr3d/base/rounding.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/clear/vorn6_clear_processor.h"
#include "dovr3d/runtime/state/processor/depth_level_records.h"

namespace Dovr3D {
namespace {

using enum ESurfaceFormat;
using Shader = EClearPixelShader;

// The side of the squares in which a separate stencil buffer is tiled, in stencil values. Seen as
// bytes, a square is twice as wide and half as high.
constexpr uint32_t kSquare = 8;

// A format for texels of depth and stencil in which the stencil is a channel of its own: the fourth
// of four, or the second of two.
ESurfaceFormat GetChannelFormat(uint32_t bits) {
    return bits == 64 ? R32G32Uint : R8G8B8A8Uint;
}

CPrivate2DResource& GetStencil(const SSlices& slice) {
    return *FindDepthLevel(slice.resource, slice.level)->separateStencil;
}

SClearRectangle GetSamples(const SSlices& slice) {
    return GetRectangle(GetSampleExtent(slice.resource, slice.level));
}

// The bytes of all stencil squares that the slice touches.
SClearRectangle GetStencilBytes(const SSlices& slice, std::array<uint32_t, 2> origin) {
    const SExtent extent = GetSampleExtent(slice.resource, slice.level);
    const auto [x, y] = origin;
    return {static_cast<float>(x / kSquare * kSquare * 2),
        static_cast<float>(AlignUp(x + extent.width, kSquare) * 2),
        static_cast<float>(y / kSquare * kSquare / 2),
        static_cast<float>(AlignUp(y + extent.height, kSquare) / 2)};
}

SRectangleVertices BuildStencilVertices(
    const SClearRectangle& area, std::array<uint32_t, 2> origin) {
    SRectangleVertices vertices = BuildCopyVertices(area, area);
    for (SClearVertex& vertex : vertices)
        vertex.integers = origin;
    return vertices;
}

bool HaveSameSamples(const SSlices& first, const SSlices& second) {
    return GetSamplesOf(first.resource) == GetSamplesOf(second.resource);
}

} // namespace

// Where the slice begins in the separate stencil buffer. Generation 6 has a buffer for each level.
// Later generations have one for all levels: level 1 lies below level 0, and the others to the
// right of level 1, one below the other.
std::array<uint32_t, 2> CVorn6ClearProcessor::GetStencilOrigin(const SSlices& slice) const {
    const bool isVorn6 = context_.GetGeneration() == kGeneration6;
    const uint32_t rowUnit = isVorn6 ? 4 : kSquare, spareUnits = isVorn6 ? 11 : 12;
    const uint32_t firstLevel = isVorn6 ? slice.level : 0;
    const auto rows = [&](uint32_t level) {
        return AlignUp(GetSampleExtent(slice.resource, firstLevel + level).height, rowUnit);
    };
    const uint32_t level = slice.level - firstLevel;
    uint32_t y = slice.first * (rows(0) + rows(1) + spareUnits * rowUnit) + (level ? rows(0) : 0);
    for (uint32_t above = 2; above < level; ++above)
        y += rows(above);
    return {level >= 2 ? AlignUp(GetSampleExtent(slice.resource, 1).width, kSquare) : 0, y};
}

uint32_t CVorn6ClearProcessor::MergeDepthStencil(
    const SSlices& destination, const SSlices& source, uint32_t bits) {
    const CTemporaryView stencil = CTemporaryView::OfBytes(state_, GetStencil(source));
    return DrawCopy(bits == 64 ? Shader::MergeStencil64 : Shader::MergeStencil32,
        CTemporaryView::OfSamples(state_, destination, bits == 64 ? R32G32Uint : R32Uint),
        CTemporaryView::OfSamples(state_, source, R32Uint),
        BuildStencilVertices(GetSamples(destination), GetStencilOrigin(source)), &stencil);
}

uint32_t CVorn6ClearProcessor::ExpandStencil(const SSlices& slice, uint32_t bits) {
    const CUnpredicatedScope unpredicated(*this);
    return DrawCopy(Shader::ExpandStencil,
        CTemporaryView::OfSamples(state_, slice, GetChannelFormat(bits)),
        CTemporaryView::OfBytes(state_, GetStencil(slice)),
        BuildStencilVertices(GetSamples(slice), GetStencilOrigin(slice)), nullptr,
        {.red = false, .green = bits == 64, .blue = false, .alpha = bits != 64});
}

uint32_t CVorn6ClearProcessor::ExpandSeparateStencil(CResource& resource, uint32_t level) {
    const SSlices all = SSlices::AllOf(resource, level);
    const uint32_t bits = GetBitsPerElement(FindDepthLevel(resource, level)->format);
    uint32_t result = kSuccess;
    for (uint32_t slice = 0; slice <= all.last && Succeeded(result); ++slice)
        result = ExpandStencil(all.Only(slice), bits);
    return result;
}

uint32_t CVorn6ClearProcessor::TileStencil(
    const SSlices& destination, const SSlices& source, uint32_t bits) {
    const std::array<uint32_t, 2> origin = GetStencilOrigin(destination);
    return DrawCopy(bits == 64 ? Shader::TileStencil64 : Shader::TileStencil32,
        CTemporaryView::OfBytes(state_, GetStencil(destination)),
        CTemporaryView::OfSamples(state_, source, GetChannelFormat(bits)),
        BuildStencilVertices(GetStencilBytes(destination, origin), origin));
}

uint32_t CVorn6ClearProcessor::TileSeparateStencil(CResource& resource, uint32_t level) {
    const SSlices all = SSlices::AllOf(resource, level);
    const uint32_t bits = GetBitsPerElement(FindDepthLevel(resource, level)->format);
    uint32_t result = kSuccess;
    for (uint32_t slice = 0; slice <= all.last && Succeeded(result); ++slice)
        result = TileStencil(all.Only(slice), all.Only(slice), bits);
    return result;
}

uint32_t CVorn6ClearProcessor::CopyStencilSurface(
    const SSlices& destination, const SSlices& source) {
    const SClearRectangle to = GetStencilBytes(destination, GetStencilOrigin(destination));
    const SClearRectangle from = GetStencilBytes(source, GetStencilOrigin(source));
    return DrawCopy(Shader::CopyPlane, CTemporaryView::OfBytes(state_, GetStencil(destination)),
        CTemporaryView::OfBytes(state_, GetStencil(source)), BuildCopyVertices(to, from));
}

uint32_t CVorn6ClearProcessor::CopyDepths(
    const SSlices& destination, const SSlices& source, uint32_t bits) {
    const ESurfaceFormat format = bits == 16   ? R8G8Uint
                                  : bits == 64 ? R16G16B16A16Uint
                                               : R8G8B8A8Uint;
    if (!HaveSameSamples(destination, source))
        return CopySurface({destination.resource, format, destination.level, destination.first},
            {source.resource, format, source.level, source.first}, 1, false);
    const SClearRectangle area = GetSamples(destination);
    return DrawCopy(Shader::CopyPlane, CTemporaryView::OfSamples(state_, destination, format),
        CTemporaryView::OfSamples(state_, source, format), BuildCopyVertices(area, area));
}

// Copies texels of 64 bits to a destination with a separate stencil, whose depths take only 32.
uint32_t CVorn6ClearProcessor::SplitWideTexels(const SSlices& destination, const SSlices& source) {
    const SClearRectangle area = GetSamples(destination);
    const uint32_t result =
        DrawCopy(Shader::CopyPlane, CTemporaryView::OfSamples(state_, destination, R32Uint),
            CTemporaryView::OfSamples(state_, source, R32G32Uint), BuildCopyVertices(area, area));
    return Succeeded(result) ? TileStencil(destination, source, 64) : result;
}

uint32_t CVorn6ClearProcessor::CopyDepthStencil(
    const SSlices& destination, const SSlices& source, uint32_t bits) {
    const SDepthLevelRecord* from = FindDepthLevel(source.resource, source.level);
    SDepthLevelRecord* to = FindDepthLevel(destination.resource, destination.level);
    const bool readsApart = from && from->state->isStencilExpansionPending;
    const bool writesApart = to && state_.KeepsStencilApart(*to);
    const bool isAlike =
        HaveSameSamples(destination, source) &&
        GetStencilOrigin(destination)[1] % kSquare == GetStencilOrigin(source)[1] % kSquare;
    if (readsApart && !writesApart && isAlike)
        return MergeDepthStencil(destination, source, bits);
    uint32_t result = kSuccess;
    if (bits == 64 && !readsApart && writesApart && HaveSameSamples(destination, source)) {
        result = SplitWideTexels(destination, source);
    } else {
        // Where the two sides differ in their samples, the stencil travels with the depths.
        if (readsApart && !isAlike)
            result = ExpandStencil(source, bits);
        if (Succeeded(result))
            result = CopyDepths(destination, source, bits);
        if (Succeeded(result) && writesApart)
            result = readsApart && isAlike ? CopyStencilSurface(destination, source)
                                           : TileStencil(destination, destination, bits);
    }
    if (Succeeded(result) && writesApart)
        to->state.Edit(GetJournal()).isStencilExpansionPending = true;
    return result;
}

uint32_t CVorn6ClearProcessor::CopyDepthStencilSlice(CResource& destination,
    uint32_t destinationLevel, uint32_t destinationSlice, CResource& source, uint32_t sourceLevel,
    uint32_t sourceSlice, uint32_t bitsPerTexel) {
    const SSlices to{destination, destinationLevel, destinationSlice};
    const SSlices from{source, sourceLevel, sourceSlice};
    if (!to.Exist() || !from.Exist() ||
        GetLevelExtent(GetBaseExtent(destination), to.level) !=
            GetLevelExtent(GetBaseExtent(source), from.level))
        return kInvalidRequest;
    // The other slices of the destination must not be left with a stale hierarchical depth.
    uint32_t result =
        ResolveDepthSubresource(destination, to.level, EDepthOperation::ResolveHierarchy);
    // The GPU may skip a predicated copy; the hierarchical depth is made from the depths all the
    // same.
    if (Succeeded(result) && isPredicated_)
        result = ResolveDepthSubresource(destination, to.level, EDepthOperation::ResolveDepth);
    if (Succeeded(result))
        result = ResolveDepthSubresource(source, from.level, EDepthOperation::ResolveDepth);
    if (Succeeded(result))
        result = CopyDepthStencil(to, from, bitsPerTexel);
    SDepthLevelRecord* level = FindDepthLevel(destination, to.level);
    if (!Succeeded(result) || !level)
        return result;
    level->state.Edit(GetJournal()).isHierarchyStale = true;
    return ResolveHierarchicalDepthSlice(destination, to.level, to.first);
}

uint32_t CVorn6ClearProcessor::CopyDepthStencilSubresource(
    CResource& destination, uint32_t level, uint32_t bitsPerTexel, CResource& source) {
    const SSlices all = SSlices::AllOf(source, level);
    uint32_t result = all.Exist() ? kSuccess : kInvalidRequest;
    for (uint32_t slice = 0; Succeeded(result) && slice <= all.last; ++slice)
        result =
            CopyDepthStencilSlice(destination, level, slice, source, level, slice, bitsPerTexel);
    return result;
}

uint32_t CVorn6ClearProcessor::CopyTextureToDepth(CResource& destination,
    ESurfaceFormat destinationFormat, CResource& source, ESurfaceFormat sourceFormat) {
    if (!SSlices{destination}.Exist() || !SSlices{source}.Exist())
        return kInvalidRequest;
    uint32_t result = ResolveDepthSubresource(source, 0, EDepthOperation::ResolveDepth);
    const CTemporaryView target(state_, {destination}, destinationFormat);
    const CTemporaryView texture(state_, {source}, sourceFormat);
    if (!Succeeded(result) || !target || !texture)
        return Succeeded(result) ? kOutOfMemory : result;
    result = ResolveDepthSubresource(destination, 0, EDepthOperation::ResolveHierarchy);
    if (Succeeded(result)) {
        const CDrawScope scope(*this);
        state_.SetStageTexture(texture.Get(), EShaderStage::Pixel, 0);
        state_.SetDepthStencilView(target.Get());
        state_.SetDepthWriteEnable(true);
        result = shaders_.Bind(
            GetSamplesOf(source) > 1 ? Shader::CopyFirstSampleToDepth : Shader::CopyToDepth);
        const SClearRectangle area = GetRectangle(GetLevelExtent(*target));
        if (Succeeded(result))
            result = DrawVertices(BuildCopyVertices(area, area));
    }
    // The hierarchical depth may go with this view, and whoever copies wants to read the depths.
    if (Succeeded(result))
        result = ResolveDepthSubresource(destination, 0, EDepthOperation::ResolveDepth);
    // A buffer without hierarchical depth gets no resolve, which would write the depth cache back
    // for a later reader. A flush does that.
    return Succeeded(result) && !destination.GetDepthLevels()
               ? context_.GetCommandTransport()->Flush()
               : result;
}

} // namespace Dovr3D
