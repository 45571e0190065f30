/*
 * Puts the simulated machine back into its starting state, part by part.
 */
#include "simulator/system/stand_in/machine.h"

#include "simulator/system/stand_in/handle_table.h"
#include "simulator/system/stand_in/process_end.h"

namespace sim {

void ResetMachine() {
    ResetProcess();
    StopFailingAllocations();
    ResetTracing();
    // Closes the open files before RemoveDisk takes the disk away.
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

} // namespace sim
