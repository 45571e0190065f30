// How primitives become pixels. Binding it sets each of its values at the state processor.
// No caller reaches this: Direct3D 9 sets single values.
#pragma once

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

class CRasterizerState final : public Ktl::CObject<CAllocator> {
public:
    static uint32_t Create(CRasterizerState*& out) { return CreateObject(out); }
    uint32_t Initialize() { return kSuccess; }

    SRasterizerDescription description;
};

} // namespace Dovr3D
