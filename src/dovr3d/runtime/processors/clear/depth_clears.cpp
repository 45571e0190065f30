// Clears of depth and stencil, and the draws that bring depth buffer, hierarchical depth and
// separate stencil in step again. A fast clear only marks blocks of pixels as cleared in the
// hierarchical depth; the pixels at the edges, which fill no whole block, are drawn.
#include <algorithm>
#include <cmath>

#include "dovr3d/base/rounding.h"
#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/processors/clear/vorn6_clear_processor.h"
#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

constexpr SFloat4 kNoColor{1, 1, 1, 1};

// Shrinks a rectangle, which must lie within a surface, to the whole blocks in it.
SClearRectangle ShrinkToBlocks(const SClearRectangle& rectangle, SExtent block) {
    const auto up = [](float edge, uint32_t unit) {
        return static_cast<float>(AlignUp(static_cast<uint32_t>(std::ceil(edge)), unit));
    };
    const auto down = [](float edge, uint32_t unit) {
        return static_cast<float>(static_cast<uint32_t>(edge) / unit * unit);
    };
    return {up(rectangle.left, block.width), down(rectangle.right, block.width),
        up(rectangle.top, block.height), down(rectangle.bottom, block.height)};
}

// What the outer rectangle has above, right of, below and left of the inner one. Strips may be
// empty.
std::array<SClearRectangle, 4> GetStrips(
    const SClearRectangle& outer, const SClearRectangle& inner) {
    return {{{outer.left, outer.right, outer.top, inner.top},
        {inner.right, outer.right, inner.top, inner.bottom},
        {outer.left, outer.right, inner.bottom, outer.bottom},
        {outer.left, inner.left, inner.top, inner.bottom}}};
}

bool BeginAtFourRows(const CSurface1DState& view) {
    constexpr uint32_t kRowsBetweenSlices = 22, kLastLevel = 2;
    const uint32_t height = GetBaseExtent(*view.resource).height;
    const uint32_t firstRows = AlignUp(height, 2);
    const uint32_t sliceRows =
        firstRows + AlignUp(std::max(height / 2, 1u), 2) + kRowsBetweenSlices;
    for (uint32_t slice = view.firstSlice; slice <= view.lastSlice; ++slice)
        if ((slice * sliceRows + (view.firstMip ? firstRows : 0)) % 4)
            return false;
    return view.firstMip <= kLastLevel;
}

} // namespace

SExtent CVorn6ClearProcessor::GetFastClearAlignment(
    const CResource& resource, ESurfaceFormat format) const {
    const bool isWide = format == ESurfaceFormat::R16Unorm &&
                        state_.GetAdapter().IsSet(EAdapterFlag::WideFastClearsOf16Bits);
    const SExtent block{isWide ? 16u : 8u, 4};
    const uint32_t samples = GetSamplesOf(resource);
    if (samples == 1)
        return block;
    return {block.width / (samples == 8 ? 4 : 2), block.height / 2};
}

// The view must be the depth buffer that is bound.
bool CVorn6ClearProcessor::CanFastClear(const CSurface1DState& view) const {
    const CAdapterFlags& adapter = state_.GetAdapter();
    return state_.IsHierarchicalDepthUsable() && !isPredicated_ &&
           !adapter.IsSet(EAdapterFlag::NoFastDepthClears) &&
           (!adapter.IsSet(EAdapterFlag::AlignedFastDepthSlices) || BeginAtFourRows(view));
}

// Settles what the level owes before a clear that leaves some of its depths or its stencil as they
// are: the clear is noted in the hierarchical depth, which has one clear value for all its blocks.
uint32_t CVorn6ClearProcessor::PrepareDepthClear(CSurface1DState& view, SDepthLevelRecord& level,
    bool isWhole, const SDepthStencilClear& clear) {
    // Once the hierarchical depth is given up, the stencil lives between the depths.
    const bool keepsStencilThere = !level.state->isValid && level.separateStencil;
    if (isWhole && clear.clearsDepth && !isPredicated_ &&
        (clear.clearsStencil || !keepsStencilThere)) {
        SDepthLevelState& state = level.state.Edit(GetJournal());
        // A hierarchical depth that was given up holds old depths until the clear is drawn.
        state.isHierarchyStale |= !state.isValid;
        state.isValid = true;
        state.isStencilExpansionPending |= clear.clearsStencil && level.separateStencil;
        return kSuccess;
    }
    if (keepsStencilThere)
        return ResolveDepthView(view, EDepthOperation::ResolveDepthAndStencil);
    if (level.state->isHierarchyStale)
        return ResolveDepthView(view, EDepthOperation::ResolveHierarchy);
    return clear.clearsDepth && clear.depth != level.state->clearDepth
               ? ResolveDepthView(view, EDepthOperation::ResolveDepth)
               : kSuccess;
}

