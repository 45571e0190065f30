#include "dovr3d/runtime/resources/zeroed_buffer.h"

#include <cstring>

namespace Dovr3D {

uint32_t CreateZeroedBuffer(IHostDevice& device, EPrivateBufferKind kind, uint32_t size,
    uint32_t usageFlags, CPrivateResource*& out) {
    constexpr uint32_t kAttempts = 4;
    const uint32_t result = CPrivateResource::Create(device, kind, size, usageFlags, out);
    if (!Succeeded(result))
        return result;
    for (uint32_t attempt = 0; attempt < kAttempts; ++attempt) {
        if (uint8_t* bytes = out->Lock(LockFlags::kWriteAtOnce)) {
            std::memset(bytes, 0, size);
            if (out->Unlock())
                return kSuccess;
        }
    }
    SafeRelease(out);
    return kInvalidRequest;
}

} // namespace Dovr3D
