/*
 * Handles a lock that is already taken: waits for it, or goes on without it once the process is
 * ending.
 */
#include "services/slim_lock.h"

#include "services/process_end.h"

void CSlimLock::WaitOrTakeOver() noexcept {
    if (!isOrphaned_ && IsProcessEnding())
        isOrphaned_ = true;
    if (!isOrphaned_)
        AcquireSRWLockExclusive(&lock_);
}
