// Maps subresources for the processor: for the runtime's lock entries and for the driver's own
// needs.
#pragma once

#include <cstdint>

#include "platform/d3dddi_callbacks.h"

namespace D3d {

class D3DRESOURCE;
class D3DSUBRESOURCE;
struct D3DALLOCATION;
struct SRenamedMemory;

// Takes D3DDDICB_LOCKFLAGS, and submits the batch if the lock must wait for it. Afterwards the
// subresource's GetRows has an address. Whoever asks for a discard has made sure that it is
// possible: no lock of the allocation is open, no other process uses it, and it can be mapped as it
// is. Windows may then hand out another allocation.
[[nodiscard]] HRESULT LockSubresource(D3DSUBRESOURCE& subresource, uint32_t callbackFlags);
[[nodiscard]] HRESULT UnlockSubresource(D3DSUBRESOURCE& subresource);
// Unmaps whatever is mapped of a resource that the application has given up.
void AbandonLocks(D3DRESOURCE& resource);

// The part of a lock that neither submits the batch nor binds new memory: until RenameAllocation,
// the GPU goes on with the memory that it has.
[[nodiscard]] HRESULT MapAllocation(
    D3DRESOURCE& resource, D3DALLOCATION& allocation, uint32_t callbackFlags, bool mayWait);
// Has the GPU use the memory that a discard has handed out. False when no discard can have answered
// this.
[[nodiscard]] bool RenameAllocation(D3DSUBRESOURCE& subresource, const SRenamedMemory& memory);

// Keeps a subresource mapped for as long as it lives. One in system memory is mapped anyway.
class CScopedLock {
public:
    CScopedLock(D3DSUBRESOURCE& subresource, uint32_t callbackFlags);
    ~CScopedLock() { Unlock(); }
    CScopedLock(const CScopedLock&) = delete;
    CScopedLock& operator=(const CScopedLock&) = delete;

    explicit operator bool() const { return isMapped_; }
    // False when the runtime refuses to unlock.
    bool Unlock();

private:
    D3DSUBRESOURCE* locked_ = nullptr;
    bool isMapped_ = false;
};

} // namespace D3d
