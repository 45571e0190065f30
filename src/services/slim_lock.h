// The mutex of the driver, for std::lock_guard.
//
// std::mutex would bring a thread library into the process, and that an exception handler that the
// application never asked for. This one is the system's: ready before anything runs, and nothing is
// left to do when the library goes.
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
    // A thread that ended with the process had it. The one that is left needs no lock, and must not
    // open this one: that would wake those who waited, and they are gone, too.
    bool isOrphaned_ = false;
};
