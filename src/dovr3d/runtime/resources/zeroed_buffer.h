// A buffer of the driver's own that the GPU finds filled with zeros.
#pragma once

#include "dovr3d/runtime/resources/private_resource.h"

namespace Dovr3D {

// The buffer is not locked. `out` is null on failure, and the answer 2 when the buffer could not be
// filled in a few attempts.
uint32_t CreateZeroedBuffer(IHostDevice& device, EPrivateBufferKind kind, uint32_t size,
    uint32_t usageFlags, CPrivateResource*& out);

} // namespace Dovr3D
