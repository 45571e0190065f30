/*
 * Closes handles through the shared handle table, one at a time for CloseHandle or all together
 * for CloseHandles, and counts the open ones.
 */
#include "platform/handles.h"

#include "platform/errors.h"
#include "simulator/system/handle_table.h"
#include "simulator/system/machine.h"

namespace sim {

size_t CountOpenHandles() {
    return Handles().Count();
}

void CloseHandles() {
    Handles().CloseAll();
}

} // namespace sim

BOOL CloseHandle(HANDLE handle) noexcept {
    if (sim::Handles().Close<sim::CKernelObject>(handle))
        return TRUE;
    SetLastError(ERROR_INVALID_HANDLE);
    return FALSE;
}
