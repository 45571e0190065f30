#include "d3d9/resources/view.h"

#include "dovr3d/runtime/resources/surface_views.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {

using namespace Dovr3D;

namespace {

CSurfaceState* Create(
    EResourceType type, const SViewDescription& description, CResource& resource) {
    CSurface1DState* view;
    CreateSurfaceView(type, description, &resource, view);
    return view;
}

} // namespace

CView::CView(CPublicStateProcessor& processor, CSurfaceState* view)
    : processor_(&processor), view_(view ? processor.CreateSurfaceState(*view) : nullptr) {
    SafeRelease(view);
}

CView::CView(CPublicStateProcessor& processor, EResourceType type,
    const SViewDescription& description, CResource& resource)
    : CView(processor, Create(type, description, resource)) {}

CView::~CView() {
    if (view_)
        processor_->DestroySurfaceState(view_);
}

} // namespace D3d
