// Mapping a subresource for the processor, for the runtime's entries and for the driver's own
// needs.
#pragma once

#include <cstdint>

#include "platform/d3dddi_callbacks.h"

namespace D3d {

class D3DSUBRESOURCE;

// With D3DDDICB_LOCKFLAGS. Submits the batch if the lock must wait for it. Afterwards the
// subresource's GetRows has an address; after a discard its allocation may be another.
HRESULT LockSubresource(D3DSUBRESOURCE& subresource, uint32_t callbackFlags);
HRESULT UnlockSubresource(D3DSUBRESOURCE& subresource);

// Keeps a subresource mapped for as long as it lives. One in system memory is mapped anyway.
class CScopedLock {
public:
    CScopedLock(D3DSUBRESOURCE& subresource, uint32_t callbackFlags);
    ~CScopedLock() { Unlock(); }
    CScopedLock(const CScopedLock&) = delete;
    CScopedLock& operator=(const CScopedLock&) = delete;

    explicit operator bool() const { return isMapped_; }
    // False when the runtime refuses.
    bool Unlock();

private:
    D3DSUBRESOURCE* locked_ = nullptr;
    bool isMapped_ = false;
};

} // namespace D3d
