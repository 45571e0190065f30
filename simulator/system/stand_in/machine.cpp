#include "simulator/system/stand_in/machine.h"

#include "simulator/system/stand_in/handle_table.h"

namespace sim {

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

} // namespace sim
