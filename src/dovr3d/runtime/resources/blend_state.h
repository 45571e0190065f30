// How the colours of a pixel shader reach the render targets. Its maker fills the description; the
// state processor encodes it and keeps what it encoded in the object.
// No caller reaches this: Direct3D 9 sets single values.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

class CBlendState final : public Ktl::CObject<CAllocator> {
public:
    static uint32_t Create(CBlendState*& out) { return CreateObject(out); }
    CBlendState() = default;
    CBlendState(const CBlendState&) = delete;
    CBlendState& operator=(const CBlendState&) = delete;
    ~CBlendState() override { FreeMemory(encodedState); }
    uint32_t Initialize() { return kSuccess; }

    // Allocated with AllocateMemory.
    void* encodedState = nullptr;
    bool changed = true;
    SBlendDescription description;
};

} // namespace Dovr3D
