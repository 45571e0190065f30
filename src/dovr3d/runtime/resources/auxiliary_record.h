// What belongs to a render target that is multisampled or can be cleared fast.
#pragma once

#include "dovr3d/runtime/context/batch_journal.h"
#include "dovr3d/runtime/resources/private_resource.h"

namespace Dovr3D {

// What the marks of a fast clear in the auxiliary surface mean.
struct SFastClear {
    // True while the clear is only marked, and the target's own memory lacks the colour.
    bool isPending = false;
    // The colour: bits 0 to 3 are red, green, blue and alpha, each 0 or 1.
    uint32_t color = 0;
    ESurfaceFormat format = ESurfaceFormat::Unknown;
};

// Made with `new`. The resource that has the record frees it and releases its surface.
struct SAuxiliaryRecord : Ktl::CObject<CAllocator> {
    CPrivate2DResource* surface = nullptr;
    bool hasMultisampleControl = false;
    CJournaled<SFastClear> fastClear;
};

} // namespace Dovr3D
