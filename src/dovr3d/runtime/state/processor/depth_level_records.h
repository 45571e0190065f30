// What belongs to one mip level of a depth buffer beside its depths: the hierarchical depth, the
// stencil that goes with that, and which of the three must still be brought up to date.
//
// The records hang on the resource. A level's record lives from the first view of the level that
// the state processor creates to the last that it destroys; the clear processor brings depths,
// hierarchical depth and stencil up to date.
#pragma once

#include <cstdint>

#include "containers/linked_list.h"
#include "dovr3d/runtime/context/batch_journal.h"
#include "dovr3d/runtime/resources/private_resource.h"
#include "dovr3d/runtime/resources/surface_views.h"

namespace Dovr3D {

// Where the newest depths of a level lie, and its newest stencil.
struct SDepthLevelState {
    // A value that no clear can have set.
    static constexpr float kNoClearDepth = 1000;

    // The hierarchical depth is in use.
    bool isValid = false;
    // The separate stencil is newer than that in the depth buffer.
    bool isStencilExpansionPending = false;
    // The depths were written without the hierarchical depth.
    bool isHierarchyStale = false;
    // The hierarchical depth knows depths that the depth buffer does not.
    bool isFastClearPending = false;
    float clearDepth = kNoClearDepth;
};

struct SDepthLevelRecord : Ktl::CObject<CAllocator> {
    // The record holds a reference to the hierarchical depth and to the separate stencil.
    CPrivate2DResource* hierarchicalDepth = nullptr;
    CPrivate2DResource* separateStencil = nullptr;

    uint32_t width = 0;
    uint32_t height = 0;
    ESurfaceFormat format = ESurfaceFormat::Unknown;
    CJournaled<SDepthLevelState> state;
    Ktl::CLinkedList<const CSurfaceState*, CAllocator> views;
};

// Null where the level has no record.
SDepthLevelRecord* FindDepthLevel(const CResource& resource, uint32_t level);
SDepthLevelRecord* FindDepthLevel(const CSurfaceState* view);

constexpr bool HasStencil(ESurfaceFormat format) {
    return format >= ESurfaceFormat::D32FloatX32 && format <= ESurfaceFormat::X24S8;
}

} // namespace Dovr3D
