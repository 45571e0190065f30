#include "simulator/system/machine.h"

namespace sim {

void ResetMachine() {
    StopFailingAllocations();
    ResetTracing();
    CloseHandles();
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
