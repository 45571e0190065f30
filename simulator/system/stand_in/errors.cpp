/*
 * Keeps one last error code per thread, which starts as NO_ERROR.
 */
#include "platform/errors.h"

namespace {

constinit thread_local DWORD lastError = NO_ERROR;

} // namespace

DWORD GetLastError() noexcept {
    return lastError;
}

void SetLastError(DWORD error) noexcept {
    lastError = error;
}