uint32_t CVorn6ClearProcessor::DrawDepthClear(CSurface1DState& view,
    const SClearRectangle& rectangle, const SDepthStencilClear& clear,
    const SDepthLevelState& before) {
    const CDrawScope scope(*this);
    state_.SetDepthStencilView(&view);
    state_.SetDepthWriteEnable(clear.clearsDepth);
    state_.SetStencilTestEnable(clear.clearsStencil);
    state_.SetStencilWriteEnable(clear.clearsStencil);
    state_.SetStencilReference(clear.stencil);
    state_.SetBackStencilReference(clear.stencil);
    // No pixel runs this shader, but without one bound nothing might be rasterized.
    uint32_t result = shaders_.Bind(EClearPixelShader::Color);
    float depth = clear.depth;
    const auto draw = [&](const SClearRectangle& part) {
        if (Succeeded(result) && !IsEmpty(part))
            result = DrawSlices(view, BuildClearVertices(part, kNoColor, depth),
                EClearGeometryShader::LayeredClear);
    };

    const SClearRectangle blocks =
        ShrinkToBlocks(rectangle, GetFastClearAlignment(*view.resource, view.format));
    if (IsEmpty(blocks) || !CanFastClear(view)) {
        draw(rectangle);
        return result;
    }
    SDepthLevelRecord& level = *FindDepthLevel(&view);
    // When only the stencil is cleared, blocks marked as cleared keep the depth of the last clear.
    if (!clear.clearsDepth)
        depth = std::min(level.state->clearDepth, 1.0f);
    state_.SetDepthClearValue(depth, view.format);
    state_.SetDepthBufferClearOp(true);
    draw(blocks);
    if (Succeeded(result) && clear.clearsDepth)
        level.state.Edit(GetJournal(), before).clearDepth = depth;
    // Without strips to draw, the state is left alone, so that the stall follows the clear at once.
    if (blocks != rectangle) {
        state_.SetDepthBufferClearOp(false);
        for (const SClearRectangle& strip : GetStrips(rectangle, blocks))
            draw(strip);
    }
    return Succeeded(result) && state_.GetAdapter().IsSet(EAdapterFlag::StallAfterFastDepthClear)
               ? WriteClearFlush(FlushFlags::kDepthStall)
               : result;
}

uint32_t CVorn6ClearProcessor::ClearDepthStencil(
    CSurfaceState& view, const SClearRectangle& rectangle, const SDepthStencilClear& asked) {
    if (view.IsBuffer() || !view.resource)
        return kInvalidRequest;
    auto& slices = static_cast<CSurface1DState&>(view);
    SDepthStencilClear clear = asked;
    clear.clearsStencil &= HasStencil(view.format);
    clear.depth = SRange<float>{0, 1}.Clamp(clear.depth);
    const SExtent extent = GetLevelExtent(view);
    const SClearRectangle area = ClipRectangle(rectangle, extent);
    if (IsEmpty(area) || !(clear.clearsDepth || clear.clearsStencil))
        return kSuccess;

    SDepthLevelRecord* level = FindDepthLevel(&view);
    const SDepthLevelState before = level ? *level->state : SDepthLevelState{};
    uint32_t result = kSuccess;
    if (level) {
        const bool isWhole = area == GetRectangle(extent) && slices.firstSlice == 0 &&
                             slices.lastSlice == SSlices::AllOf(*view.resource, 0).last;
        result = PrepareDepthClear(slices, *level, isWhole, clear);
    }
    if (Succeeded(result))
        result = DrawDepthClear(slices, area, clear, before);
    // The clear may be in a later batch than the resolves that prepared it. If that batch is lost,
    // the record goes back to `before`, and what has been resolved is resolved once more.
    if (Succeeded(result) && level)
        level->state.Edit(GetJournal(), before).isHierarchyStale = false;
    return result;
}

uint32_t CVorn6ClearProcessor::ClearDepthStencilView(
    CSurfaceState& view, const SDepthStencilClear& clear) {
    return ClearDepthStencil(view, GetRectangle(GetLevelExtent(view)), clear);
}

uint32_t CVorn6ClearProcessor::DrawDepthOperation(
    const SSlices& slices, EDepthOperation operation) {
    const SDepthLevelRecord& level = *FindDepthLevel(slices.resource, slices.level);
    const bool resolvesDepth = operation == EDepthOperation::ResolveDepth;
    SClearRectangle area = GetRectangle({level.width, level.height});
    if (resolvesDepth)
        area =
            ShrinkToBlocks(area, GetFastClearAlignment(slices.resource, ESurfaceFormat::Unknown));
    if (!level.state->isValid || IsEmpty(area))
        return kSuccess;

    const CTemporaryView view(state_, slices, level.format);
    if (!view)
        return kOutOfMemory;
    const CDrawScope scope(*this);
    state_.SetDepthStencilView(view.Get());
    // Without the hierarchical depth the rectangle would overwrite the depths themselves.
    if (!state_.IsHierarchicalDepthUsable())
        return kSuccess;
    const CUnpredicatedScope unpredicated(*this);
    state_.SetDepthWriteEnable(true);
    state_.SetDepthTestEnable(resolvesDepth);
    state_.SetDepthFunction(resolvesDepth ? ECompareFunction::Never : ECompareFunction::Always);
    state_.SetDepthResolveOp(operation);
    const float depth = std::min(level.state->clearDepth, 1.0f);
    return DrawSlices(
        *view, BuildClearVertices(area, kNoColor, depth), EClearGeometryShader::LayeredClear);
}

