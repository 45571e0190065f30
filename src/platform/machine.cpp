#include "platform/machine.h"

#include "platform/handle_table.h"

namespace platform {

void ResetMachine() {
    StopFailingAllocations();
    ResetTracing();
    Handles().CloseAll();
    ClearRegistry();
    RemoveDisk();
    RemoveDisplays();
    ResetEnvironment();
    ResetModules();
    SetSystemVersion(6, 1);
    RunClock();
    TakeDebuggerOutput();
}

} // namespace platform
