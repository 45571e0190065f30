// Locks of one word, which need neither setting up nor tearing down. A lock whose bits are all zero
// is open.
#pragma once

#include "platform/types.h"

struct SRWLOCK {
    void* Ptr;
};

TESK_PLATFORM void AcquireSRWLockExclusive(SRWLOCK* lock) noexcept;
// Answers 0 at once when somebody has the lock.
TESK_PLATFORM BYTE TryAcquireSRWLockExclusive(SRWLOCK* lock) noexcept;
TESK_PLATFORM void ReleaseSRWLockExclusive(SRWLOCK* lock) noexcept;
