#include "platform/locks.h"

#include <atomic>

namespace {

// The value of a lock's one word while somebody holds the lock.
void* const kClosed = reinterpret_cast<void*>(1);

} // namespace

BYTE TryAcquireSRWLockExclusive(SRWLOCK* lock) noexcept {
    return std::atomic_ref(lock->Ptr).exchange(kClosed, std::memory_order_acquire) == nullptr;
}

void AcquireSRWLockExclusive(SRWLOCK* lock) noexcept {
    while (!TryAcquireSRWLockExclusive(lock))
        std::atomic_ref(lock->Ptr).wait(kClosed, std::memory_order_relaxed);
}

void ReleaseSRWLockExclusive(SRWLOCK* lock) noexcept {
    const std::atomic_ref word(lock->Ptr);
    word.store(nullptr, std::memory_order_release);
    word.notify_one();
}
