// Programs end in the middle of things. First the system ends all threads but one, wherever they
// are; then libraries clean up on that one, and some only then give the driver's objects back.
#pragma once

// True once the other threads are gone. Whoever waited for one of them would wait for ever. What
// such a thread was working on may be in any state: leave it alone, the system takes all back.
bool IsProcessEnding();
