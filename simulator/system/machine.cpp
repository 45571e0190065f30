/*
 * Resets the machine part by part; allocations stop failing early, since later steps may allocate,
 * and debugger output is dropped last, with what tracing callbacks wrote.
 */
#include "simulator/system/machine.h"

#include "simulator/system/process_end.h"

namespace sim {

void ResetMachine() {
    ResetProcess();
    StopFailingAllocations();
    ResetTracing();
    CloseHandles();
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

} // namespace sim
