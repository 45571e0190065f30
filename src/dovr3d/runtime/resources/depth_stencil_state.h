// How depth and stencil are tested and written. Its maker fills the description; the state
// processor encodes it when it creates its handle.
// No caller reaches this: Direct3D 9 sets single values.
#pragma once

#include "commands/indirect_state.h"
#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

class CDepthStencilState final : public Ktl::CObject<CAllocator> {
public:
    static uint32_t Create(CDepthStencilState*& out) { return CreateObject(out); }
    uint32_t Initialize() { return kSuccess; }

    SDepthStencilDescription description;
    V6HDL::DepthStencilState encodedState;
};

} // namespace Dovr3D
