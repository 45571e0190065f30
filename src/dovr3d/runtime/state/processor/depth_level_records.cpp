// The records of a depth buffer's levels come and go with its views. On generation 6 each level has
// surfaces of its own; later the levels share one pair, which lives until the last view goes.
#include "dovr3d/runtime/state/processor/depth_level_records.h"

#include <algorithm>
#include <span>

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/format_encoding.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {
namespace {

std::span<SDepthLevelRecord> GetLevels(const CResource& resource) {
    SDepthLevelRecord* levels = resource.GetDepthLevels();
    return {levels, levels ? static_cast<const CSurface1DResource&>(resource).mipLevels : 0};
}

// Gives up a surface. The GPU may still be using it, so it is released only when that is over.
void Retire(CPrivateResourceManager& manager, CPrivate2DResource*& surface) {
    if (surface && surface->GetRefCount() == 1)
        manager.AddToRetireList(std::exchange(surface, nullptr));
    SafeRelease(surface);
}

void ResetLevel(CPrivateResourceManager& manager, SDepthLevelRecord& level) {
    Retire(manager, level.hierarchicalDepth);
    Retire(manager, level.separateStencil);
    level.state.Reset();
}

// Gives up the surfaces that no view needs any more.
void ReleaseUnused(CPrivateResourceManager& manager, CResource& resource, bool areLevelsSeparate) {
    const std::span<SDepthLevelRecord> levels = GetLevels(resource);
    const auto isUnused = [](const SDepthLevelRecord& level) { return level.views.IsEmpty(); };
    const bool areAllUnused = std::ranges::all_of(levels, isUnused);
    for (SDepthLevelRecord& level : levels)
        if (areAllUnused || (areLevelsSeparate && isUnused(level)))
            ResetLevel(manager, level);
    if (areAllUnused)
        Ktl::SafeDeleteArray(resource.parent->attachments.depthLevels);
}

// Makes the surfaces that the levels from `first` on share.
uint32_t CreateSurfaces(IHostDevice& device, const CSurfaceState& view, uint32_t first,
    std::span<SDepthLevelRecord> levels) {
    const auto& resource = static_cast<const CSurface1DResource&>(*view.resource);
    const SExtent base = GetBaseExtent(resource);
    const SExtent extent = GetLevelExtent(base, first);
    SPrivateSurfaceDescription description{
        .dimension = resource.type,
        .kind = EPrivateSurfaceKind::HierarchicalDepth,
        .width = extent.width,
        .height = extent.height,
        .sampleCount = GetSamplesOf(resource),
        .arraySize = resource.arraySize,
        .mipLevels = static_cast<uint32_t>(levels.size()),
        .bitsPerElement = view.bitsPerElement,
        .usageFlags = ResourceUsage::kDepthBuffer,
        .tileMode = ETileMode::Y,
    };
    CPrivate2DResource *hierarchy = nullptr, *stencil = nullptr;
    uint32_t result = CPrivate2DResource::Create(device, description, hierarchy);
    if (Succeeded(result) && HasStencil(view.format)) {
        description.kind = EPrivateSurfaceKind::SeparateStencil;
        description.bitsPerElement = 8;
        result = CPrivate2DResource::Create(device, description, stencil);
    }
    for (uint32_t index = 0; index < levels.size() && Succeeded(result); ++index) {
        SDepthLevelRecord& level = levels[index];
        SetReference(level.hierarchicalDepth, hierarchy);
        SetReference(level.separateStencil, stencil);
        level.width = GetLevelExtent(base, first + index).width;
        level.height = GetLevelExtent(base, first + index).height;
        level.format = view.format;
        // The new hierarchical depth says nothing of the depths that there are.
        level.state.Reset({.isValid = true,
            .isStencilExpansionPending = stencil != nullptr,
            .isHierarchyStale = true});
    }
    SafeRelease(hierarchy);
    SafeRelease(stencil);
    return result;
}

bool IsDepthView(const CSurfaceState& view) {
    return !view.IsBuffer() && view.resource && view.resource->type <= EResourceType::Cube &&
           view.resource->usageFlags & ResourceUsage::kDepthBuffer &&
           GetFormatCapabilities(view.format).isDepth;
}

} // namespace

SDepthLevelRecord* FindDepthLevel(const CResource& resource, uint32_t level) {
    const std::span<SDepthLevelRecord> levels = GetLevels(resource);
    return level < levels.size() && levels[level].hierarchicalDepth ? &levels[level] : nullptr;
}

SDepthLevelRecord* FindDepthLevel(const CSurfaceState* view) {
    if (!view || view->IsBuffer() || !view->resource)
        return nullptr;
    return FindDepthLevel(*view->resource, static_cast<const CSurface1DState*>(view)->firstMip);
}

uint32_t CVorn6PrivateStateProcessor::AddDepthView(const CSurfaceState& view) {
    if (!IsDepthView(view) || !CanUseHierarchicalDepth(view))
        return kSuccess;
    CResource& resource = *view.resource;
    const uint32_t levelCount = static_cast<CSurface1DResource&>(resource).mipLevels;
    const uint32_t index = static_cast<const CSurface1DState&>(view).firstMip;
    if (index >= levelCount)
        return kInvalidRequest;
    SDepthLevelRecord*& records = resource.parent->attachments.depthLevels;
    if (!records && !(records = new SDepthLevelRecord[levelCount]))
        return kOutOfMemory;

    const std::span<SDepthLevelRecord> levels = GetLevels(resource);
    SDepthLevelRecord& level = levels[index];
    uint32_t result = kSuccess;
    if (!level.hierarchicalDepth)
        result = CreateSurfaces(context_.GetOwner(), view, isVorn6_ ? index : 0,
            isVorn6_ ? levels.subspan(index, 1) : levels);
    if (Succeeded(result) && level.views.Find(&view) == level.views.End() &&
        !level.views.AddTail(&view))
        result = kOutOfMemory;
    if (!Succeeded(result))
        ReleaseUnused(GetResourceManager(), resource, isVorn6_);
    return result;
}

void CVorn6PrivateStateProcessor::RemoveDepthView(const CSurfaceState& view) {
    SDepthLevelRecord* level = FindDepthLevel(&view);
    if (level && level->views.Remove(&view))
        ReleaseUnused(GetResourceManager(), *view.resource, isVorn6_);
}

} // namespace Dovr3D
