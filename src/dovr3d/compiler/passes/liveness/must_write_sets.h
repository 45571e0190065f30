// Which registers a subroutine has written whatever way it took: what they held before a call is
// not needed for the code behind it.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// Fills the sets of the blocks and adds the exit's to the function's own. Functions that call each
// other are visited again and again until `changed` stays false; it is never cleared here.
uint32_t ComputeMustWriteSets(
    CVorn4LIRControlFlowGraph& graph, uint32_t registerCount, bool& changed);

} // namespace Dovr3D
