// The mutex of the driver, for std::lock_guard.
//
// std::mutex would bring a thread library into the process, and with it an exception handler that
// the application never asked for. This mutex is the system's own: it is ready before any code
// runs, and nothing is left to do when the library is unloaded.
#pragma once

#include <mutex>

#include "platform/locks.h"

class CSlimLock {
public:
    constexpr CSlimLock() = default;
    CSlimLock(const CSlimLock&) = delete;
    CSlimLock& operator=(const CSlimLock&) = delete;

    void lock() noexcept {
        if (!TryAcquireSRWLockExclusive(&lock_)) [[unlikely]]
            WaitOrTakeOver();
    }
    void unlock() noexcept {
        if (!isOrphaned_) [[likely]]
            ReleaseSRWLockExclusive(&lock_);
    }

private:
    void WaitOrTakeOver() noexcept;

    SRWLOCK lock_{};
    // The lock was held by a thread that ended with the process. The one thread that is left needs
    // no lock, and must not open this one: that would wake the threads that waited, and they are
    // gone, too.
    bool isOrphaned_ = false;
};
