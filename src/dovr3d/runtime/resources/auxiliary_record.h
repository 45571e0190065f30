// What belongs to a render target that is multisampled or can be cleared fast.
#pragma once

#include "dovr3d/runtime/context/batch_journal.h"
#include "dovr3d/runtime/resources/private_resource.h"

namespace Dovr3D {

// What the marks of a fast clear in the auxiliary surface mean.
struct SFastClear {
    // The target's own memory lacks it.
    bool isPending = false;
    // Bits 0 to 3: red, green, blue and alpha, each 0 or 1.
    uint32_t color = 0;
    ESurfaceFormat format = ESurfaceFormat::Unknown;
};

// Made with `new`; the resource frees it and releases the surface.
struct SAuxiliaryRecord : Ktl::CObject<CAllocator> {
    CPrivate2DResource* surface = nullptr;
    bool hasMultisampleControl = false;
    CJournaled<SFastClear> fastClear;
};

} // namespace Dovr3D
