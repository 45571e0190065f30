/*
 * Brings the machine's parts back to a clean state, one after another, and leaves system version
 * 6.1 with Japanese switched off.
 */
#include "platform/machine.h"

#include "platform/handle_table.h"
#include "platform/process_end.h"

namespace platform {

void ResetMachine() {
    ResetProcess();
    StopFailingAllocations();
    ResetTracing();
    Handles().CloseAll();
    ClearRegistry();
    RemoveDisk();
    RemoveDisplays();
    ResetEnvironment();
    ResetModules();
    SetSystemVersion(6, 1);
    SetJapanese(false);
    RunClock();
    TakeDebuggerOutput();
}

} // namespace platform
