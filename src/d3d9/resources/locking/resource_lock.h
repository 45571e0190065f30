// Mapping a subresource for the processor, for the runtime's entries and for the driver's own
// needs.
#pragma once

#include <cstdint>

#include "platform/d3dddi_callbacks.h"

namespace D3d {

class D3DRESOURCE;
class D3DSUBRESOURCE;
struct D3DALLOCATION;
struct SRenamedMemory;

// With D3DDDICB_LOCKFLAGS. Submits the batch if the lock must wait for it. Afterwards the
// subresource's GetRows has an address; after a discard its allocation may be another.
[[nodiscard]] HRESULT LockSubresource(D3DSUBRESOURCE& subresource, uint32_t callbackFlags);
[[nodiscard]] HRESULT UnlockSubresource(D3DSUBRESOURCE& subresource);
// Unmaps whatever is mapped of a resource that the application has given up.
void AbandonLocks(D3DRESOURCE& resource);

// The part of a lock that neither submits nor binds: the GPU goes on with the memory it has.
[[nodiscard]] HRESULT MapAllocation(
    D3DRESOURCE& resource, D3DALLOCATION& allocation, uint32_t callbackFlags, bool mayWait);
// The GPU takes over what a discard has handed out. False for what none can have.
[[nodiscard]] bool RenameAllocation(D3DSUBRESOURCE& subresource, const SRenamedMemory& memory);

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
