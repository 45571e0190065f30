// Text files that tell what the scheduler did, for people who work on it. They lie in
// \Tavrik\Dovr3D\ on the system drive, in a folder named after the application. What cannot be
// written is left out.
// No caller reaches this until kWritesDumps (schedule_instructions.cpp) is set.
#pragma once

#include "containers/allocator.h"
#include "containers/text_string.h"

namespace Dovr3D::ISAScheduler {

class CDependenceDAG;
class CScheduler;

// Makes the folder of the dumps and answers its path, which ends with a backslash.
void GetDumpFolder(Ktl::CString<CAllocator>& folder);

// Writes the nodes, edges and new order of the block that was scheduled last, in a file of its own.
void DumpDAG(const CDependenceDAG& dag, const CScheduler& scheduler);

// DumpSummary and DumpTiming write a line for each block, behind the lines of earlier kernels.
void DumpSummary(const CScheduler& scheduler);
void DumpTiming(const CScheduler& scheduler);

} // namespace Dovr3D::ISAScheduler