uint32_t CVorn6ClearProcessor::ResolveFastClearedDepths(
    const SSlices& all, SDepthLevelRecord& level) {
    if (!level.state->isFastClearPending)
        return kSuccess;
    // A stale hierarchical depth knows nothing that the depth buffer does not.
    const uint32_t result = level.state->isHierarchyStale
                                ? kSuccess
                                : DrawDepthOperation(all, EDepthOperation::ResolveDepth);
    if (Succeeded(result))
        level.state.Edit(GetJournal()).isFastClearPending = false;
    return result;
}

uint32_t CVorn6ClearProcessor::ResolveDepthAndStencil(
    const SSlices& all, SDepthLevelRecord& level) {
    uint32_t result = ResolveFastClearedDepths(all, level);
    if (!Succeeded(result) || !level.state->isStencilExpansionPending)
        return result;
    result = ExpandSeparateStencil(all.resource, all.level);
    if (Succeeded(result))
        level.state.Edit(GetJournal()).isStencilExpansionPending = false;
    return result;
}

uint32_t CVorn6ClearProcessor::RebuildHierarchy(const SSlices& all, SDepthLevelRecord& level) {
    if (!level.state->isHierarchyStale)
        return kSuccess;
    const uint32_t result = DrawDepthOperation(all, EDepthOperation::ResolveHierarchy);
    if (Succeeded(result)) {
        SDepthLevelState& state = level.state.Edit(GetJournal());
        state.isHierarchyStale = state.isFastClearPending = false;
    }
    return result;
}

uint32_t CVorn6ClearProcessor::ResolveDepthSubresource(
    CResource& resource, uint32_t levelIndex, EDepthOperation operation) {
    SDepthLevelRecord* const level = FindDepthLevel(resource, levelIndex);
    if (!level)
        return kSuccess;
    const SSlices all = SSlices::AllOf(resource, levelIndex);
    switch (operation) {
    case EDepthOperation::ResolveDepth:
        return ResolveFastClearedDepths(all, *level);
    case EDepthOperation::ResolveHierarchy:
        return RebuildHierarchy(all, *level);
    case EDepthOperation::ResolveDepthAndStencil:
        return ResolveDepthAndStencil(all, *level);
    case EDepthOperation::ExpandStencil:
        return level->state->isStencilExpansionPending ? ExpandSeparateStencil(resource, levelIndex)
                                                       : kSuccess;
    case EDepthOperation::TileStencil:
        return state_.KeepsStencilApart(*level) ? TileSeparateStencil(resource, levelIndex)
                                                : kSuccess;
    case EDepthOperation::None:
        break;
    }
    return kSuccess;
}

uint32_t CVorn6ClearProcessor::ResolveDepthView(CSurfaceState& view, EDepthOperation operation) {
    if (!FindDepthLevel(&view))
        return kSuccess;
    return ResolveDepthSubresource(
        *view.resource, static_cast<CSurface1DState&>(view).firstMip, operation);
}

uint32_t CVorn6ClearProcessor::ResolveDepthResource(
    CResource& resource, EDepthOperation operation) {
    uint32_t result = kSuccess;
    for (uint32_t level = 0; Succeeded(result) && SSlices{resource, level}.Exist(); ++level)
        result = ResolveDepthSubresource(resource, level, operation);
    return result;
}

uint32_t CVorn6ClearProcessor::ResolveHierarchicalDepthSlice(
    CResource& resource, uint32_t levelIndex, uint32_t slice) {
    SDepthLevelRecord* level = FindDepthLevel(resource, levelIndex);
    if (!level || !level->state->isHierarchyStale)
        return kSuccess;
    const SSlices slices{resource, levelIndex, slice};
    if (!slices.Exist())
        return kInvalidRequest;
    const uint32_t result = DrawDepthOperation(slices, EDepthOperation::ResolveHierarchy);
    if (Succeeded(result)) {
        SDepthLevelState& state = level->state.Edit(GetJournal());
        state.isHierarchyStale = false;
        state.isFastClearPending &= SSlices::AllOf(resource, levelIndex).last != 0;
    }
    return result;
}

bool CVorn6ClearProcessor::IsFastClearPending(const CSurfaceState& view) const {
    const SDepthLevelRecord* level = FindDepthLevel(&view);
    return level && level->state->isValid && level->state->isFastClearPending;
}

void CVorn6ClearProcessor::MarkDepthStale(CSurfaceState& view, EDepthOperation needed) {
    SDepthLevelRecord* level = FindDepthLevel(&view);
    if (!level || !level->state->isValid)
        return;
    // What the level owes is noted for good, whatever becomes of the batch, as the processor may
    // have written the depths.
    SDepthLevelState& state = level->state.EditForGood();
    state.isFastClearPending |= needed == EDepthOperation::ResolveDepth;
    state.isHierarchyStale |= needed == EDepthOperation::ResolveHierarchy;
}

} // namespace Dovr3D
